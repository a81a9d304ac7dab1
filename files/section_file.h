// Text files made of sections: a line with a keyword, then lines or numbers.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "core/file_access.h"

class section_file {
 public:
  section_file(const char* path, file_type type) : stream_(open_file_for_load(path, type)) {}
  ~section_file() {
    if (stream_) fclose(stream_);
  }
  section_file(const section_file&) = delete;
  section_file& operator=(const section_file&) = delete;
  explicit operator bool() const { return stream_; }

  // The next line as it stands, without its end; false behind the last one.
  bool any_line(std::string* line) {
    line->clear();
    int next;
    while ((next = getc(stream_)) != EOF && next != '\n') *line += static_cast<char>(next);
    if (!line->empty() && line->back() == '\r') line->pop_back();
    return next != EOF || !line->empty();
  }
  // The next one that is neither empty nor a comment.
  bool line(std::string* text) {
    while (any_line(text)) {
      if (!text->empty() && text->front() != '#') return true;
    }
    return false;
  }

  bool number(double* value) { return fscanf(stream_, "%lf", value) == 1; }
  bool number(int32_t* value) { return fscanf(stream_, "%d", value) == 1; }
  bool number(uint16_t* value) {  // hexadecimal
    unsigned read;
    if (fscanf(stream_, "%x", &read) != 1) return false;
    *value = static_cast<uint16_t>(read);
    return true;
  }
  template <class... More>
  bool numbers(More*... values) {
    return (number(values) && ...);
  }

  // Elements that follow their count. Memory grows with what arrives, whatever the file promises.
  template <class Element, class Read>
  bool counted(std::vector<Element>* all, const Element& fresh, Read&& read) {
    int32_t count;
    if (!number(&count) || count < 0) return false;
    all->clear();
    for (int32_t i = 0; i < count; ++i) {
      Element next = fresh;
      if (!read(&next)) return false;
      all->push_back(next);
    }
    return true;
  }
  // One for each of something else, made before.
  template <class Element, class Read>
  static bool each(std::vector<Element>* all, size_t count, const Element& fresh, Read&& read) {
    all->assign(count, fresh);
    for (Element& next : *all) {
      if (!read(&next)) return false;
    }
    return true;
  }

 private:
  FILE* stream_;
};

// The text between the first two quotes of a line, if there are two.
template <int Size>
void read_quoted(const std::string& line, char (&text)[Size]) {
  const size_t begin = line.find('"'), end = begin == line.npos ? line.npos : line.find('"', begin + 1);
  if (end != line.npos) snprintf(text, Size, "%s", line.substr(begin + 1, end - begin - 1).c_str());
}
