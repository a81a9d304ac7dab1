// Meshes: points joined by lines, with labels, that users, scripts and modules place in the scene.
//
//   auto* const path = new MirelMesh;             // listed at once
//   path->addVertexLine({0, 0, 0});               // the line goes on to each new point
//   path->addVertexLine({10, 0, 0});
//   path->addLabel(1, "${$mesh.id}", LABEL_RIGHT);
//   mesh_add(path);                               // tells those who watch the list
//
// A line is a run of vertex numbers; a negative one ends it. The list begins with the newest mesh. Later ones
// are drawn over earlier ones. Scripts see the settings of a mesh as its variables.
#pragma once

#include <string>
#include <vector>

#include "core/export.h"
#include "core/log.h"
#include "core/vectors.h"
#include "platform/ggi.h"
#include "volume/index_vector.h"
#include "volume/object.h"

enum mesh_visflags : uint32_t {
  MESH_FRONT = 0x1,  // lines where they lie in front of the picture
  MESH_BACK = 0x2,   // and behind it
  MESH_LABEL = 0x4,
  MESH_ID = 0x8,
  MESH_HANDLES = 0x20,     // markers of the labels
  MESH_CURHANDLES = 0x40,  // only while the mesh is the current one
  MESH_LINESHADE = 0x80,   // darker the more a line leads away
  MESH_NORMRGB = 0x100,    // coloured by its direction
  MESH_SHUTTER = 0x1000,   // covers all outside closed lines
  MESH_FILL = 0x2000,      // paints their inside
  MESH_DEFAULT = MESH_FRONT | MESH_BACK | MESH_LABEL | MESH_CURHANDLES,
};
ZT_API const bitname mesh_visflags_bitnames[];

enum label_placement : int32_t { LABEL_UP = 1, LABEL_DOWN = 2, LABEL_LEFT = 4, LABEL_RIGHT = 8 };
enum label_marker : int32_t { MARKER_DOT = 1, MARKER_BOX = 2, MARKER_FRAME = 4, MARKER_SURF = 8 };
ZT_API const bitname mml_marker_bitnames[];

struct mesh_label {
  int32_t vertex = -1;  // none
  std::string text;
  int32_t placement = LABEL_RIGHT;  // 0: centred on the vertex
  int32_t marker = 0;
  ggi_color color = {};  // with alpha 0: that of the mesh
  bool expands = true;   // expressions in the text; not for texts out of files
};

class ZT_API_CLASS MirelMesh : public MirelObject {
 public:
  explicit MirelMesh(int vertex_count = 0, int line_count = 0);
  ~MirelMesh() override;

  ggi_colorframe* getIconCf(int width, int height, int) override;
  const char* getAttribute(const char* key) override;  // good until the next call
  const char* getType() override;
  MirelObject* Next() override;
  MirelObject* Prev() override;
  MirelObject* Top() override;
  static MirelObject* staticTop();
  // The text with its expressions evaluated; they see the mesh's variables as `mesh`.
  std::string expandInMeshContext(const std::string& text);

  void addVertex(const vector3& point);
  void addLine(int vertex);
  void addVertexLine(const vector3& point);
  int delvertex(int vertex);  // lines then join its neighbours; 1 when there is none
  int fixup();                // 1 when a line named a vertex that does not exist
  // One colour for each vertex or line entry. Colours that are missing are those of the mesh.
  void reallocVertexColors();
  void reallocLineColors();
  enum label_mode { ADD, CHANGE, CHANGE_OR_ADD };  // the latter two: that of the same vertex
  mesh_label* addLabel(int vertex, const std::string& text, int placement = LABEL_RIGHT, int marker = 0,
                       const ggi_color* label_color = nullptr, label_mode mode = ADD);

  void transform(const affine_map& map);
  vector3 getcenter() const;                      // of the points on lines
  int getbbox(vector3* min, vector3* max) const;  // 1 without a point
  // Do all lines lie in a plane? Its axes and normal are 0 where the lines do not tell them.
  bool isplanar(vector3* u, vector3* v, vector3* normal) const;
  double area() const;  // inside closed lines; -1 when they are not planar
  // The centre of gravity of that area (2), else the mean of the lines (3), else a point (0); -1 for none.
  int cog(vector3* result) const;

  // The vertex of a line entry; null where a line ends.
  const vector3* point_at(size_t entry) const;

  void set_color(const ggi_color& wanted);  // of a listed mesh; before that, `color` will do

  ggi_color color = {0xffff, 0xffff, 0xffff, 0xffff};
  char color_text[32] = "ffff ffff ffff ffff";  // as scripts see it
  int32_t visflags = MESH_DEFAULT;
  int32_t system = 0;  // whoever made it says so
  char id[32] = "";
  char type[32] = "Unknown";
  char lockvol[32] = "";  // the only volume with which it is drawn, at these coordinates; -1: any
  ef_vector lockcoord = ef_vector_all(-1);
  char lockview[32] = "";  // the only view that draws it
  char FoR[65] = "";
  std::vector<vector3> vertices;
  std::vector<int32_t> lines;
  std::vector<ggi_color> vertexcolors, linecolors;
  std::vector<mesh_label> labels;
};

ZT_API MirelMesh* currmesh;
// All meshes, the newest first.
ZT_API const std::vector<MirelMesh*>& all_meshes();

// These announce that the list has changed.
ZT_API int mesh_add(MirelMesh* mesh);
ZT_API int mesh_del(MirelMesh* mesh);
ZT_API int mesh_to_back(MirelMesh* mesh);   // drawn first; 1 for null, as the next
ZT_API int mesh_to_front(MirelMesh* mesh);  // drawn last
ZT_API int mesh_exit();
ZT_API MirelMesh* mesh_get_bynumber(int n);
ZT_API MirelMesh* mesh_get_byid(const char* id);
ZT_API MirelMesh* mesh_get_byidtype(const char* id, const char* type);
ZT_API int mesh_check_exists(const MirelMesh* mesh);
