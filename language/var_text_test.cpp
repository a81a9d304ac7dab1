#include <doctest/doctest.h>

#include <cmath>
#include <string>
#include <vector>

#include "language/functions.h"
#include "language/vars.h"

namespace {
std::vector<std::string> lines;
size_t next_line;
constexpr size_t longest_piece = 8191;

varentry* put(varentry*, varentry*, var_list* arguments, cmd_context*, var_scope* scope, const char* name,
              func_error*) {
  lines.emplace_back(arguments->entry->as_string());
  return var_add_int(scope, name, 0);
}

// As files hand them out: without their ends, long ones in pieces.
varentry* get(varentry*, varentry*, var_list*, cmd_context*, var_scope* scope, const char* name,
              func_error*) {
  if (next_line == lines.size()) return nullptr;
  std::string& line = lines[next_line];
  const std::string piece = line.substr(0, longest_piece);
  line.erase(0, longest_piece);
  if (line.empty() || line == "\n") ++next_line;
  return var_add_string(scope, name, piece.substr(0, piece.find('\n')).c_str());
}

struct saved_scopes {
  var_scope* outer = var_scope_create();
  varentry* file = var_add_struct(outer, "file");
  var_scope* from = var_add_struct(outer, "from")->as_scope();
  var_scope* to = var_add_struct(outer, "to")->as_scope();

  saved_scopes() {
    var_var_add_function_toscope(file->as_scope(), "puts", put);
    var_var_add_function_toscope(file->as_scope(), "gets", get);
    lines.clear();
    next_line = 0;
  }
  ~saved_scopes() { var_scope_destroy(outer); }

  std::string written(int level = 1) {
    lines.clear();
    var_serialize_scope(from, level, file, nullptr);
    std::string all;
    for (const std::string& line : lines) all += line;
    return all;
  }
  int read(const std::vector<std::string>& text) {
    lines = text;
    next_line = 0;
    var_scope_makeempty(to);
    return var_deserialize_scope(to, file, nullptr);
  }
};
}  // namespace

TEST_CASE("every type has its line") {
  saved_scopes s;
  var_add_int(s.from, "a", 5);
  var_add_double(var_add_struct(s.from, "pos")->as_scope(), "x", 1.5);
  var_add_string(s.from, "empty", "");
  var_add_string(s.from, "plain", "word");
  var_add_string(s.from, "two", "it's \"so\"");
  var_var_add_toscope_byref(s.from, "missing", VAR_STRING, nullptr);
  var_add_void(s.from, "a name that is long");
  var_var_add_toscope_byref(s.from, "link", VAR_LINK, s.from->entries[0]);
  CHECK(s.written() ==
        "(int)               a: 5\n"
        "(struct)          pos: {\n"
        "  (double)            x: 1.500000\n"
        "}\n"
        "(string)        empty: \"\"\n"
        "(string)        plain: word\n"
        "(string)          two: \"it's \\\"so\\\"\"\n"
        "(string)      missing: (null)\n"
        "(void)     \"a name that is long:\" (void)\n"
        "(link)           link: (cannot serialize)\n");
  const std::string shallow = s.written(0);
  CHECK(shallow.find("pos: {\n}\n") != std::string::npos);
}

TEST_CASE("what was saved comes back") {
  saved_scopes s;
  var_add_int(s.from, "least", INT32_MIN);
  var_add_double(s.from, "large", -1e300);
  var_add_double(s.from, "infinite", -INFINITY);
  var_add_double(s.from, "none", std::nan(""));
  for (const std::string& text :
       {std::string(), std::string("\t\n\r\\ \"'$x\xe4\x01}"), std::string(30000, 'x'),
        std::string(30000, '"'), std::string(30000, '\n')}) {
    var_add_string(s.from, "text", text.c_str());
  }
  var_scope* inner = var_add_array(s.from, "list")->as_scope();
  var_add_int(inner, "0", 1);
  var_add_struct(inner, "a b");
  var_var_add_toscope_byref(inner, "link", VAR_LINK, s.from->entries[0]);
  var_add_int(s.from, "last", 1);

  const std::string text = s.written();
  CHECK(s.read(std::vector<std::string>(lines)) == 0);
  CHECK(s.to->count == s.from->count);
  var_var_destroy_inscope(inner, inner->entries[2]);
  const std::string expected = s.written();
  std::swap(s.from, s.to);
  CHECK(s.written() == expected);
  std::swap(s.from, s.to);
}

TEST_CASE("malformed lines end the reading") {
  saved_scopes s;
  const struct {
    std::vector<std::string> text;
    int result, count;
  } cases[] = {
      {{"(int) a: 5", "", "  (int) b: 0x10"}, 0, 2},
      {{"(int) a: 5", "(int) b 5"}, 1, 1},
      {{"(int) a: word"}, 1, 0},
      {{"int a: 5"}, 1, 0},
      {{"(string) a b: 5"}, 1, 0},
      {{"(struct) s: {", "(int) a: 5"}, 0, 1},  // the end of the input ends all
      {{"(struct) s: {", "(int) a"}, 1, 0},
      {{"}", "(int) a: 5"}, 0, 0},
      {{"(link) a: (cannot serialize)", "(future) b: ?", "(int) c: 1"}, 0, 1},
      {std::vector<std::string>(5000, "(struct) s: {"), 1, 0},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text.front());
    CHECK(s.read(c.text) == c.result);
    CHECK(s.to->count == c.count);
  }
}
