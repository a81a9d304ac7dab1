// Meshes and triangle strips as files: texts of the program's own, and what other programs take.
#pragma once

#include <cstdio>

#include "core/export.h"

class MirelMesh;
struct tristrip;

// All return 0, or 1 when the file is not there, damaged or not written. What was read up to the damage
// stays.
ZT_API int mesh_load_ascii(MirelMesh* mesh, const char* path);
ZT_API int mesh_save_ascii(const MirelMesh& mesh, const char* path);
ZT_API int mesh_save_dxf(const MirelMesh& mesh, const char* path);
ZT_API int tristrip_load_ascii(tristrip* strip, const char* path);
ZT_API int tristrip_save_ascii(const tristrip& strip, const char* path);
ZT_API int tristrip_save_stl(const tristrip& strip, const char* path);
ZT_API int tristrip_save_dxf(const tristrip& strip, const char* path);
// By the end of the name: ".stl" or ".dxf", else the program's own text.
ZT_API int mesh_save(const MirelMesh& mesh, const char* path);
ZT_API int tristrip_save(const tristrip& strip, const char* path);

// Adds the object that a file holds to the scene.
int load_scene_file(const char* path, int type);
