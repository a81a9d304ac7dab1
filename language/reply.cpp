#include "language/reply.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>

#include "language/command.h"
#include "language/connection.h"

constexpr size_t longest_reply = 4095;

static bool discards(const tcp_connection* connection) {
  return !connection || (connection->flags.load(std::memory_order_relaxed) & CONN_DISCARD);
}

static void capture(tcp_stringbuffer& buffer, std::string_view text) {
  if (text.size() >= INT32_MAX ||
      tcp_stringbuffer_enlarge_to_hold(&buffer, static_cast<int>(text.size()) + 1)) {
    fputs("AIEE in tcp_vprintf - realloc failed.\n", stderr);
    return;
  }
  memcpy(buffer.data + buffer.length, text.data(), text.size());
  buffer.length += static_cast<int>(text.size());
  buffer.data[buffer.length] = 0;
}

// Files and standard output: what cannot be written is lost without a message.
static void write_all(int descriptor, std::string_view text) {
  while (!text.empty()) {
    const ssize_t written = write(descriptor, text.data(), text.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return;
    text.remove_prefix(written);
  }
}

int tcp_write(tcp_connection* connection, std::string_view text) {
  if (discards(connection)) return -1;
  if (connection->flags.load(std::memory_order_relaxed) & CONN_CAPTURE) {
    capture(connection->capture, text);
  } else if (connection->type.load(std::memory_order_relaxed) == CONN_SINK) {
    write_all(connection->socket, text);
  } else {
    connection->out.append(text);
    if (connection->relieve && connection->out.size() >= connection->relieve_at)
      connection->relieve(connection);
  }
  return static_cast<int>(text.size());
}

int tcp_vprintf(tcp_connection* connection, const char* format, va_list arguments) {
  if (discards(connection)) return -1;
  char text[longest_reply + 1];
  const int length = vsnprintf(text, sizeof text, format, arguments);
  if (length <= 0) return length;
  const size_t written = std::min<size_t>(length, longest_reply);
  if (std::string_view(format).ends_with('\n')) text[written - 1] = '\n';  // clients wait for it
  tcp_write(connection, {text, written});
  return length;
}

int tcp_printf(tcp_connection* connection, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int length = tcp_vprintf(connection, format, arguments);
  va_end(arguments);
  return length;
}

// The common replies are put together here: formatting them would cost more than many a command.
static int say_text(tcp_connection* connection, std::string_view start, const char* text) {
  const std::string_view argument = text ? text : "(null)";
  char line[longest_reply];
  size_t length = 0;
  for (const std::string_view piece : {start, argument}) {
    const size_t fitting = std::min(piece.size(), sizeof line - 1 - length);
    memcpy(line + length, piece.data(), fitting);
    length += fitting;
  }
  line[length++] = '\n';
  tcp_write(connection, {line, length});
  return static_cast<int>(start.size() + argument.size() + 1);
}

static int say_int(tcp_connection* connection, std::string_view start, int value, std::string_view end) {
  char line[96];
  char* position = std::copy(start.begin(), start.end(), line);
  position = std::to_chars(position, line + sizeof line, value).ptr;
  position = std::copy(end.begin(), end.end(), position);
  return tcp_write(connection, {line, position});
}

static int say_flags(tcp_connection* connection, int number, const char* text, const bitname* table) {
  int length =
      tcp_printf(connection, "506- Bitfield value at %d (%s) invalid. Possible values:\n", number, text);
  for (; table->name; ++table) {
    length += tcp_printf(connection, "300-%-20s (%08x)\n", table->name, table->value);
  }
  return length + tcp_write(connection, "300 End of flag list.\n");
}

static const struct {
  int code;
  const char* format;
} replies[] = {
    {REPLY_OK, "301 O.K.\n"},
    {REPLY_NEW_DOUBLE, "308 O.K. New value is %f\n"},
    {REPLY_USAGE, "501 Usage: %s %s\n"},
    {REPLY_NO_PARAMETERS, "502 Command %s takes no parameters\n"},
    {REPLY_ILLEGAL, "503 Illegal parameters\n"},
    {REPLY_PARAMETER, "506 Parameter %d (%s) invalid\n"},
    {REPLY_NEED_CLASS, "550 Need classfield for operation\n"},
    {REPLY_NEED_DEPTH, "551 Need depthfield for operation\n"},
    {REPLY_NEED_GREY, "552 Need normal/greyfield for operation\n"},
    {REPLY_NEED_VIEW, "555 Need active view for operation\n"},
    {REPLY_NEED_RENDERER, "560 Need active renderer for operation\n"},
    {REPLY_NEED_VOLUME, "570 Need active volume for operation\n"},
    {REPLY_NEED_ANY_VOLUME, "571 Need a volume for operation\n"},
    {REPLY_AUTH_UNKNOWN, "590 Unknown Authentication command\n"},
    {REPLY_AUTH_FAILED, "590 Authentication failed\n"},
};

static int say(tcp_connection* connection, int code, va_list arguments) {
  switch (code) {
    case REPLY_OK_TEXT:
      return say_text(connection, "303 O.K. ", va_arg(arguments, const char*));
    case REPLY_ELEMENTS:
      return say_int(connection, "304 O.K. ", va_arg(arguments, int), " elements affected\n");
    case REPLY_VOXELS:
      return say_int(connection, "305 O.K. ", va_arg(arguments, int), " voxels changed\n");
    case REPLY_COLOR: {
      const auto* rgb = va_arg(arguments, const uint16_t*);
      return tcp_printf(connection, "306 O.K. Color is %04x %04x %04x\n", rgb[0], rgb[1], rgb[2]);
    }
    case REPLY_NEW_INT:
      return say_int(connection, "307 O.K. New value is ", va_arg(arguments, int), "\n");
    case REPLY_NEW_VECTOR: {
      const auto* xyz = va_arg(arguments, const double*);
      return tcp_printf(connection, "309 O.K. New value is %.2f %.2f %.2f\n", xyz[0], xyz[1], xyz[2]);
    }
    case REPLY_FORBIDDEN:
      return say_text(connection, "403 Error: ", va_arg(arguments, const char*));
    case REPLY_ERROR:
      return say_text(connection, "504 Error: ", va_arg(arguments, const char*));
    case REPLY_UNKNOWN:
      return say_text(connection, "505 Command not found:", va_arg(arguments, const char*));
    case REPLY_BITS: {
      const int number = va_arg(arguments, int);
      const char* text = va_arg(arguments, const char*);
      return say_flags(connection, number, text, va_arg(arguments, const bitname*));
    }
    default:
      break;
  }
  for (const auto& reply : replies) {
    if (reply.code != code) continue;
    return strchr(reply.format, '%') ? tcp_vprintf(connection, reply.format, arguments)
                                     : tcp_write(connection, reply.format);
  }
  return tcp_write(connection, "500 Unspecified error\n");
}

int tcp_sayerror(cmd_context* context, int code, ...) {
  tcp_connection* connection = context ? context->reply : nullptr;
  if (discards(connection)) return -1;
  va_list arguments;
  va_start(arguments, code);
  const int length = say(connection, code, arguments);
  va_end(arguments);
  return length;
}
