// Metadata that follows from DICOM attributes: angles and positions by which slices are sorted and grouped.

#include <cmath>
#include <cstdio>

#include "volume/metadata.h"
#include "volume/metadata_table.h"

// The first variable with a value under the attribute's key, or under the same with two asterisks before it.
static bool find_attribute(const volume_metadata* store, const char* key, const ef_vector* slice,
                           volume_metadata_var** var, volume_metadata_value** value) {
  char name[64];
  for (const char* prefix : {"", "**"}) {
    snprintf(name, sizeof name, "%sDicom/%s*", prefix, key);
    if (volume_metadata_get_var_byname(store, name, slice, 0, 0, var, value) == 0) return true;
  }
  return false;
}

static void set_number(volume_metadata* store, const char* name, int decimals, double number,
                       const ef_vector* slice) {
  char text[512];
  snprintf(text, sizeof text, "%.*f", decimals, number);
  volume_metadata_set_var(store, name, text, slice);
}

static void set_angles(volume_metadata* store, char axis, const double* direction, const ef_vector* slice) {
  constexpr double degrees = 57.29577951308232;
  const struct {
    char name;
    int to, from;
  } planes[] = {{'z', 1, 0}, {'y', 2, 0}, {'x', 2, 1}};
  for (const auto& plane : planes) {
    char name[32];
    snprintf(name, sizeof name, "Image/Angle%cIOP%c", axis, plane.name);
    set_number(store, name, 1, std::atan2(direction[plane.to], direction[plane.from]) * degrees, slice);
  }
}

// The position along the slice's own axes: row, column and normal.
static void set_position(volume_metadata* store, const double* r, const double* c, const double* p,
                         const ef_vector* slice) {
  const double n[3] = {r[1] * c[2] - r[2] * c[1], r[2] * c[0] - r[0] * c[2], r[0] * c[1] - r[1] * c[0]};
  const auto along = [p](const double* axis) { return p[0] * axis[0] + p[1] * axis[1] + p[2] * axis[2]; };
  const double position[3] = {along(r), along(c), along(n)};
  char text[1024];
  snprintf(text, sizeof text, "%.5f\\%.5f\\%.5f", position[0], position[1], position[2]);
  volume_metadata_set_var(store, "Image/PositioninIOP", text, slice);
  set_number(store, "Image/PositioninIOPx", 5, position[0], slice);
  set_number(store, "Image/PositioninIOPy", 5, position[1], slice);
  set_number(store, "Image/PositioninIOPz", 5, position[2], slice);
}

static bool first_number(const volume_metadata* store, const char* name, double* number) {
  const char* text = nullptr;
  return volume_metadata_get_var_byname_old(store, name, &text) == 0 &&
         read_number_list(text, {number, 1}) == 1;
}

int volume_metadata_set_derived(volume_metadata* store) {
  if (!store) return 0;
  volume_metadata_var* var = nullptr;
  if (find_attribute(store, "(0020,0037)", nullptr, &var, nullptr)) {
    const volume_metadata_var orientation = *var;  // new variables move the table, but not the values
    for (const volume_metadata_value& value : values_of(orientation)) {
      double axes[6];
      if (read_number_list(value.text, axes) != 6) continue;
      set_angles(store, 'x', axes, &value.slice);
      set_angles(store, 'y', axes + 3, &value.slice);
      double position[3];
      volume_metadata_value* found = nullptr;
      if (find_attribute(store, "(0020,0032)", &value.slice, nullptr, &found) &&
          read_number_list(found->text, position) == 3) {
        set_position(store, axes, axes + 3, position, &value.slice);
      }
    }
  }
  double trigger = 0;
  double interval = 0;
  if (first_number(store, "Dicom/(0018,1060)*", &trigger) &&
      first_number(store, "Dicom/(0018,1062)*", &interval)) {
    set_number(store, "Trigger/CardiacPercent", 5, interval > 0.001 ? trigger * 100 / interval : 0, nullptr);
  }
  return 0;
}
