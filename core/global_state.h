// The run-time state and the configuration that the whole program and its modules share.
#pragma once

#include <cstdint>
#include <memory>

#include "core/export.h"
#include "core/registry.h"

constexpr uint32_t module_interface_tag = 0x77ed27b5;

struct auth_session;
struct font;

enum pending_work : uint32_t {
  PENDING_FULL_RENDER = 0x1,  // after previews, when input rests
  PENDING_RESIZE = 0x2,       // the user changed the size of a window
};

struct state {
  uint32_t interface_tag = module_interface_tag;  // first: every module compares it
  int quit = -1;                                  // -1 while running, then the exit code
  int escape = 0;                                 // abort requests
  int script_break = 0;
  int events_queued = 0;
  int input_events = 0;       // counts keys, buttons and motion; long drawings watch it
  uint32_t pending_work = 0;  // of pending_work
  int framenum = 0;
  int recordmode = 0;
  int ticker = -1;
  double realtimerecord = -1;
  double frametime = 0;
  double lastframetime = 0;
  double input_timeout = -1;
  int bus_port = -1;  // of the position bus
  struct {
    double maxrate = 10485760, defaultrate = 104857.6;  // bytes a second
    double idletimeout = 30, retransmit = 0.5;          // seconds
  } remote_view;
  resourcelist mouse, key, command, event, save, input;

  const char* version = "1.0.3-1";
  const char* build = "2013-02-14-2359-alpha";
  const char* target = "libc23";
  const char* personality = "zemtal";
  char study_uid[65] = "";
  char instance_uid[65] = "";
  char user[32] = "mirel";
  char hostname[256] = "MIREL_UNKNOWN";
  char domainname[256] = "";
  std::shared_ptr<auth_session> session;  // the default session
  font* text_font = nullptr;              // for views without a font of their own

  uint32_t volume_list_changes = 0;  // the change channel "CH_VOLLIST"
  uint32_t volume_data_changes = 0;  // the change channel "CH_VOLDATA"
  uint32_t view_list_changes = 0;    // the change channel "CH_VIEWLIST"
  uint32_t mesh_list_changes = 0;    // the change channel "CH_MESHLIST"
  uint32_t mesh_data_changes = 0;    // the change channel "CH_MESHDATA"
  uint32_t scene_changes = 0;        // of anything that is drawn over the picture; views then draw it anew
};
ZT_API state global_state;

struct config {
  int doubleclick_ms = 300;
  int doubleclick_pixels = 3;
  int output_options = 0;
  double gamma = 1.0;
  int window_border_x = 16, window_border_y = 40;
  int window_offset_x = 0, window_offset_y = 0;
  int threads = 4;
  double fastrender_rate = 10.0;
  int image_cache_mb = 2048;
};
ZT_API config global_config;
