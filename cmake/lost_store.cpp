// GCC 12.2 at -O2 drops a store of a destructor on one path of unwinding: this program must print 0, and there prints
// another number unless it is built with -fno-tree-sink. The flag can go once every supported compiler passes without
// it.
#include <cstdio>
#include <initializer_list>
static int depth = 0;
[[gnu::noipa]] void hook() {}
[[gnu::noipa]] void work(bool fail) {
  if (fail) throw 1;
}
struct result {
  int* p;
  ~result() {
    if (p) hook();
  }
};
[[gnu::noipa]] result make(bool fail) {
  work(fail);
  return {nullptr};
}
struct guard {
  bool outer = depth++ == 0;
  guard() {
    if (outer) hook();
  }
  ~guard() {
    --depth;
    if (outer) hook();
  }
};
[[gnu::noipa]] result run(bool a, bool b, bool c) {
  guard g;
  result r = make(a);
  if (!g.outer) work(b);
  if (c) work(c);
  return r;
}
int main() {
  int bad = 0;
  for (int start : {0, 1})
    for (int m = 0; m < 8; ++m) {
      depth = start;
      try {
        run(m & 1, m & 2, m & 4);
      } catch (int) {
      }
      bad += depth != start;
    }
  std::printf("%d\n", bad);
}
