#include "volume/object.h"

#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <new>
#include <utility>

#include "core/dicom_uid.h"
#include "core/identifiers.h"
#include "core/paths.h"
#include "images/colorframe.h"
#include "language/command.h"
#include "language/command_line.h"
#include "language/vars.h"
#include "volume/volume_object.h"

object_type_entry* MotrRoot;

namespace {

uint32_t host_words[2];
ggi_colorframe* default_icon;
std::atomic<uint32_t> last_number{0};

}  // namespace

bool MRguid_t::operator==(const MRguid_t& other) const {
  return memcmp(words, other.words, sizeof words) == 0;
}

void MRguid_t::generate(uint32_t* words) {
  static const auto first_use = static_cast<uint32_t>(time(nullptr));
  words[0] = host_words[0];
  words[1] = host_words[1];
  words[2] = static_cast<uint32_t>(getpid());
  words[3] = first_use;
  words[4] = ++last_number;
}

std::string MRguid_t::text() const {
  char buffer[45];
  snprintf(buffer, sizeof buffer, "%08x:%08x:%08x:%08x:%08x", words[0], words[1], words[2], words[3],
           words[4]);
  return buffer;
}

MirelObject::MirelObject() : scope(var_scope_create()) {
  MRguid_t::generate(uid.words);
  uid_text_ = uid.text();
  name = uid_text_;
}

MirelObject::~MirelObject() { var_scope_destroy(scope); }

ggi_colorframe* MirelObject::getIconCf(int, int width, int height) {
  if (!default_icon) return nullptr;
  const int64_t own_width = default_icon->width, own_height = default_icon->height;
  if (width == 0 && height == 0) return ggi_colorframe_clone(default_icon);
  if (width == 0) width = static_cast<int>(height * own_width / own_height);
  if (height == 0) height = static_cast<int>(width * own_height / own_width);
  return ggi_colorframe_resize(default_icon, width, height, 0, 0, 0, 0);
}

const char* MirelObject::getAttribute(const char* attribute) {
  const std::string_view wanted = attribute;
  if (wanted == "name") return name.c_str();
  if (wanted == "type") return getType();
  if (wanted == "uid" || wanted == "UID") return uid_text_.c_str();
  return nullptr;
}

const char* MirelObject::getType() { return "Object"; }
MirelObject* MirelObject::Next() { return nullptr; }
MirelObject* MirelObject::Prev() { return nullptr; }
MirelObject* MirelObject::Top() { return nullptr; }

void MirelObject::debugdump() {
  fprintf(stderr, "Object(%s): Type %s Name %s rc=%d\n", uid_text_.c_str(), getType(), name.c_str(), rc);
}

uint32_t MirelObject::expandInObjectContext(const char* text, char* buffer, int size, const char* own_name) {
  zt_strncpy(buffer, text, size);
  scoped_context context;
  var_var_add_toscope_byref(context.scope, own_name, VAR_SCOPEPTR, scope);
  parse_subst_all(buffer, size, static_cast<int>(strlen(buffer)), &context);
  return crc32_text(buffer);
}

int objects_init() {
  char bytes[13];
  zt_strncpy(bytes, host_identifier(), sizeof bytes);
  hex2bin(bytes, 6);
  const auto byte = [&](int i) { return static_cast<uint32_t>(static_cast<uint8_t>(bytes[i])); };
  host_words[0] = byte(0) << 24 | byte(1) << 16 | byte(2) << 8 | byte(3);
  host_words[1] = byte(4) << 24 | byte(5) << 16;
  const std::string icon = find_shared_file("images/objects/object.png");
  if (!icon.empty()) default_icon = ggi_colorframe_read_png(icon.c_str());
  return ztMotrInit();
}

int objects_exit() {
  ggi_colorframe_free(std::exchange(default_icon, nullptr));
  while (MotrRoot) {
    object_type_entry* next = MotrRoot->next;
    delete MotrRoot;
    MotrRoot = next;
  }
  return 0;
}

int ztMotrRegister(const char* type, MirelObject* (*top)()) {
  auto* entry = new (std::nothrow) object_type_entry{MotrRoot, type, top};
  if (!entry) return 1;
  MotrRoot = entry;
  return 0;
}

// The types of the program itself, in the order in which they are registered.
int ztMotrInit() { return ztMotrRegister("Volume", MirelVolume::staticTop); }

const char* ztMotrEnumerateTypes(int index) {
  const object_type_entry* entry = MotrRoot;
  while (entry && index-- > 0) entry = entry->next;
  return entry ? entry->name : nullptr;
}

MirelObject* ztMotrLookup(const char* type) {
  for (const object_type_entry* entry = MotrRoot; entry; entry = entry->next)
    if (strcmp(entry->name, type) == 0) return entry->top ? entry->top() : nullptr;
  return nullptr;
}
