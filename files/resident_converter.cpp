#include "files/resident_converter.h"

#include <algorithm>
#include <iterator>

#include "core/file_access.h"
#include "core/parallel.h"

bool resident_converter::start() {
  if (answers_) return true;
  if (!spawn_process(find_program(command_), {.pipe_in = true, .pipe_out = true, .log_err = true}, &program_))
    return false;
  names_ = fdopen(program_.in, "wb");
  if (names_) program_.in = -1;
  answers_ = fdopen(program_.out, "rb");
  if (answers_) program_.out = -1;
  if (names_ && answers_) return true;
  stop();
  return false;
}

void resident_converter::stop() {
  if (names_) fclose(names_);  // the program ends with its input
  if (answers_) fclose(answers_);
  names_ = answers_ = nullptr;
  wait_process(program_);
}

bool resident_converter::ask(const std::string& request, std::string& output) {
  output.clear();
  if (!start()) return false;
  fwrite(request.c_str(), 1, request.size() + 1, names_);
  fflush(names_);
  size_t size = 0;
  bool alive = fscanf(answers_, "%zu", &size) == 1 && getc(answers_) == '\n';
  constexpr size_t step = size_t{64} << 20;
  while (alive && output.size() < size) {
    const size_t from = output.size();
    output.resize(std::min(size, from + step));
    alive = fread(output.data() + from, 1, output.size() - from, answers_) == output.size() - from;
  }
  log_messages(program_);
  if (!alive) stop();  // a file that ended the program does not end the others
  return alive && size > 0;
}

static constexpr struct {
  int type;
  const char* program;
} residents[] = {{MAGIC_DICOM, "mirel_dicom_to_P5"}, {MAGIC_TIFF, "mirel_lsm_to_3d32"}};

converter_crew::converter_crew() {
  for (int i = 0; i < max_workers; ++i)
    for (const auto& resident : residents)
      members_.push_back(
          std::make_unique<resident_converter>(std::vector<std::string>{resident.program, "-f"}));
}

resident_converter* converter_crew::of_worker(int worker, int type) {
  const auto* const found = std::ranges::find(residents, type, [](const auto& row) { return row.type; });
  if (found == std::end(residents)) return nullptr;
  return members_[worker * std::size(residents) + (found - residents)].get();
}

std::shared_ptr<converter_crew> picture_crew() {
  static std::weak_ptr<converter_crew> present;
  std::shared_ptr<converter_crew> crew = present.lock();
  if (!crew) present = crew = std::make_shared<converter_crew>();
  return crew;
}
