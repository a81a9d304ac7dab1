// Sends a DICOM file to a storage service.
//
//   mirel_store dcmstore://[own title@]host[:port][/title of the service] [file]
//
// Without a file, it comes from standard input. The port is 104 unless named.
#include <array>
#include <memory>
#include <string_view>

#include "tools/common/programs.h"
#include "tools/common/tool.h"

namespace {

// The file's transfer syntax, as its header says it.
std::string transfer_syntax(const std::string& path) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "rb"), fclose);
  if (!file) throw std::runtime_error("cannot open " + path);
  std::string header(4096, '\0');
  header.resize(fread(header.data(), 1, header.size(), file.get()));
  const std::string tag("\x02\x00\x10\x00UI", 6);
  const size_t found = header.find(tag);
  if (found == std::string::npos || found + 8 > header.size()) return {};
  const auto length = static_cast<uint8_t>(header[found + 6]);
  return std::string(header.substr(found + 8, length).c_str());
}

// Uncompressed forms are always offered; a compressed one only when the file needs it.
std::string proposal(const std::string& syntax) {
  constexpr std::array<const char*, 2> options[] = {
      {"1.2.840.10008.1.2.4.50", "-xy"}, {"1.2.840.10008.1.2.4.51", "-xx"},
      {"1.2.840.10008.1.2.4.70", "-xs"}, {"1.2.840.10008.1.2.4.80", "-xt"},
      {"1.2.840.10008.1.2.4.81", "-xu"}, {"1.2.840.10008.1.2.4.90", "-xv"},
      {"1.2.840.10008.1.2.4.91", "-xw"}, {"1.2.840.10008.1.2.5", "-xr"},
      {"1.2.840.10008.1.2.1.99", "-xd"}};
  for (const auto& [known, option] : options)
    if (syntax == known) return option;
  return "-x=";
}

// Takes what stands before the separator, or nothing when it is not there.
std::string take_until(std::string& text, char separator) {
  const size_t found = text.find(separator);
  if (found == std::string::npos) return {};
  const std::string before = text.substr(0, found);
  text.erase(0, found + 1);
  return before;
}

struct service {
  std::string own_title, host, port = "104", title;

  explicit service(const std::string& target) {
    constexpr std::string_view scheme = "dcmstore://";
    std::string place = target.starts_with(scheme) ? target.substr(scheme.size()) + '/' : std::string();
    title = place;
    place = take_until(title, '/');
    if (!title.empty()) title.pop_back();
    own_title = take_until(place, '@');
    const size_t colon = place.rfind(':');
    if (colon != std::string::npos && place.find(']', colon) == std::string::npos) {
      port = place.substr(colon + 1);
      place.erase(colon);
    }
    host = place.starts_with('[') && place.ends_with(']') ? place.substr(1, place.size() - 2) : place;
    // None of them may look like an option.
    const bool number = !port.empty() && port.find_first_not_of("0123456789") == std::string::npos;
    if (host.empty() || host[0] == '-' || own_title.starts_with('-') || title.starts_with('-') || !number)
      throw std::runtime_error("cannot read the target " + target);
  }
};

void send(const std::string& target, const std::string& path) {
  const service to(target);
  std::vector<std::string> command = {"storescu", "-R", proposal(transfer_syntax(path))};
  if (!to.own_title.empty()) command.insert(command.end(), {"-aet", to.own_title});
  if (!to.title.empty()) command.insert(command.end(), {"-aec", to.title});
  command.insert(command.end(), {to.host, to.port, path[0] == '-' ? "./" + path : path});
  run_program(command);
}

}  // namespace

int main(int argc, char** argv) {
  return run_tool("mirel_store", [&] {
    if (argc < 2 || argc > 3)
      throw std::runtime_error("usage: mirel_store dcmstore://host:port/title [file]");
    if (argc == 3) return send(argv[1], argv[2]);
    const temporary_file copy;
    const std::unique_ptr<FILE, int (*)(FILE*)> stream(fopen(copy.path().c_str(), "wb"), fclose);
    copy_stream(stdin, stream.get());
    send(argv[1], copy.path());
  });
}
