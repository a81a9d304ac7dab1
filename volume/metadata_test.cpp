#include "volume/metadata.h"

#include <doctest/doctest.h>

#include <string>
#include <vector>

namespace {

// A store that writes itself down as the lines of a file: "name[slices]=text".
class metadata {
 public:
  metadata() { volume_metadata_init(&store); }
  ~metadata() { volume_metadata_destroy(&store); }
  metadata(const metadata&) = delete;
  metadata& operator=(const metadata&) = delete;

  metadata& set(const std::string& name, const std::string& text, const std::string& slices) {
    ef_vector slice;
    REQUIRE(volume_metadata_parseslicevecstring(slices.c_str(), &slice) == 0);
    volume_metadata_set_var(&store, name.c_str(), text.c_str(), &slice);
    return *this;
  }
  std::string text() const {
    std::string lines;
    for (int i = 0; i < store.count; ++i) {
      for (int k = 0; k < store.vars[i].count; ++k) {
        const volume_metadata_value& value = store.vars[i].values[k];
        lines += std::string(lines.empty() ? "" : " ") + store.vars[i].name + "[" +
                 volume_metadata_getslicevecstring(&value.slice) + "]=" + value.text;
      }
    }
    return lines;
  }
  // The n-th match, "-" when there is none.
  std::string get(const std::string& name, const std::string& slices, int n, bool exact = false) const {
    ef_vector slice;
    volume_metadata_parseslicevecstring(slices.c_str(), &slice);
    volume_metadata_value* value = nullptr;
    const int result = volume_metadata_get_var_byname(&store, name.c_str(), slices.empty() ? nullptr : &slice,
                                                      n, exact, nullptr, &value);
    return result == 0 ? value->text : "-";
  }

  volume_metadata store;
};

}  // namespace

TEST_CASE("metadata names and their prefixes") {
  metadata m;
  m.set("AB", "2", "*").set("A", "1", "*").set("B", "3", "*");
  CHECK(m.text() == "A[*]=1 AB[*]=2 B[*]=3");
  CHECK(m.get("A", "", 1) == "-");
  CHECK(m.get("A*", "", 1) == "2");
  CHECK(m.get("*", "", 2) == "3");
  CHECK(volume_metadata_set_var(&m.store, "AB*", "new", nullptr) == 0);
  CHECK(volume_metadata_set_var(&m.store, "C*", "star", nullptr) == 1);
  CHECK(m.text() == "A[*]=1 AB[*]=new B[*]=3 C*[*]=star");
  CHECK(volume_metadata_erase_var(&m.store, "A*") == 0);
  CHECK(volume_metadata_erase_var(&m.store, "A") == -1);
  CHECK(volume_metadata_set_var(&m.store, "B", nullptr, nullptr) == 0);
  CHECK(m.text() == "AB[*]=new C*[*]=star");
}

TEST_CASE("metadata values per slice") {
  metadata m;
  m.set("A", "three", "*,*,3").set("A", "one", "*,*,1").set("A", "drei", "*,*,3");
  CHECK(m.text() == "A[*,*,1]=one A[*,*,3]=drei");
  CHECK(volume_metadata_addto_var(&m.store, "A", "+", &m.store.vars[0].values[0].slice) == 0);
  CHECK(volume_metadata_addto_var(&m.store, "A", "all", nullptr) == 1);
  CHECK(m.text() == "A[*]=all A[*,*,1]=one+ A[*,*,3]=drei");
  CHECK(volume_metadata_set_var(&m.store, "A", "first", nullptr) == 0);
  CHECK(m.text() == "A[*]=first A[*,*,1]=one+ A[*,*,3]=drei");
}

// Every lookup by slices against the rule itself, on values of all kinds.
TEST_CASE("metadata lookup finds every compatible value in order") {
  const std::vector<std::string> places = {"*",   "0",     "1",     "*,*,0", "*,*,2",   "0,*,2",
                                           "1,1", "1,*,2", "1,1,2", "2,*,2", "*,*,2,1", "*,1,*,1"};
  metadata m;
  for (const std::string& place : places) m.set("A", place, place);
  for (const std::string& wanted : places) {
    ef_vector slice;
    volume_metadata_parseslicevecstring(wanted.c_str(), &slice);
    std::string expected;
    std::string found;
    for (int i = 0; i < m.store.vars[0].count; ++i) {
      const volume_metadata_value& value = m.store.vars[0].values[i];
      bool compatible = true;
      for (int d = 0; d < 8; ++d) {
        compatible &= slice[d] < 0 || value.slice[d] < 0 || slice[d] == value.slice[d];
      }
      if (compatible) expected += value.text + std::string(" ");
    }
    for (int n = 0; m.get("A", wanted, n) != "-"; ++n) found += m.get("A", wanted, n) + " ";
    CAPTURE(wanted);
    CHECK(found == expected);
    CHECK(m.get("A", wanted, 0, true) == wanted);
    CHECK(m.get("A", wanted, 1, true) == "-");
  }
}

TEST_CASE("metadata texts stay on one line") {
  metadata m;
  CHECK(volume_metadata_set_var(&m.store, "A", "two\r\n\nlines", nullptr) == 1);
  CHECK(volume_metadata_addto_var(&m.store, "A", "\n", nullptr) == 0);
  // Names that files would read back as something else.
  for (const char* const name : {"A\nB", "A[1]", "A:B", "#A", "+A", " A"}) {
    CAPTURE(std::string(name));
    CHECK(volume_metadata_set_var(&m.store, name, "x", nullptr) == -1);
    CHECK(volume_metadata_addto_var(&m.store, name, "x", nullptr) == -1);
  }
  CHECK(m.text() == "A[*]=two   lines ");
}

TEST_CASE("metadata lines") {
  const struct {
    std::string line;
    int result;
    std::string name, slices, value;
  } cases[] = {
      {"#  Volume/Name:\tone two\r\n", 0, "Volume/Name", "*", "one two"},
      {"# A:b", 0, "A", "*", "b"},
      {"A:\t\tb", 0, "A", "*", "\tb"},
      {"Dicom/(0020,0032)Image Position[*,*,7]:\t1\\2\\3", 0, "Dicom/(0020,0032)Image Position", "*,*,7",
       "1\\2\\3"},
      {"A[ 3 , * ,,2]: x", 0, "A", "3,*,*,2", "x"},
      {"+A[0]:", 0, "+A", "0", ""},
      {":b", 0, "", "*", "b"},
      {"# no colon", 1, "Unparseable", "*", "no colon"},
      {"A[1,2:\tb", 1, "Unparseable", "1,2", "A[1,2:\tb"},
      {"A[1] :b", 1, "Unparseable", "1", "A[1] :b"},
      {"A[1,2,3,4,5,6,7,8,9]:b", 1, "Unparseable", "1,2,3,4,5,6,7,8", "A[1,2,3,4,5,6,7,8,9]:b"},
      {"", 1, "Unparseable", "*", ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.line);
    std::string line = c.line;
    char* name = nullptr;
    char* value = nullptr;
    ef_vector slice = ef_vector_all(5);
    CHECK(volume_metadata_parse_comment(line.data(), &name, &value, &slice) == c.result);
    CHECK(std::string(name) == c.name);
    CHECK(std::string(value) == c.value);
    CHECK(std::string(volume_metadata_getslicevecstring(&slice)) == c.slices);
  }
}

TEST_CASE("a header's lines, long texts in several") {
  const std::string lines[] = {"# A:\tone",       "# +A:\t two", "# +A:\t three", "# B[0]:\tx", "# +A:\t!",
                               "# +B[1]:\tother", "# +B[0]:\ty", "# no colon",    "",           "# A[2]:\tz"};
  metadata m;
  std::string rubbish;
  {
    metadata_lines reader(&m.store);
    for (std::string line : lines) {
      if (const char* text = reader.add(line.data())) rubbish += text + std::string("|");
    }
  }
  CHECK(m.text() == "A[*]=one two three! A[2]=z B[0]=xy B[1]=other");
  CHECK(rubbish == "no colon||");
}

TEST_CASE("slice selectors") {
  const struct {
    std::string text;
    int result;
    std::string slices;
  } cases[] = {{"", 0, "*"},           {"*", 0, "*"},   {"0", 0, "0"}, {" 1 ,\t2", 0, "1,2"},
               {"1,2 rest", 0, "1,2"}, {"1 x", 1, "1"}, {"-", 1, "*"}, {"x", 1, "*"}};
  for (const auto& c : cases) {
    CAPTURE(c.text);
    ef_vector slice;
    CHECK(volume_metadata_parseslicevecstring(c.text.c_str(), &slice) == c.result);
    CHECK(std::string(volume_metadata_getslicevecstring(&slice)) == c.slices);
  }
}

TEST_CASE("consolidate joins equal texts that cover the volume") {
  const ef_vector size{{4, 4, 3, 1, 1, 1, 1, 1}};
  const struct {
    std::string z0, z1, z2, result;
  } cases[] = {
      {"a", "a", "a", "A[*]=a"},
      {"a", "b", "a", "A[*,*,0]=a A[*,*,1]=b A[*,*,2]=a"},
      {"a", "a", "", "A[*,*,0]=a A[*,*,1]=a"},
  };
  for (const auto& c : cases) {
    metadata m;
    m.set("A", c.z0, "*,*,0").set("A", c.z1, "*,*,1");
    if (!c.z2.empty()) m.set("A", c.z2, "*,*,2");
    CHECK(volume_metadata_consolidate(&m.store, &size) == 0);
    CHECK(m.text() == c.result);
  }
}

TEST_CASE("metadata follows the slices") {
  metadata m;
  m.set("A", "all", "*").set("B", "0", "*,*,0").set("B", "2", "*,*,2").set("B", "3", "*,*,3");
  ef_vector z = ef_vector_all(-1);
  ef_vector zero;
  SUBCASE("removed") {
    metadata copy;
    z[2] = 2;
    CHECK(volume_metadata_copy(&copy.store, &m.store, &z, nullptr, nullptr, nullptr) == 0);
    CHECK(copy.text() == "A[*]=all B[*,*,0]=0 B[*,*,2]=3");
  }
  SUBCASE("cut, into a store that has values") {
    metadata copy;
    copy.set("B", "old", "*,*,0").set("B", "old", "*,*,5").set("C", "own", "*");
    zero[2] = 2;
    CHECK(volume_metadata_copy(&copy.store, &m.store, nullptr, &zero, nullptr, nullptr) == 0);
    CHECK(copy.text() == "A[*]=all B[*,*,0]=2 B[*,*,1]=3 B[*,*,5]=old C[*]=own");
  }
  SUBCASE("every second") {
    metadata copy;
    CHECK(volume_metadata_copy_sub(&copy.store, &m.store, 1, 1, 2) == 0);
    CHECK(copy.text() == "A[*]=all B[*,*,0]=0 B[*,*,1]=2");
  }
  SUBCASE("one of them") {
    metadata copy;
    CHECK(volume_metadata_copy_selected(&copy.store, &m.store, 2, 3, 0) == 0);
    CHECK(copy.text() == "A[*]=all B[*,*,0]=3");
    CHECK(volume_metadata_copy_selected(&copy.store, &m.store, 2, 3, 0) == 1);
  }
  SUBCASE("moved") {
    CHECK(volume_metadata_shift(&m.store, 2, 5) == 0);
    CHECK(volume_metadata_shift(&m.store, 8, 5) == 1);
    CHECK(m.text() == "A[*]=all B[*,*,5]=0 B[*,*,7]=2 B[*,*,8]=3");
  }
  SUBCASE("placed") {
    zero[2] = 1;
    CHECK(volume_metadata_shift_vf(&m.store, &zero) == 0);
    CHECK(m.text() ==
          "A[0,0,1,0,0,0,0,0]=all B[0,0,1,0,0,0,0,0]=0 B[0,0,3,0,0,0,0,0]=2 B[0,0,4,0,0,0,0,0]=3");
  }
  SUBCASE("turned") {
    m.set("B", "x", "4,*,1");
    CHECK(volume_metadata_swapdim(&m.store, 0, 2) == 0);
    CHECK(m.text() == "A[*]=all B[0]=0 B[1,*,4]=x B[2]=2 B[3]=3");
  }
  SUBCASE("made explicit") {
    m.set("B", "rest", "*");
    CHECK(volume_metadata_expand(&m.store, 2, 1, 3) == 0);
    CHECK(volume_metadata_expand(&m.store, 2, 3, 3) == 1);
    CHECK(m.text() ==
          "A[*,*,1]=all A[*,*,2]=all B[*,*,0]=0 B[*,*,1]=rest B[*,*,2]=rest B[*,*,2]=2 B[*,*,3]=3");
  }
}

TEST_CASE("keys derived from DICOM attributes") {
  metadata m;
  m.set("Dicom/(0020,0037)Image Orientation", "0\\1\\0\\0\\0\\-1", "*,*,4")
      .set("Dicom/(0020,0032)Image Position", "10\\20\\30", "*")
      .set("Dicom/(0018,1060)Trigger Time", "250", "*")
      .set("Dicom/(0018,1062)Nominal Interval", "1000", "*");
  CHECK(volume_metadata_set_derived(&m.store) == 0);
  const std::pair<std::string, std::string> expected[] = {
      {"Image/AnglexIOPz", "90.0"},          {"Image/AnglexIOPy", "0.0"},
      {"Image/AnglexIOPx", "0.0"},           {"Image/AngleyIOPz", "0.0"},
      {"Image/AngleyIOPy", "-90.0"},         {"Image/AngleyIOPx", "-90.0"},
      {"Image/PositioninIOPx", "20.00000"},  {"Image/PositioninIOPy", "-30.00000"},
      {"Image/PositioninIOPz", "-10.00000"}, {"Image/PositioninIOP", "20.00000\\-30.00000\\-10.00000"},
  };
  for (const auto& [name, text] : expected) {
    CAPTURE(name);
    CHECK(m.get(name, "*,*,4", 0, true) == text);
  }
  CHECK(m.get("Trigger/CardiacPercent", "*", 0, true) == "25.00000");
}
