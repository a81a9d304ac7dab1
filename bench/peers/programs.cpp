// The peers that are programs of their own.
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <memory>

#include "bench/peers/peers.h"
#include "core/process.h"

namespace {

bool succeeds(const std::vector<std::string>& arguments) {
  child_process child;
  return spawn_process(arguments, {}, &child) && wait_process(child) == 0;
}

// A child that does what a line asks for and answers with another line.
class helper {
 public:
  explicit helper(const std::vector<std::string>& arguments) {
    spawn_process(arguments, {.pipe_in = true, .pipe_out = true}, &child_);
  }
  ~helper() { wait_process(child_); }
  helper(const helper&) = delete;
  helper& operator=(const helper&) = delete;

  bool ask(const std::string& line) const {
    if (write(child_.in, line.data(), line.size()) < 0) return false;
    char answer = 0;
    while (answer != '\n')
      if (read(child_.out, &answer, 1) != 1) return false;
    return true;
  }

 private:
  child_process child_;
};

work numpy_job(const std::shared_ptr<helper>& numpy, const std::string& name) {
  if (!numpy->ask(name + "\n")) return {};
  return [=] { numpy->ask(name + "\n"); };
}

work mrtrix(const std::string& folder, const std::vector<double>& gradients) {
  const std::string header = folder + "/series.mih", threads = std::to_string(workers);
  std::FILE* const file = std::fopen(header.c_str(), "we");
  if (!file) return {};
  std::fprintf(file, "mrtrix image\ndim: %d,%d,%d,%d\nvox: 2,2,2,1\n", series_width, series_height,
               series_depth, images);
  std::fprintf(file, "layout: +0,+1,+2,+3\ndatatype: UInt16LE\nfile: series.raw 0\n");
  for (size_t i = 0; i < gradients.size(); i += 4) {
    const double* const g = &gradients[i];
    std::fprintf(file, "dw_scheme: %.9f,%.9f,%.9f,%.9f\n", g[0], g[1], g[2], g[3]);
  }
  std::fputs("END\n", file);
  std::fclose(file);
  const std::string tensor = folder + "/tensor.mif", anisotropy = folder + "/anisotropy.mif";
  const auto run = [=] {
    return succeeds({"dwi2tensor", "-ols", "-iter", "0", "-quiet", "-force", "-nthreads", threads, header,
                     tensor}) &&
           succeeds({"tensor2metric", "-quiet", "-force", "-nthreads", threads, "-fa", anisotropy, tensor});
  };
  if (!run()) return {};
  return [=] { run(); };
}

}  // namespace

peer_programs start_peer_programs(const std::string& folder, const std::vector<double>& gradients) {
  const auto numpy = std::make_shared<helper>(std::vector<std::string>{
      "/usr/bin/python3", PEERS_FOLDER "/numpy_jobs.py", folder + "/series.raw", std::to_string(images)});
  return {numpy_job(numpy, "mean"), numpy_job(numpy, "linear_model"), mrtrix(folder, gradients)};
}
