#include "files/metaimage.h"

#include <cstring>
#include <string>

#include "core/file_access.h"
#include "files/volume_files.h"
#include "volume/field_access.h"
#include "volume/placement.h"

// The header's path with another ending: the two must differ.
static std::string raw_path(std::string path) {
  const size_t name = path.rfind('/') + 1;
  const bool has_ending = path.size() - name > 4 && path[path.size() - 4] == '.';
  if (has_ending && !path.ends_with(".raw")) path.resize(path.size() - 4);
  return path + ".raw";
}

static void write_numbers(FILE* stream, const char* key, const double* numbers, int count) {
  fprintf(stream, "%s =", key);
  for (int i = 0; i < count; ++i) fprintf(stream, " %f", numbers[i] + 0.0);  // no negative zeros
  fputc('\n', stream);
}

static void write_header(FILE* stream, const voxelfield& volume, const std::string& raw) {
  const ef_vector& size = volume.size;
  fputs(
      "ObjectType = Image\n"
      "NDims = 3\n"
      "BinaryData = True\n"
      "BinaryDataByteOrderMSB = False\n",
      stream);
  // Readers multiply the matrix by the spacing, so the scale must not be in it.
  write_numbers(stream, "TransformMatrix", volume_patient_axes(volume), 9);
  const vector3 place = world_to_patient(volume)(vector_of(volume.offset));
  const double offset[] = {place.x, place.y, place.z};
  write_numbers(stream, "Offset", offset, 3);
  fputs("CenterOfRotation = 0 0 0\n", stream);
  write_numbers(stream, "ElementSpacing", volume.scale, 3);
  if (volume.metadata && strcmp(volume.metadata->physicalsize_unit, "um") == 0)
    fputs("DistanceUnits = um\n", stream);  // millimetres for everybody else
  fprintf(stream, "DimSize = %d %d %d\n", size[0], size[1], size[2]);
  fputs(
      "AnatomicalOrientation = ???\n"
      "ElementType = MET_UCHAR\n",
      stream);
  fprintf(stream, "ElementDataFile = %s\n", raw.substr(raw.rfind('/') + 1).c_str());
}

int save_metaimage(const char* path) {
  if (!volume_getfield_checksize_defpath("Class", EF_U8)) return FILE_NO_FIELD;
  if (curvoxelfield->type & VOL_RGB) {
    debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "A volume of colours has no classes.\n");
    return FILE_NO_FIELD;
  }
  const std::string raw = raw_path(path);
  saved_file header(path), classes(raw.c_str());
  if (!header || !classes) return FILE_NOT_OPENED_TO_SAVE;
  write_header(header.stream(), *curvoxelfield, raw);
  saved_set pair;
  const bool written = write_classes(classes.stream()) && classes.finish(pair) && header.finish(pair);
  return written && pair.commit() ? 0 : int{FILE_NOT_WRITTEN};
}
