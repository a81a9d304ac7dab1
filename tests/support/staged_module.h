// A plug-in module of the build, for tests and benchmarks that need just this one.
#pragma once

#include <dlfcn.h>

#include <filesystem>
#include <stdexcept>
#include <string>

// Loaded and started for the life of the object: staged_module("renderer", "class").
class staged_module {
 public:
  staged_module(const std::string& kind, const std::string& name) : prefix_("mod_" + kind + "_" + name) {
    std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    while (!exists(folder / "stage") && folder.has_relative_path()) folder = folder.parent_path();
    const std::filesystem::path file = folder / "stage/lib/mirel/modules" / kind / (name + ".so");
    handle_ = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle_)
      throw std::runtime_error(dlerror());  // NOLINT(concurrency-mt-unsafe): each thread has its own
    if (call("_init") != 0) throw std::runtime_error(file.string() + " does not start");
  }
  ~staged_module() {
    call("_exit");
    dlclose(handle_);
  }
  staged_module(const staged_module&) = delete;
  staged_module& operator=(const staged_module&) = delete;

 private:
  int call(const char* suffix) const {
    const auto entry = reinterpret_cast<int (*)(void*)>(dlsym(handle_, (prefix_ + suffix).c_str()));
    return entry ? entry(handle_) : -1;
  }

  const std::string prefix_;
  void* handle_ = nullptr;
};
