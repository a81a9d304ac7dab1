// The packets in which windows travel to remote viewers, and their input back. A viewer's program can be
// written from this file alone.
//
// All numbers are little-endian. A packet has a header of 24 bytes: "HOT1", its length with the header (2
// bytes), its number (2), the session's identifier (16). Behind it stand subpackets: length with these four
// bytes (2), type (2), content. Numbers are never 0.
//
// Packets travel as datagrams on the port of the position bus, and back to back on a connection that begins
// with a request for "/Marigold/stream". A viewer logs in, or sends anything with the identifier of a
// session, such as an empty list of confirmations; what follows from the same address or connection may leave
// the identifier empty. By datagrams it has to confirm each packet, or it gets it again, and to say something
// every few seconds. A packet that is too long for a datagram comes in fragments: the packet's header with
// the fragment's length, then one subpacket with a piece.
//
// How viewers in browsers get the same as script calls is told in net/remote_transports.cpp.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace remote {

constexpr std::string_view magic = "HOT1";
constexpr size_t header_bytes = 24;
constexpr size_t longest_packet = 32768;
constexpr int tile_side = 64;  // pixels, at most
constexpr size_t name_bytes = 32;
constexpr size_t text_bytes = 80;
constexpr size_t target_bytes = 16;

enum subpacket_type : unsigned {
  // From the viewer.
  login = 0x0001,      // user name and password, 32 bytes each, both terminated
  key_press = 0x0100,  // 4 bytes each: modifiers, symbol, label, button
  key_repeat = 0x0101,
  key_release = 0x0102,
  button_press = 0x0110,  // 4 bytes: 1 left, 2 right, 3 middle
  button_release = 0x0111,
  pointer_relative = 0x0112,  // 4 bytes each, signed: x, y, z, wheel
  pointer_absolute = 0x0113,
  confirmation = 0x0280,  // how many, then the numbers of packets that have come, 2 bytes each

  // To the viewer. A tile begins with its rectangle, 2 bytes each: top, left, bottom, right. The last two lie
  // outside.
  login_reply = 0x0000,   // text, 80 bytes; the packet's number is 1
  shutdown = 0x0080,      // nothing more will come
  resize = 0x0120,        // width and height of the window, 2 bytes each; the same as before changes nothing
  tile_rgb = 0x0200,      // red, green, blue of each pixel, row by row
  tile_palette = 0x0201,  // how many colours (2 to 4), their red, green, blue, then the pixels: see below
  tile_jpeg = 0x0202,     // length (2 bytes), a JPEG picture
  tile_fill = 0x0203,     // red, green, blue of all pixels
  call_url = 0x0300,  // to be shown there: name of a browser's window, 16 bytes; the address; both terminated
  fragment = 0x6670,  // where in the packet the piece belongs (2 bytes), the packet's length (2), the piece
};

// Pixels of a palette tile are numbers of colours, several to a byte: the digits of a number to the base of
// how many colours there are, the first pixel in the highest one. The last byte is filled up with zeros.
constexpr int pixels_per_byte(int colors) { return colors == 2 ? 8 : colors == 3 ? 5 : 4; }

inline void put16(std::string* to, size_t value) {
  *to += static_cast<char>(value);
  *to += static_cast<char>(value >> 8);
}
inline unsigned get16(std::string_view from, size_t at) {
  return static_cast<uint8_t>(from[at]) | static_cast<unsigned>(static_cast<uint8_t>(from[at + 1])) << 8;
}
inline uint32_t get32(std::string_view from, size_t at) {
  return get16(from, at) | uint32_t{get16(from, at + 2)} << 16;
}

inline std::string subpacket(subpacket_type type, std::string_view content) {
  std::string text;
  put16(&text, content.size() + 4);
  put16(&text, type);
  return text.append(content);
}
inline std::string packet(unsigned number, std::string_view session, std::string_view subpackets) {
  std::string text(magic);
  put16(&text, header_bytes + subpackets.size());
  put16(&text, number);
  return text.append(session).append(subpackets);
}

// Calls use(type, content) for the subpackets. False when one runs past the end.
template <class Use>
bool each_subpacket(std::string_view packet, Use&& use) {
  for (packet.remove_prefix(header_bytes); !packet.empty();) {
    const size_t length = packet.size() < 4 ? 0 : get16(packet, 0);
    if (length < 4 || length > packet.size()) return false;
    use(get16(packet, 2), packet.substr(4, length - 4));
    packet.remove_prefix(length);
  }
  return true;
}

}  // namespace remote
