#include "files/numbered_name.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <optional>

namespace {

struct digits {
  size_t first, end;
};

size_t name_start(const std::string& path) { return path.rfind('/') + 1; }  // 0 without one

std::optional<digits> last_number(const std::string& path) {
  constexpr size_t packed = 4;  // characters of ".bz2"
  size_t end = path.size();
  if (end > packed && strcasecmp(path.c_str() + end - packed, ".bz2") == 0) end -= packed;
  while (end > name_start(path) && !isdigit(path[end - 1])) --end;
  size_t first = end;
  while (first > name_start(path) && isdigit(path[first - 1])) --first;
  if (first == end) return std::nullopt;
  return digits{first, end};
}

// False when all were nines, which are zeros then.
bool count_up(std::string& path, const digits& number) {
  for (size_t i = number.end; i > number.first; --i) {
    if (path[i - 1] != '9') {
      ++path[i - 1];
      return true;
    }
    path[i - 1] = '0';
  }
  return false;
}

}  // namespace

std::string next_numbered_name(const std::string& path) {
  std::string next = path;
  if (const auto number = last_number(path)) {
    if (!count_up(next, *number)) next.insert(number->first, "1");
    return next;
  }
  const size_t dot = path.find('.', name_start(path) + 1);
  return next.insert(std::min(dot, path.size()), "1");
}

std::vector<std::string> previous_numbered_names(const std::string& path) {
  const auto number = last_number(path);
  const size_t last = number ? path.find_last_not_of('0', number->end - 1) : path.npos;
  if (last == path.npos || last < number->first) return {};
  std::string previous = path;
  --previous[last];
  std::fill(previous.begin() + last + 1, previous.begin() + number->end, '9');
  const size_t zeros =
      std::min(previous.find_first_not_of('0', number->first), number->end - 1) - number->first;
  std::string shorter = previous;
  shorter.erase(number->first, zeros);
  return zeros ? std::vector{previous, shorter} : std::vector{previous};
}

std::string next_lettered_name(const std::string& path) {
  const auto number = last_number(path);
  std::string next = path;
  if (!number || count_up(next, *number) || number->first == name_start(path)) return {};
  ++next[number->first - 1];
  return next;
}

bool split_numbered_name(const std::string& path, std::string* rest, double* number) {
  const auto found = last_number(path);
  if (!found) return false;
  const size_t length = found->end - found->first;
  *number = atof(path.substr(found->first, length).c_str());
  *rest = std::string(path).erase(found->first, length);
  return true;
}
