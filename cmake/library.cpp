// Each library starts from this empty unit; its modules add the rest.
