#include "commands/setters.h"

#include <strings.h>
#include <climits>
#include <cstdlib>

#include "commands/object_references.h"
#include "core/main_thread.h"
#include "core/tokenise.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/sync.h"
#include "platform/ggi.h"
#include "view/view.h"
#include "volume/voxelfield.h"

namespace {

void* bound_value(const cmdentry* row) {
  if (row->offset == -1 || !row->value) return row->value;
  char* const base = *static_cast<char**>(row->value);
  return base ? base + row->offset : nullptr;
}

bool in_range(const cmdentry* row, double value) { return value >= row->minimum && value <= row->maximum; }

// As the conversion "%i" reads it: 0x begins a hexadecimal and 0 an octal number.
bool read_int(const char* text, int32_t* value) {
  char* end;
  const long number = std::strtol(text, &end, 0);
  if (end == text || number < INT_MIN || number > INT_MAX) return false;
  *value = static_cast<int32_t>(number);
  return true;
}

bool refuse(cmd_context* context, int code, const char* text) {
  tcp_sayerror(context, code, text);
  return false;
}

bool refuse_range(const cmdentry* row, cmd_context* context, const char* type) {
  tcp_printf(context->reply, "502 Cannot parse %s or out of range (%8.0f %8.0f).\n", type, row->minimum,
             row->maximum);
  return false;
}

// The kinds of values. `read` changes `value` from the argument text, or answers and returns false.

struct integer_value {
  using type = int32_t;
  static void show(const cmdentry* row, cmd_context* context, const type& value) {
    tcp_printf(context->reply, "300 %s=%d\n", row->name, value);
    rc_set_int(context, value);
  }
  static void show_range(const cmdentry* row, cmd_context* context) {
    tcp_printf(context->reply, "300 %s: %d-%d\n", row->name, static_cast<int>(row->minimum),
               static_cast<int>(row->maximum));
  }
  static bool read(const cmdentry* row, cmd_context* context, char* args, type* value) {
    if (*args == '*') return step(row, context, args, value);
    return (read_int(args, value) && in_range(row, *value)) || refuse_range(row, context, "integer");
  }
  static void confirm(const cmdentry*, cmd_context* context, const type& value) {
    tcp_sayerror(context, REPLY_NEW_INT, value);
  }

 private:
  // "*NEXT*" and "*PREV*" go round in the range.
  static bool step(const cmdentry* row, cmd_context* context, char* args, type* value) {
    char word[128];
    if (parse_getstring(&args, word, sizeof word, nullptr) != 0) {
      tcp_sayerror(context, REPLY_PARAMETER, 1, "Can't read meta integer");
      return false;
    }
    const int64_t next = int64_t{*value} + 1;
    const int64_t previous = int64_t{*value} - 1;
    if (strcasecmp(word, "*NEXT*") == 0) {
      *value = static_cast<type>(next > row->maximum ? row->minimum : next);
    } else if (strcasecmp(word, "*PREV*") == 0) {
      *value = static_cast<type>(previous < row->minimum ? row->maximum : previous);
    } else {
      tcp_sayerror(context, REPLY_PARAMETER, 1, "Illegal meta integer");
      return false;
    }
    return true;
  }
};

struct bool_value : integer_value {
  static void show_range(const cmdentry* row, cmd_context* context) {
    tcp_printf(context->reply, "300 %s: 0|1\n", row->name);
  }
  static bool read(const cmdentry*, cmd_context* context, char* args, type* value) {
    return (read_int(args, value) && (*value == 0 || *value == 1)) ||
           refuse(context, REPLY_ERROR, "bool must be 0 or 1");
  }
};

struct bits_value : integer_value {
  static bool read(const cmdentry* row, cmd_context* context, char* args, type* value) {
    return (parse_getbits(&args, value) == 0 && in_range(row, *value)) ||
           refuse_range(row, context, "bitmask");
  }
};

struct double_value {
  using type = double;
  static void show(const cmdentry* row, cmd_context* context, const type& value) {
    tcp_printf(context->reply, "300 %s=%f\n", row->name, value);
    rc_set_double(context, value);
  }
  static void show_range(const cmdentry* row, cmd_context* context) {
    tcp_printf(context->reply, "300 %s: %f-%f\n", row->name, row->minimum, row->maximum);
  }
  static bool read(const cmdentry* row, cmd_context* context, char* args, type* value) {
    return (parse_getdouble(&args, value) == 0 && in_range(row, *value)) ||
           refuse_range(row, context, "double");
  }
  static void confirm(const cmdentry*, cmd_context* context, const type& value) {
    tcp_sayerror(context, REPLY_NEW_DOUBLE, value);
  }
};

struct color_value {
  using type = ggi_color;
  static void show(const cmdentry* row, cmd_context* context, const type& value) {
    tcp_printf(context->reply, "300 %s=%04x %04x %04x\n", row->name, value.r, value.g, value.b);
    rc_set_color(context, value.r, value.g, value.b);
  }
  static void show_range(const cmdentry* row, cmd_context* context) {
    tcp_printf(context->reply, "300 %s: any color i.e. any triplet of 4 digit hex in red green blue order\n",
               row->name);
  }
  static bool read(const cmdentry*, cmd_context* context, char* args, type* value) {
    uint32_t channels[3];
    char* cursor = args;
    for (uint32_t& channel : channels) {
      char* end;
      channel = static_cast<uint32_t>(std::strtoul(cursor, &end, 16));
      if (end == cursor) return refuse(context, REPLY_ERROR, "Cannot parse GGI color");
      cursor = end;
    }
    value->r = static_cast<uint16_t>(channels[0]);
    value->g = static_cast<uint16_t>(channels[1]);
    value->b = static_cast<uint16_t>(channels[2]);
    return true;
  }
  static void confirm(const cmdentry* row, cmd_context* context, const type& value) {
    tcp_printf(context->reply, "303 O.K. New value %s=%04x %04x %04x\n", row->name, value.r, value.g,
               value.b);
  }
};

struct color_a_value {
  using type = ggi_color;
  static void show(const cmdentry* row, cmd_context* context, const type& value) {
    tcp_printf(context->reply, "300 %s=%04x %04x %04x %04x\n", row->name, value.r, value.g, value.b, value.a);
    rc_set_color_a(context, value.r, value.g, value.b, value.a);
  }
  static void show_range(const cmdentry* row, cmd_context* context) {
    tcp_printf(context->reply,
               "300 %s: any color i.e. any quad of 4 digit hex in red green blue alpha order\n", row->name);
  }
  static bool read(const cmdentry*, cmd_context* context, char* args, type* value) {
    return parse_getcolor_a(&args, value) == 0 || refuse(context, REPLY_ERROR, "Cannot parse rgba color.");
  }
  static void confirm(const cmdentry* row, cmd_context* context, const type& value) {
    tcp_printf(context->reply, "303 O.K. New value %s=%04x %04x %04x %04x\n", row->name, value.r, value.g,
               value.b, value.a);
  }
};

struct vector_value {
  struct type {
    double at[3];
  };
  static void show(const cmdentry*, cmd_context* context, const type& value) {
    tcp_sayerror(context, REPLY_NEW_VECTOR, value.at);
    rc_set_vector(context, value.at[0], value.at[1], value.at[2]);
  }
  static void show_range(const cmdentry* row, cmd_context* context) {
    tcp_printf(context->reply, "300 %s: any vector i.e. 'double double double'\n", row->name);
  }
  static bool read(const cmdentry*, cmd_context* context, char* args, type* value) {
    if (parse_getvector(&args, value->at) == 0) return true;
    tcp_sayerror(context, REPLY_PARAMETER, 1, "vector");
    return false;
  }
  static void confirm(const cmdentry*, cmd_context* context, const type& value) {
    tcp_sayerror(context, REPLY_NEW_VECTOR, value.at);
  }
};

// The new value is stored only once it is known to be good: others may act on the field at any time.
template <class Kind>
int show_or_set(const cmdentry* row, cmd_context* context, char* args) {
  auto* const value = static_cast<typename Kind::type*>(bound_value(row));
  if (!value) {
    tcp_sayerror(context, REPLY_ERROR, "Base object is NULL.");
    return 0;
  }
  if (!args) {
    Kind::show(row, context, *value);
    return 0;
  }
  if (*args == '?') {
    Kind::show_range(row, context);
    return 0;
  }
  typename Kind::type fresh = *value;
  if (!Kind::read(row, context, args, &fresh)) return 0;
  *value = fresh;
  if (row->offset != -1) sync_send_field(*static_cast<void**>(row->value), value);
  Kind::confirm(row, context, fresh);
  if (curview) curview->changed |= row->view_flags;
  if (curvoxelfield) curvoxelfield->changed |= row->volume_flags;
  wake_event_loop();  // which draws the view again, or ends the program
  return 0;
}

}  // namespace

int tcp_cmd_bool(cmdentry* row, cmd_context* context, char* args) {
  return show_or_set<bool_value>(row, context, args);
}
int tcp_cmd_integer(cmdentry* row, cmd_context* context, char* args) {
  return show_or_set<integer_value>(row, context, args);
}
int tcp_cmd_bits(cmdentry* row, cmd_context* context, char* args) {
  return show_or_set<bits_value>(row, context, args);
}
int tcp_cmd_double(cmdentry* row, cmd_context* context, char* args) {
  return show_or_set<double_value>(row, context, args);
}
int tcp_cmd_color(cmdentry* row, cmd_context* context, char* args) {
  return show_or_set<color_value>(row, context, args);
}
int tcp_cmd_color_a(cmdentry* row, cmd_context* context, char* args) {
  return show_or_set<color_a_value>(row, context, args);
}
int tcp_cmd_vector(cmdentry* row, cmd_context* context, char* args) {
  return show_or_set<vector_value>(row, context, args);
}
