// A round of a four-line loop whose output is discarded, beside the same loop in Tcl where tclsh is installed
// (Debian's tcl).
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include "commands/table.h"
#include "core/identifiers.h"
#include "core/lock.h"
#include "core/timer.h"
#include "language/command.h"
#include "language/functions.h"
#include "language/script.h"
#include "language/vars.h"

constexpr int rounds = 300000;

static double best_of(int (*measure)(double* nanoseconds)) {
  double best = 1e9, time = 0;
  for (int i = 0; i < 9; ++i)
    if (measure(&time) == 0 && time < best) best = time;
  return best;
}

static std::string path;

static int run_ours(double* nanoseconds) {
  scoped_context context;
  var_add_int(context.scope, "i", 0);
  var_add_int(context.scope, "a", 0);
  const double start = timerSecsSinceStart();
  const int result = load_batch(path.c_str(), nullptr, &context);
  *nanoseconds = (timerSecsSinceStart() - start) * 1e9 / rounds;
  int i = 0;
  var_toint(var_var_find_inscope(context.scope, "i"), &i);
  return result || i != rounds;
}

static int run_tcl(double* nanoseconds) {
  const std::string script =
      "proc cecho text {}; "
      "proc f n {for {set i 0} {$i<$n} {incr i} {cecho [set a [expr {$i*2}]]; cecho done}}; "
      "puts [lindex [time {f " +
      std::to_string(rounds) + "}] 0]";
  FILE* pipe = popen(("echo '" + script + "' | tclsh 2>/dev/null").c_str(), "r");
  double microseconds = 0;
  const bool read = pipe && fscanf(pipe, "%lf", &microseconds) == 1;
  if (pipe) pclose(pipe);
  *nanoseconds = microseconds * 1e3 / rounds;
  return !read;
}

int main() {
  crc32_init(0xedb88320);
  const command_guard lock(command_lock());
  timer_init();
  rootscope = var_scope_create();
  global_functions_init();
  intcommand_init();
  rc_init();
  path = std::filesystem::temp_directory_path() / "zemtal_bench_loop";
  std::ofstream(path) << "{ round ${$i<" << rounds << "}\nCECHO ${$a=$i*2}\nCECHO done\n} round ${$i=$i+1}\n";

  const double ours = best_of(run_ours), tcl = best_of(run_tcl);
  std::filesystem::remove(path);
  printf("round of a four-line loop: zemtal %.0f ns, Tcl %.0f ns, ratio %.2f\n", ours, tcl, ours / tcl);
}
