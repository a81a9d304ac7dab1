// Sends a DICOM file to a storage service.
//
//   mirel_store dcmstore://[own title@]host[:port][/title of the service] [file]
//
// Without a file, it comes from standard input. The port is 104 unless named.
#include <array>
#include <memory>
#include <regex>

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

void send(const std::string& target, const std::string& path) {
  static const std::regex form(
      R"(dcmstore://(?:([^@/]+)@)?(\[[0-9A-Fa-f:.]+\]|[\w.][\w.-]*)(?::(\d{1,5}))?(?:/([^/]*))?)");
  std::smatch part;
  if (!std::regex_match(target, part, form)) throw std::runtime_error("cannot read the target " + target);
  std::vector<std::string> command = {"storescu", "-R", proposal(transfer_syntax(path))};
  if (part[1].length() > 0) command.insert(command.end(), {"-aet", part[1]});
  if (part[4].length() > 0) command.insert(command.end(), {"-aec", part[4]});
  const std::string host = part[2], port = part[3].length() > 0 ? part[3].str() : "104";
  command.insert(command.end(), {host[0] == '[' ? host.substr(1, host.size() - 2) : host, port,
                                 path[0] == '-' ? "./" + path : path});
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
