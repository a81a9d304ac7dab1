// The abort key ends every command that works on voxels. Each one runs twice, to its end and with the key
// pressed as soon as it looks. Who hangs up counts as if he had pressed it.
#include <chrono>
#include <cmath>
#include <memory>
#include <set>
#include <sstream>
#include <thread>
#include <utility>

#include "core/main_thread.h"
#include "core/waitbar.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "view/view_testing.h"

namespace {

// What a command leaves when the abort key is pressed.
enum ending {
  PARTLY,   // what was marked stays, and the reply counts it; "Stopped." if nothing was
  STOPPED,  // says that it was stopped: what it has done is worth little
  WHOLE,    // the same, and has changed nothing
  ENDS,     // it is as fast as the memory, and goes on to its end
};

struct sample {
  std::string line;
  ending at_abort;
};

const sample samples[] = {
    {"MARKCC 1 3", PARTLY},
    {"MARKCC_SIZE 100 1 5 6", ENDS},
    {"MARKCC_SIZE2D x 100 1 5 6", ENDS},
    {"MARKCC_UNBOUNDED2D z 0 5", ENDS},
    {"MARKCC_CONNECTED 24 24 20 5 1", ENDS},
    {"MARKCC_CONNECTED 24 24 20 5 1 1000", PARTLY},
    {"MARKCC_CONNECTED_VIS 24 24 20 5 1", PARTLY},
    {"MARKCC_CONNECTED2D z 24 24 20 5 1", PARTLY},
    {"MARKCC_CONNECTED_CUT 24 24 20 5 1000", PARTLY},
    {"MARKCC_KILL_FACE x- 0 5", ENDS},
    {"MARKCC_KILLSIDE x 1 5 6 2", STOPPED},
    {"MARKCC_DILATE 2 2 2", ENDS},
    {"MARKCC_DILATE 2 1 2-3", PARTLY},
    {"MARKCC_HALFDILATE 2 2 3", ENDS},
    {"MARKCC_HALFDILATE1D xyz 2 2 3", ENDS},
    {"MARKCC_BORDER 1 5", ENDS},
    {"MARKCC_FLOOD 100 1 0", PARTLY},
    {"MARKCC_FLOOD 100 1-2 0", PARTLY},
    {"MARKCC_FLOOD_DG 100 1 0", PARTLY},
    {"MARKCC_TOPOSKEL 1 5", STOPPED},
    {"MARKCC_MOST 0-1 0-1", STOPPED},
    {"MARKCC_HULL 5 5 5 2 5 0-1", STOPPED},
    {"MARKCC_HULL2D z 3 2 6", STOPPED},
    {"MARKCC_HULL2D_ANG z 3 2 6 90", STOPPED},
    {"MARKCD 0 3 1 5", PARTLY},
    {"MARKCG 1010 65535 0-2 5", PARTLY},
    {"GREYTOCLASS 0 65535 0 255", PARTLY},
    {"MARKCG_NEARBY 1400 65535 3 0-1 5", WHOLE},
    {"MARKCG_RAMP 0-1 5 2 2 2", WHOLE},
    {"MARKCG_FILL_NLC 24 24 20 5 -1 1 100 0.5", PARTLY},
    {"MARKCG_FILL_NLCP 24 24 20 5 -1 1 100 0.5", PARTLY},
    {"MARKCG_GRAD 0-1 5 10 5000", PARTLY},
    {"MARKCG_RIDGE 0-2 5 5 100", WHOLE},
    {"MARKCG_NORM 1 0 0 90 0-2 5", PARTLY},
    {"MARKCG_FILL_BOUND_NORM 24 24 20 1000 180 1 5 0", PARTLY},
    {"MARKCG_POLYP 50 100 2 5", STOPPED},
    {"MARKCG_POLYP_SV 1200 1 5 8 1-2 5", STOPPED},
    {"MARKCG_SURFCLASS -20 20 20 2 5-9", STOPPED},
    {"MARKCG_HEDGEHOG 1 2 2 4 0 1000 9 0-1 5 6", STOPPED},
    {"MARKC_ALL 5", ENDS},
    {"MARKC_CUBE i 5 5 5 40 40 35 0-2 5", ENDS},
    {"MARKC_CUTCUBE 24 24 20 5 9", PARTLY},
    {"MARKC_SPHERE i 24 24 20 20 20 20 0-2 5", ENDS},
    {"MARKC_CUTSPHERE 24 24 20 5 9", STOPPED},
    {"MARKC_CUTSPHERE_INVIEW 24 24 20 9 9 9 0-2 5", ENDS},
    {"MARKC_PLANE 24 24 20 1 2 3 -5 5 5 1", ENDS},
    {"MARKC_PLANE2 24 24 20 1 2 3 5 1", ENDS},
    {"MARKC_RENDERER 0-2 5", PARTLY},
    {"CLASS_HISTOGRAM", STOPPED},
    {"GET_DIAMETER 1", STOPPED},
    {"MARKGC 1 5", STOPPED},
    {"MARKGC_MIX 1 1000", STOPPED},
    {"MARKGC_NOISE 100 0", STOPPED},
    {"MARKGG_ADD 3", STOPPED},
    {"MARKGG_MULT 3", STOPPED},
    {"MARKGG_DELTA", ENDS},
    {"MARKGG_PLANEADD z 0 1 1 0", STOPPED},
    {"MARKGG_IMGSUB 0 0 0", STOPPED},
    {"FILTSEP_STEEPEN x+ 5 900 1100", STOPPED},
    {"FILTSEP_MIN x 5 0-2 0-2", STOPPED},
    {"FILTSEP_MAX z 5 0-2 0-2", STOPPED},
    {"FILTSEP_MEDIAN y 5 0-2 0-2", STOPPED},
    {"FILTSEP_GAUSSRANK z 5 5 50 0-2 0-2", STOPPED},
    {"FILT_MEDIAN 1", STOPPED},
    {"FILT_MEDIAN 3", STOPPED},
    {"FILT_GAUSSMEDIAN 1 1", STOPPED},
    {"FILTB_MEDIAN 1", STOPPED},
    {"FILTB_GAUSSMEDIAN 1 1", STOPPED},
    {"COPY_GREYTOBACK", ENDS},
    {"COPY_BACKTOGREY", ENDS},
    {"XCHG_GREYANDBACK", ENDS},
    {"MIX_BACKTOGREY 0.5", ENDS},
    {"ERASE_BACK", ENDS},
    {"GETSTATS 0-2", STOPPED},
    {"GETHISTOGRAM 0-2", STOPPED},
    {"NORM2 1 2 2 4", STOPPED},
    {"NORM 1 2 4", STOPPED},
    {"NORMAL_FLIP 0-2", STOPPED},
    {"NORMAL_TRANSP 3 0-2", STOPPED},
    {"NORMAL_AFFIN 0-2 1 30 1 30", STOPPED},
    {"MARKBITGD 3 3 0", STOPPED},
    {"MARKGC_FROMRGB -g 3", STOPPED},
    {"GETNOISE 0 0 0 47 47 39", ENDS},
    {"FILTB_KVF 1 1 1 100", STOPPED},
    {"FILTB_NLC 1 1 1 100", STOPPED},
    {"FILTB_NLC2 1 1 1 100", STOPPED},
    {"FILTB_NLD 1 1 1 100", STOPPED},
    {"FILTB_NLD_ADD 1 1 1 100", STOPPED},
    {"FILTB_NLD_POSADD 1 1 1 100", STOPPED},
    {"FILTB_NLD_NEGADD 1 1 1 100", STOPPED},
    {"KVFS x 2 100", STOPPED},
    {"KVFS_FIELD Norm x 2 100", STOPPED},
    {"KVFPN x 2 100", STOPPED},
    {"KVFPN2 z 2 100", STOPPED},
    {"KVFSAC y 2 100", STOPPED},
    {"FILTSEP_KVF_ZFROMB x 2 100", STOPPED},
    {"GDS_FIELD Norm z 2", STOPPED},
    {"FIND_COG 24 24 20 5 1", ENDS},
    {"FIND_CLOSEST 24 24 20 0 0 0 5 1", ENDS},
    {"FINDG_COG 24 24 20 9 9 9 0 65535 1000", STOPPED},
    {"FIND_MOMENTS 1-2", STOPPED},
    {"FIND_NEIGHBOURS 24 24 20 1 5 9", PARTLY},
    {"FIND_DG_NEIGHBOURS 2 -1", STOPPED},
    {"FIND_DG_ADJPATCHES 2 9 1 2 1 -1", STOPPED},
    {"MEASURE_CURVELEN 24 24 0 24 24 39 10 9", ENDS},
    {"PROJECT_TO_FIELD -D 0 plane 0 0 0 0 48 0 48 0 0 0 0 39 20 48 40", STOPPED},
    {"MARKCG_LINE -a 0-2 5 -100 5", PARTLY},
    {"MARKDG 1000 2000", STOPPED},
    {"MARKDC 1", STOPPED},
    {"MARKDC_VIS", ENDS},
    {"MARKDC_COPY 1 2", STOPPED},
    {"MARKDD 0 3", STOPPED},
    {"MARKD_ALL 3", ENDS},
    {"MARKDG_GRAD 0 100 1 30", STOPPED},
    {"MARKDG_CURVE 1 2", STOPPED},
    {"MAKEDIST", ENDS},
    {"CLASSTODEPTH", STOPPED},
    {"FINDFORK2 1 50", STOPPED},
    {"FINDFORK3 3 2 9 10 15", STOPPED},
    {"LOWCOMP z 0-2 1 9,10", STOPPED},
    {"FIELD_HATOP Norm 3 10", STOPPED},
    {"VOL_COLLAPSE . mean z AVG", WHOLE},
    {"VOL_GLM . map z design 0", WHOLE},
    {"VOL_SUBSAMPLE . small 2 2 1 AVG", WHOLE},
};

// Commands of the same modules that look something up, work on lists or copy whole volumes. VOL_DTI, which
// wants a series of diffusion pictures, goes through them as VOL_GLM does.
const std::set<std::string> others = {
    "MARKC_MAP",     "FIELD_ADD",     "FIELD_DEL",        "FIELD_SHOW",       "FIELD_MOVE",
    "FIELD_COPY",    "FIELD_XCOPY",   "FIELD_LOAD_ASCII", "FIELD_SAVE_ASCII", "FIELD_LOAD_RBD",
    "FIELD_ADDLINK", "FIELD_DELLINK", "FIELD_SHOWLINK",   "FIELD_MOVELINK",   "VOL_ADD",
    "VOL_DEL",       "VOL_SET",       "VOL_CUT",          "VOL_PAD",          "VOL_RESAMPLE",
    "VOL_SWAP",      "VOL_UNMOSAIC",  "VOL_JOIN",         "VOL_GROUP",        "VOL_DTI"};

// The key is pressed as soon as anybody looks.
class pressed_key {
 public:
  pressed_key() {
    std::this_thread::sleep_for(std::chrono::milliseconds(25));  // looks that follow too soon are left out
    times = 0;
    main_thread.read_abort_keys = [] {
      if (times++ == 0) std::atomic_ref(global_state.escape) = 1;
    };
  }
  ~pressed_key() {
    main_thread.read_abort_keys = nullptr;
    forget_abort();
  }

 private:
  static inline std::atomic<int> times;
};

// Tissue with tubes along z, which have another class now and then, and what a command made of it.
struct tubes {
  std::vector<uint16_t> grey;
  std::vector<uint8_t> classes, depth;
  std::string volumes;
  bool operator==(const tubes&) const = default;
};

struct result {
  std::string reply;
  tubes before, after;
};

template <class T>
std::vector<T> copy_of(const char* name) {
  const auto values = volume_block<T>(get_voxelfield_by_name("tubes"), name);
  return {values.data, values.data + values.size()};
}

tubes now() {
  return {copy_of<uint16_t>("Norm"), copy_of<uint8_t>("Class"), copy_of<uint8_t>("Depth"), listed()};
}

result run(const std::string& line, bool press) {
  view_world views;
  view* const where = views.add_current("Main");
  where->width = where->height = 50;
  view_resize_rasterbufs_if_needed(where);
  voxelfield* const volume = curvoxelfield = make_volume("tubes", sizes(48, 48, 40));
  const auto grey = volume_block<uint16_t>(volume, "Norm");
  const auto classes = volume_block<uint8_t>(volume, "Class"), depth = volume_block<uint8_t>(volume, "Depth");
  std::mt19937 random(1);
  for (int z = 0; z < 40; ++z) {
    for (int y = 0; y < 48; ++y) {
      for (int x = 0; x < 48; ++x) {
        const bool tube = std::hypot(x % 24 - 12, y % 24 - 12) < 4, tissue = std::hypot(x - 24, y - 24) < 23;
        grey(x, y, z) = static_cast<uint16_t>((tube ? 1400 : tissue ? 1000 : 0) + random() % 50);
        classes(x, y, z) = tube ? 2 + (z % 8 == 7) : tissue;
        depth(x, y, z) = random() % 4;
      }
    }
  }
  constexpr int plane[] = {48, 40}, numbers[] = {2, 40};
  extrafield_add(&volume->fields, extrafield_alloc_dim("plane", EF_U16, 2, 2, plane));
  extrafield* const design = extrafield_alloc_dim("design", EF_F64, 2, 2, numbers);
  for (int i = 0; i < 2 * 40; ++i) design->plane<double>()[i] = i % 7;
  extrafield_add(&volume->fields, design);
  result found;
  found.before = now();
  std::optional<pressed_key> key;
  if (press) key.emplace();
  found.reply = answer(line);
  key.reset();
  found.after = now();
  return found;
}

// What HELP lists of the modules that are loaded.
std::set<std::string> listed_commands() {
  captured list;
  command_list(&global_state.command, &list, "*");
  std::istringstream lines(list.take());
  std::set<std::string> names;
  for (std::string line, name; std::getline(lines, line);) {
    if (line.starts_with("300-  ") && std::istringstream(line.substr(6)) >> name) names.insert(name);
  }
  return names;
}

}  // namespace

TEST_CASE("the abort key ends every voxel command") {
  std::vector<std::unique_ptr<staged_module>> modules;
  for (const char* name :
       {"tagsort", "tagtone", "kvf", "surgery", "tagreach", "field", "polystack", "experimental"}) {
    modules.push_back(std::make_unique<staged_module>("command", name));
  }
  std::set<std::string> tried = others;
  sets_init();
  const int workers = std::exchange(global_config.threads, 0);  // then only one slice is worked on
  for (const auto& [line, at_abort] : samples) {
    CAPTURE(line);
    tried.insert(line.substr(0, line.find(' ')));
    const result whole = run(line, false), part = run(line, true);
    CAPTURE(whole.reply);
    CAPTURE(part.reply);
    const bool stopped = part.reply == "504 Error: Stopped.";
    CHECK(whole.reply.find_first_of("45") != 0);
    if (at_abort == ENDS) {
      CHECK(part.reply == whole.reply);
      CHECK(part.after == whole.after);
    } else if (at_abort == PARTLY) {
      CHECK(part.after != whole.after);
      CHECK(stopped == (part.after == part.before));
    } else {
      CHECK(stopped);
      CHECK((part.after != whole.after || whole.after == whole.before));
      if (at_abort == WHOLE) CHECK(part.after == part.before);
    }
  }
  global_config.threads = workers;
  for (const std::string& name : listed_commands()) {
    CAPTURE(name);
    CHECK(tried.contains(name));
  }
}
