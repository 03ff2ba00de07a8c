// Classes of the application's own, with names that the kernel uses too.
#pragma once

struct curve {
  virtual ~curve() = default;
  virtual int kind() const { return 1; }
};

struct plane : curve {
  int kind() const override { return 2; }
};

struct sphere : curve {
  int kind() const override { return 3; }
};

int kinds_of_own_shapes();
