#include <algorithm>

#include "core/global_state.h"
#include "functions/function_testing.h"
#include "language/save_plugins.h"
#include "volume/placement.h"
#include "volume/voxelfield.h"

namespace {

// A script with the current volume "Main" of 4 x 3 x 2 voxels and another, "Other", of one.
class volume_fixture : public function_fixture {
 public:
  volume_fixture() {
    const ef_vector one = ef_vector_all(1);
    const ef_vector size{{4, 3, 2, 1, 1, 1, 1, 1}};
    other = voxelfield_create("Other", &one, 3, 0);
    main = voxelfield_create("Main", &size, 3, 0);
    REQUIRE(other);
    REQUIRE(main);
  }
  ~volume_fixture() {
    voxelfield_destroy(main);
    voxelfield_destroy(other);
  }
  std::string last_log() const {
    char* entry = MRDebugGetstrInmem(0, 1, LOG_SYS_FUNCTION, LOG_SEV_ERROR, nullptr, nullptr);
    std::string text = entry ? entry : "";
    free(entry);
    return text.substr(std::min(text.find("func."), text.size()));  // without time and place
  }
  voxelfield* main;
  voxelfield* other;
};

}  // namespace

TEST_CASE("voxels in scripts") {
  volume_fixture script;
  script.check({
      {"$mirel.setvoxelnorm(3,2,1,70000)", ""},
      {"$mirel.getvoxelnorm(3,2,1)", "4464"},
      {"$mirel.setvoxelnorm(3,2,1,-1,Main)", ""},
      {"$mirel.getvoxelnorm(3,2,1,\".\")", "65535"},
      {"$mirel.setvoxelclass(0,1,0,257)", ""},
      {"$mirel.getvoxelclass(0,1,0)", "1"},
      {"$mirel.getvoxeldepth(0,1,0)", "1"},
      {"$mirel.getvoxelclass(-1,0,0)", "-1"},
      {"$mirel.getvoxelclass(4,0,0)", "-1"},
      {"$mirel.getvoxelclass(0,0,2)", "-1"},
      {"$mirel.getvoxelclass(1,0,0,Other)", "-1"},
      {"$mirel.getvoxelclass(0,0,0,\"\")", "error: Given Voxelfield not found."},
      {"$mirel.getvoxelclass(0,0,0,main)", "error: Given Voxelfield not found."},
      {"$mirel.getvoxelclass(0,0,0,1)", "error: vfname-argument must be be a string, if given."},
      {"$mirel.getvoxelclass(0,,0)", "error: y-argument must be convertible to an integer."},
      {"$mirel.setvoxelclass(0,0,0)", "error: val-argument must be convertible to an integer."},
      {"$mirel.getfield(,Norm,3,2,1)", "65535.000000"},
      {"$mirel.getfield(Main,Norm,3,2,1,1)", ""},
      {"$mirel.getfield(,Norm,-1)", ""},
      {"$mirel.setfield(,Depth,7.9,1,1)", ""},
      {"$mirel.getvoxeldepth(1,1,0)", "7"},
      {"$mirel.getfield(,Norm)", "error: Cannot parse position vector."},
      {"$mirel.getfield(,Grey,1)", "error: Field not found."},
      {"$mirel.getfield(None,Norm,1)", "error: Given Voxelfield not found."},
      {"$mirel.setfield(,1,1,1)", "error: Field name argument must be a string."},
  });
  const uint32_t version = eversion_current;
  script.main->changed = script.other->changed = 0;
  script.evaluate("$mirel.setvoxelclass(0,3,0,1)");
  CHECK(script.main->changed == 0);
  CHECK(eversion_current == version);
  script.evaluate("$mirel.setvoxelclass(0,2,0,1)");
  CHECK(script.main->changed == VOLUME_CHANGED);  // or views would not draw it
  CHECK(eversion_current == version + 1);
  CHECK(script.evaluate("$mirel.fieldversion(,Class)") == std::to_string(version));
  CHECK(script.other->changed == 0);
  script.evaluate("$mirel.setfield(,\"/vol/Other/Norm\",1,0)");
  CHECK(script.other->changed == VOLUME_CHANGED);
  script.check({{"$mirel.fieldversion(,Grey)", "error: Field not found."}});
}

TEST_CASE("placement in scripts") {
  volume_fixture script;
  const double turn[] = {0, 1, 0, -1, 0, 0, 0, 0, -1};  // x along y, y against x, z downwards
  std::copy_n(turn, 9, script.main->turn);
  script.main->scale[0] = 2;
  script.main->offset[2] = 10;
  voxel_make_matrix(script.main);
  script.check({
      {"$vector.tostring($mirel.localtoglobal(1,2,3),0)", "-2 2 -3"},
      {"$vector.tostring($mirel.localtoglobalmove(1,2,3,Main),0)", "-2 2 7"},
      {"$vector.tostring($mirel.globaltolocalmove($mirel.localtoglobalmove(1,2,3)),0)", "1 2 3"},
      {"$vector.tostring($mirel.globaltolocal(0,2,0),0)", "1 0 0"},
      {"$vector.tostring($mirel.localtoglobal(1,2,3,Other),0)", "1 2 3"},
      {"$mirel.getLocalAxis(gx)", "y-"},
      {"$mirel.getLocalAxis(Y)", "x+"},
      {"$mirel.getLocalAxis(0,0,1)", "z-"},
      {"$mirel.getLocalAxis(w)", ""},
      {"$mirel.getSliceKinds()", "coronal sagittal axial"},
      {"$mirel.getSliceKinds(Other)", "sagittal coronal axial"},
      {"$mirel.getLocalAxis()", "error: hlp.x-argument must be convertible to double."},
      {"$mirel.localtoglobal()", "error: vec.x-argument must be convertible to double."},
      {"$mirel.localtoglobal(1,2,3,None)", "error: Given Voxelfield not found."},
  });
  script.main->scale[1] = 0;
  voxel_make_matrix(script.main);
  CHECK(script.evaluate("$mirel.globaltolocal(1,2,3)") == "");
}

TEST_CASE("grey values in scripts") {
  volume_fixture script;
  script.check({
      {"$mirel.toHU(100)", "100.000000"},
      {"$mirel.fromHU(99.5)", "100"},
      {"$mirel.fromHU(0-2.7)", "-2"},
      {"$mirel.hasHU()", "0"},
      {"$mirel.hasSides()", "1"},
      {"$mirel.HUunit()", "US"},
  });
  script.main->metadata->hu_factor = 2;
  script.main->metadata->hu_offset = 10;
  script.check({
      {"$mirel.toHU(100)", "210.000000"},
      {"$mirel.fromHU(211)", "100"},
      {"$mirel.fromHU(213)", "102"},
      {"$mirel.hasHU(\".\")", "1"},
      {"$mirel.hasHU(Other)", "0"},
      {"$mirel.toHU()", "error: SV-argument must be convertible to an integer."},
  });
}

TEST_CASE("names of modes in scripts") {
  function_fixture script;
  script.check({{"$mirel.getturnmodename(4)", "Keep"},
                {"$mirel.getturnmodename(5)", "unknown"},
                {"$mirel.getturnmodename(-1)", "unknown"}});
  saveplugin rows[] = {{nullptr, "off", "", "", nullptr, 0, nullptr},
                       {nullptr, "png", "", "", nullptr, SAVE_ENABLED, nullptr},
                       {}};
  REQUIRE(resource_register(&global_state.save, "pictures", rows, nullptr, RESOURCE_ACTIVE, 0) == 0);
  script.check({{"$mirel.getrecordmodename(0)", "pictures:png"},
                {"$mirel.getrecordmodename(1)", ""},
                {"$mirel.getrecordmodename(-1)", ""}});
  resource_unregister(&global_state.save, "pictures");
}

TEST_CASE("metadata in scripts") {
  volume_fixture script;
  script.check({
      {"$mirel.meta.set(,B,one)", "1"},
      {"$mirel.meta.addto(,B,two)", "0"},
      {"$mirel.meta.get(,B)", "onetwo"},
      {"$mirel.meta.set(Main,A1,first,\"*,*,1\")", "1"},
      {"$mirel.meta.set(,A2,all)", "1"},
      {"$mirel.meta.set(,A2,second,\"*,*,1\")", "1"},
      {"$mirel.meta.set(,A2,\"a\\nb\",\"*,*,1\")", "0"},
      {"$mirel.meta.get(,\"A*\",2,\"*,*,1\")", "a b"},
      {"$mirel.meta.get(,\"A*\",1,\"*,*,1\",1)", "a b"},
      {"$mirel.meta.get(,\"A*\",3)", ""},
      {"$mirel.meta.get(,\"A*\",0-1)", ""},
      {"$mirel.meta.get(Other,B)", ""},
      {"$mirel.meta.get_bynum(,1,1).scope", "*,*,1"},
      {"$mirel.meta.get_bynum(,1).name", "A2"},
      {"$mirel.meta.get_bynum(,2).value", "onetwo"},
      {"$mirel.meta.get_bynum(,2,1)", ""},
      {"$mirel.meta.get_bynum(,3)", ""},
      {"$mirel.meta.delete(,B)", "0"},
      {"$mirel.meta.delete(,B)", "-1"},
      {"$mirel.meta.get(None,B)", "error: func.mirel.meta.get: Voxelfield not found."},
      {"$mirel.meta.get(,1)", "error: metadata name argument must be a string."},
      {"$mirel.meta.get_bynum()", "error: num-argument must be convertible to an integer."},
  });
  const std::pair<std::string, std::string> logged[] = {
      {"$mirel.meta.set(,1,x)", "func.mirel.meta.set: Argument 2 must be a metadata name.\n"},
      {"$mirel.meta.addto(,A)", "func.mirel.meta.addto: Argument 2 must be a string (value).\n"},
      {"$mirel.meta.set(,A,x,z)", "func.mirel.meta.set: Slice selector broken.\n"},
      {"$mirel.meta.delete()", "func.mirel.meta.delete: Argument 1 must be a metadata name.\n"},
  };
  for (const auto& [expression, message] : logged) {
    CAPTURE(expression);
    CHECK(script.evaluate(expression) == "");
    CHECK(script.last_log() == message);
  }
}
