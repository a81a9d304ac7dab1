// Metadata as lines of text: name, slices in brackets, colon, tab, value.

#include <cctype>
#include <cmath>
#include <string>

#include "core/log.h"
#include "core/numbers.h"
#include "core/tokenise.h"
#include "volume/metadata.h"
#include "volume/metadata_table.h"

const char* volume_metadata_getslicevecstring(const ef_vector* slice) {
  static char text[8 * 12];
  int used = 8;
  while (used > 0 && (*slice)[used - 1] == -1) --used;
  char* end = text;
  if (used == 0) *end++ = '*';
  for (int i = 0; i < used; ++i) {
    if (i > 0) *end++ = ',';
    if ((*slice)[i] < 0) {
      *end++ = '*';
    } else {
      end = write_int(end, (*slice)[i]);
    }
  }
  *end = 0;
  return text;
}

// Reads entries up to the first character that belongs to none. -1 for a number that is none, else the
// position reached.
static int read_entries(char** cursor, ef_vector& slice) {
  slice = ef_vector_all(-1);
  for (int i = 0; i < 8;) {
    const char c = **cursor;
    if (c == '-' || isdigit(static_cast<unsigned char>(c))) {
      if (parse_getsint(cursor, &slice[i]) != 0) return -1;
      continue;
    }
    if (c == ',') {
      ++i;
    } else if (c == '*') {
      slice[i] = -1;
    } else if (c != ' ' && c != '\t') {
      return i;
    }
    ++*cursor;
  }
  return 8;
}

int volume_metadata_parseslicevecstringptr(char** cursor, ef_vector* slice) {
  if (!cursor || !*cursor || !slice) return 1;
  const int reached = read_entries(cursor, *slice);
  return reached < 0 || (reached == 0 && **cursor);
}

int volume_metadata_parseslicevecstring(const char* text, ef_vector* slice) {
  char* cursor = const_cast<char*>(text);  // only read
  return volume_metadata_parseslicevecstringptr(&cursor, slice);
}

int volume_metadata_parse_comment(char* line, char** name, char** value, ef_vector* slice) {
  line[strcspn(line, "\r\n")] = 0;
  while (*line == '#' || isspace(static_cast<unsigned char>(*line))) ++line;

  char* name_end = line + strcspn(line, "[:");
  char* colon = name_end;
  *slice = ef_vector_all(-1);
  if (*name_end == '[') {
    ++colon;
    read_entries(&colon, *slice);
    colon = colon[0] == ']' ? colon + 1 : nullptr;
  }
  if (!colon || *colon != ':') {
    static char unparseable[] = "Unparseable";
    *name = unparseable;
    *value = line;
    return 1;
  }
  *name_end = 0;
  *name = line;
  *value = colon + 1;
  if (isspace(static_cast<unsigned char>(**value))) ++*value;
  return 0;
}

const char* metadata_lines::add(char* line) {
  char* name = nullptr;
  char* text = nullptr;
  ef_vector slice;
  if (volume_metadata_parse_comment(line, &name, &text, &slice) != 0) return text;
  const bool continues = *name == '+';
  if (continues) ++name;
  if (!continues || !has_text_ || name_ != name || slice_ != slice) {
    finish();
    has_text_ = true;
    continues_ = continues;
    name_ = name;
    slice_ = slice;
  }
  text_ += text;
  return nullptr;
}

void metadata_lines::finish() {
  if (!has_text_) return;
  const auto store = continues_ ? volume_metadata_addto_var : volume_metadata_set_var;
  store(store_, name_.c_str(), text_.c_str(), &slice_);
  has_text_ = false;
  text_.clear();
}

int read_number_list(const char* text, std::span<double> numbers) {
  char* cursor = const_cast<char*>(text);  // only read
  int count = 0;
  for (double& number : numbers) {
    if (count > 0) {
      parse_skipwhitespace(&cursor);
      if (*cursor++ != '\\') break;
    }
    if (parse_getdouble(&cursor, &number) != 0 || !std::isfinite(number)) break;
    ++count;
  }
  return count;
}

void volume_metadata_dump_vars(const volume_metadata* store) {
  if (!store || !debug_wanted(LOG_SYS_VARS, LOG_SEV_JUNK)) return;
  debug_printf(LOG_SYS_VARS, LOG_SEV_JUNK, "VMDV: md=%p, md->vars=%p, md->numvars=%d\n",
               static_cast<const void*>(store), static_cast<void*>(store->vars), store->count);
  for (int i = 0; i < store->count; ++i) {
    const volume_metadata_var& var = store->vars[i];
    debug_printf(LOG_SYS_VARS, LOG_SEV_JUNK, "VMDV[%d] %s (%d value entries):\n", i, var.name, var.count);
    for (const volume_metadata_value& value : values_of(var)) {
      debug_printf(LOG_SYS_VARS, LOG_SEV_JUNK, "\t%s:'%s' %p\n",
                   volume_metadata_getslicevecstring(&value.slice), value.text ? value.text : "",
                   static_cast<const void*>(value.text));
    }
  }
}
