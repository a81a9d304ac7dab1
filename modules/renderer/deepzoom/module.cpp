// The renderer "DeepZoom": shows pictures of any size on the x-y plane of a volume, from a server that has
// them cut into tiles in many resolutions.
#include <algorithm>
#include <bit>
#include <optional>
#include <string>

#include "commands/command_call.h"
#include "modules/renderer/deepzoom/pyramid.h"
#include "modules/renderer_common/instance_record.h"
#include "modules/renderer_common/overlay.h"
#include "modules/renderer_common/picture_plane.h"
#include "modules/renderer_common/registration.h"
#include "net/position_bus.h"
#include "view/late_pictures.h"

ZT_MODULE(renderer, deepzoom);

namespace {

constexpr instance_record<wanted<pyramid>> pyramids{"DeepZoom"};
fetchers threads;

void DZRenderFrame(view* where, renderer* instance, int) {
  frame next(where, instance, RENDER_NORMAL);
  if (!next.find_volume() || !next.find_buffers()) return;
  next.prepare();
  picture_plane plane(&next);
  const wanted<pyramid>* const shown = pyramids.find(*instance);
  if (!shown) return;
  pyramid& tiles = *shown->get();
  const double covered = plane.pixels_covered(tiles.about.width, tiles.about.height);
  const auto whole = static_cast<uint32_t>(std::clamp<double>(covered, 1, INT32_MAX));
  const int coarser = std::bit_width(whole) - 1;
  debug_printf(LOG_SYS_RENDERER, LOG_SEV_DEBUG, "DeepZoom: %.2f %u %d\n", covered, whole, coarser);
  tiles.begin_frame(where->width, where->height);
  plane.draw(tiles.about.width, tiles.about.height, [&] { return tile_reader(&tiles, coarser); });
}

const char* const modenames[] = {"RGB", nullptr};

renderer_type deepzoom_type = {
    .name = "DeepZoom",
    .renderframe = DZRenderFrame,
    .drawoverlay = render_draw_overlay,
    .bus_send = bus_send_default,
    .bus_receive = bus_receive_default,
    .modenames = modenames,
};

std::optional<dz_descriptor> DZILoad(const std::string& uri) {
  program_chain programs;
  dz_descriptor result;
  const bool read = programs.start({fetch_command(uri + ".dzi")}, program_chain::ENDS_WITH_COMMAND) &&
                    read_descriptor(programs.output(), &result);
  return read ? std::optional(std::move(result)) : std::nullopt;
}

void draw_again(const pyramid& changed) {
  draw_instances_again([&](const renderer& each) {
    const wanted<pyramid>* const shown = pyramids.find(each);
    return shown && shown->get() == &changed;
  });
}

int mod_render_deepzoom_setURI(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(uri)");
  const std::string uri = call.word(1023, "uri");
  renderer* instance = call.current_renderer();
  if (call.answered()) return 0;

  pyramids.remove(instance);
  const std::string view_name = curview->name, name = instance->name;
  std::optional<dz_descriptor> about;
  without_command_lock([&] { about = DZILoad(uri); });  // it may take long
  view* const where = view_find_view_by_name(view_name.c_str());
  instance = where ? view_renderer_get_byname(where, name.c_str()) : nullptr;
  if (!about || !instance || instance->type != &deepzoom_type) return call.fail("Can't set URI.");

  debug_printf(LOG_SYS_RENDERER, LOG_SEV_DEBUG, "DZ_Set: maxdepth=%d (from %dx%d)\n", about->top_level,
               about->width, about->height);
  const auto tiles = std::make_shared<pyramid>(uri, std::move(*about), &threads, draw_again);
  if (!pyramids.make(instance, wanted(tiles))) return call.fail("Can't set URI.");
  instance->changed |= RENDERER_CHANGED;
  return call.ok();
}

cmdentry commands[] = {
    {.name = "DZ_SETURI",
     .help = "Set the URI of a DeepZoom image (uri)",
     .handler = mod_render_deepzoom_setURI},
    {},
};

const module_table tables[] = {
    {"DeepZoom commands", commands, &deepzoom_type.bindings.command},
    {"DeepZoom", &deepzoom_type},
};

}  // namespace

int mod_renderer_deepzoom_init(void*) { return add_tables(tables); }

int mod_renderer_deepzoom_exit(void*) {
  remove_tables(tables);
  pyramids.remove_all();
  threads.finish();
  return 0;
}
