// The renderer "ffmpeg": plays a video on the x-y plane of a volume.
#include <cmath>
#include <string>

#include "commands/command_call.h"
#include "core/tokenise.h"
#include "modules/renderer/ffmpeg/video.h"
#include "modules/renderer_common/instance_record.h"
#include "modules/renderer_common/overlay.h"
#include "modules/renderer_common/picture_plane.h"
#include "modules/renderer_common/registration.h"
#include "net/position_bus.h"
#include "view/late_pictures.h"

ZT_MODULE(renderer, ffmpeg);

namespace {

constexpr instance_record<wanted<video>> videos{"ffmpeg"};
fetchers threads;

void ffmpegRenderFrame(view* where, renderer* instance, int) {
  frame next(where, instance, RENDER_NORMAL);
  if (!next.find_volume() || !next.find_buffers()) return;
  next.prepare();
  picture_plane plane(&next);
  const wanted<video>* const playing = videos.find(*instance);
  const shared_picture picture = playing ? playing->get()->take() : nullptr;
  if (!picture) return;
  plane.draw(picture->width, picture->height,
             [&] { return [&](int x, int y) { return &picture->pixels[x + size_t(y) * picture->width]; }; });
}

const char* const modenames[] = {"RGB", nullptr};

renderer_type ffmpeg_type = {
    .name = "ffmpeg",
    .renderframe = ffmpegRenderFrame,
    .drawoverlay = render_draw_overlay,
    .bus_send = bus_send_default,
    .bus_receive = bus_receive_default,
    .modenames = modenames,
};

int mod_render_ffmpeg_setURI(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([opts] uri/filename)");
  double rate = 10;
  while (call.option("r")) {
    if (parse_getdouble(call.cursor(), &rate) != 0 || !(rate > 0) || !std::isfinite(rate)) call.usage();
  }
  const std::string input = call.word(1023, "uri");
  renderer* const instance = call.current_renderer();
  if (call.answered()) return 0;

  videos.remove(instance);
  const auto opened = std::make_shared<video>();
  const auto play = [opened] {
    opened->play([&] {
      draw_instances_again([&](const renderer& each) {
        const wanted<video>* const playing = videos.find(each);
        return playing && playing->get() == opened.get();
      });
    });
  };
  if (!opened->open(input, rate) || !videos.make(instance, wanted(opened)) || !threads.start(play)) {
    videos.remove(instance);
    return call.fail("Can't set URI.");
  }
  return call.ok();
}

cmdentry commands[] = {
    {.name = "FF_SETURI",
     .help = "Set the URI of a ffmpeg input ([opts] uri/filename)",
     .handler = mod_render_ffmpeg_setURI},
    {},
};

const module_table tables[] = {
    {"ffmpeg commands", commands, &ffmpeg_type.bindings.command},
    {"ffmpeg", &ffmpeg_type},
};

}  // namespace

int mod_renderer_ffmpeg_init(void*) { return add_tables(tables); }

int mod_renderer_ffmpeg_exit(void*) {
  remove_tables(tables);
  videos.remove_all();
  threads.finish();
  return 0;
}
