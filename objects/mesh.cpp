#include "objects/mesh.h"

#include <algorithm>
#include <cstring>

#include "core/dicom_uid.h"
#include "core/global_state.h"
#include "core/identifiers.h"
#include "core/paths.h"
#include "core/tokenise.h"
#include "language/sync.h"
#include "language/var_fields.h"

MirelMesh* currmesh;

const bitname mesh_visflags_bitnames[] = {
    {"Front", MESH_FRONT},
    {"Back", MESH_BACK},
    {"Line", MESH_FRONT | MESH_BACK},
    {"Label", MESH_LABEL},
    {"ID", MESH_ID},
    {"Alpha", 0x10},
    {"Handles", MESH_HANDLES},
    {"CurHandles", MESH_CURHANDLES},
    {"LineShade", MESH_LINESHADE},
    {"NormRGB", MESH_NORMRGB},
    {"Shutter", MESH_SHUTTER},
    {"Fill", MESH_FILL},
    {"Default", MESH_DEFAULT},
    {nullptr, 0},
};
const bitname mml_marker_bitnames[] = {
    {"None", 0},           {"Dot", MARKER_DOT}, {"Box", MARKER_BOX}, {"Frame", MARKER_FRAME},
    {"Surf", MARKER_SURF}, {nullptr, 0},
};

namespace {

std::vector<MirelMesh*> list;

void setting_written(varentry*) { ++global_state.scene_changes; }

// Red, green, blue and perhaps alpha, as hexadecimal words.
void color_written(varentry* entry) {
  auto* const mesh = static_cast<MirelMesh*>(entry->funcarg);
  char* text = mesh->color_text;
  for (uint16_t* const channel : {&mesh->color.r, &mesh->color.g, &mesh->color.b, &mesh->color.a}) {
    uint32_t value;
    if (parse_gethex(&text, &value) != 0) break;
    *channel = static_cast<uint16_t>(value);
  }
  setting_written(entry);
}

void list_changed() {
  ++global_state.scene_changes;
  ++global_state.mesh_list_changes;
  sync_send_field(&global_state, &global_state.mesh_list_changes);
}

void move_in_list(MirelMesh* mesh, bool to_end) {
  list.erase(std::ranges::find(list, mesh));
  list.insert(to_end ? list.end() : list.begin(), mesh);
  list_changed();
}

MirelMesh* neighbour(const MirelMesh* mesh, int step) {
  const auto at = std::ranges::find(list, mesh) - list.begin() + step;
  return at >= 0 && at < std::ssize(list) ? list[at] : nullptr;
}

// A member of each vertex or line entry; there may be fewer colours than those.
template <class Element>
void erase_at(std::vector<Element>* all, size_t at) {
  if (at < all->size()) all->erase(all->begin() + static_cast<ptrdiff_t>(at));
}

}  // namespace

MirelMesh::MirelMesh(int vertex_count, int line_count)
    : vertices(std::max(vertex_count, 0)), lines(std::max(line_count, 0), -1) {
  id_get_unique(id, sizeof id);
  zt_strncpy(FoR, oid_get_new_instance_id(), sizeof FoR);
  const var_hooks shown = {.notify = setting_written};
  const var_field fields[] = {{"id", id, shown},
                              {"type", type, shown},
                              {"color", color_text, {.notify = color_written, .owner = this}},
                              {"visflags", visflags, shown},
                              {"lockvol", lockvol, shown},
                              {"lockcoord", lockcoord.v, shown},
                              {"lockview", lockview, shown},
                              {"FrameOfReference", FoR, shown}};
  publish_fields(scope, fields);
  list.insert(list.begin(), this);
}

MirelMesh::~MirelMesh() {
  std::erase(list, this);
  if (currmesh == this) currmesh = list.empty() ? nullptr : list.front();
}

const char* MirelMesh::getType() { return "Mesh"; }
MirelObject* MirelMesh::Next() { return neighbour(this, 1); }
MirelObject* MirelMesh::Prev() { return neighbour(this, -1); }
MirelObject* MirelMesh::Top() { return staticTop(); }
MirelObject* MirelMesh::staticTop() { return list.empty() ? nullptr : list.front(); }

std::string MirelMesh::expandInMeshContext(const std::string& text) {
  if (text.find("${") == text.npos) return text;
  char buffer[2048];
  expandInObjectContext(text.c_str(), buffer, sizeof buffer, "mesh");
  return buffer;
}

const char* MirelMesh::getAttribute(const char* key) {
  static std::string answer;
  const std::string_view wanted = key;
  const auto label = [&](size_t prefix) -> const mesh_label* {
    const int n = atoi(key + prefix);
    const bool found = n >= 0 && n < std::ssize(labels) && !labels[n].text.empty();
    return found ? &labels[n] : nullptr;
  };
  if (wanted.starts_with("elabel/")) {
    const mesh_label* const found = label(7);
    if (!found) return nullptr;
    answer = found->expands ? expandInMeshContext(found->text) : found->text;
  } else if (wanted.starts_with("label/")) {
    const mesh_label* const found = label(6);
    if (!found) return nullptr;
    answer = found->text;
  } else if (wanted == "size") {
    answer = std::to_string(vertices.size()) + "/" + std::to_string(lines.size()) + "/" +
             std::to_string(labels.size());
  } else if (wanted == "system") {
    answer = std::to_string(system);
  } else if (wanted == "active") {
    answer = currmesh == this ? "1" : "0";
  } else if (wanted == "id") {
    return id;
  } else if (wanted == "type") {
    return type;
  } else if (wanted == "lockvol") {
    return *lockvol ? lockvol : nullptr;
  } else if (wanted == "lockview") {
    return *lockview ? lockview : nullptr;
  } else if (wanted == "FoR") {
    return FoR;
  } else {
    return MirelObject::getAttribute(key);
  }
  return answer.c_str();
}

// ---- Points, lines, labels ----

void MirelMesh::addVertex(const vector3& point) {
  vertices.push_back(point);
  if (!vertexcolors.empty()) vertexcolors.resize(vertices.size(), color);
}

void MirelMesh::addLine(int vertex) {
  lines.push_back(vertex);
  if (!linecolors.empty()) linecolors.resize(lines.size(), color);
}

void MirelMesh::addVertexLine(const vector3& point) {
  addVertex(point);
  addLine(static_cast<int>(vertices.size()) - 1);
}

int MirelMesh::delvertex(int vertex) {
  if (vertex < 0 || vertex >= std::ssize(vertices)) return 1;
  erase_at(&vertices, vertex);
  erase_at(&vertexcolors, vertex);
  for (size_t i = lines.size(); i-- > 0;) {
    if (lines[i] == vertex) {
      erase_at(&lines, i);
      erase_at(&linecolors, i);
    } else if (lines[i] > vertex) {
      --lines[i];
    }
  }
  std::erase_if(labels, [=](const mesh_label& label) { return label.vertex == vertex; });
  for (mesh_label& label : labels) label.vertex -= label.vertex > vertex;
  return 0;
}

int MirelMesh::fixup() {
  int changed = 0;
  for (int32_t& entry : lines) {
    if (entry < std::ssize(vertices)) continue;
    entry = -1;
    changed = 1;
  }
  return changed;
}

void MirelMesh::set_color(const ggi_color& wanted) {
  color = wanted;
  snprintf(color_text, sizeof color_text, "%04x %04x %04x %04x", color.r, color.g, color.b, color.a);
}

void MirelMesh::reallocVertexColors() { vertexcolors.assign(vertices.size(), color); }
void MirelMesh::reallocLineColors() { linecolors.assign(lines.size(), color); }

mesh_label* MirelMesh::addLabel(int vertex, const std::string& text, int placement, int marker,
                                const ggi_color* label_color, label_mode mode) {
  auto found = labels.end();
  if (mode != ADD) {
    found = std::ranges::find_if(labels, [=](const mesh_label& label) { return label.vertex == vertex; });
  }
  if (found == labels.end()) {
    if (mode == CHANGE) return nullptr;
    found = labels.emplace(found);
    found->vertex = vertex;
  }
  found->text = text;
  found->placement = placement;
  found->marker = marker;
  if (label_color) found->color = *label_color;
  return &*found;
}

// ---- The list ----

const std::vector<MirelMesh*>& all_meshes() { return list; }

int mesh_add(MirelMesh* mesh) {
  mesh->set_color(mesh->color);
  list_changed();
  return 0;
}

int mesh_del(MirelMesh* mesh) {
  delete mesh;
  list_changed();
  return 0;
}

int mesh_exit() {
  while (!list.empty()) mesh_del(list.front());
  return 0;
}

int mesh_to_back(MirelMesh* mesh) {
  if (!mesh) return 1;
  if (mesh != list.front()) move_in_list(mesh, false);
  return 0;
}

int mesh_to_front(MirelMesh* mesh) {
  if (!mesh) return 1;
  if (mesh != list.back()) move_in_list(mesh, true);
  return 0;
}

MirelMesh* mesh_get_bynumber(int n) { return n >= 0 && n < std::ssize(list) ? list[n] : nullptr; }

template <class Matches>
static MirelMesh* find_mesh(Matches&& matches) {
  const auto found = std::ranges::find_if(list, matches);
  return found == list.end() ? nullptr : *found;
}

MirelMesh* mesh_get_byid(const char* id) {
  return find_mesh([=](const MirelMesh* mesh) { return strcmp(mesh->id, id) == 0; });
}

MirelMesh* mesh_get_byidtype(const char* id, const char* type) {
  return find_mesh(
      [=](const MirelMesh* mesh) { return strcmp(mesh->id, id) == 0 && strcmp(mesh->type, type) == 0; });
}

int mesh_check_exists(const MirelMesh* mesh) { return std::ranges::find(list, mesh) != list.end(); }
