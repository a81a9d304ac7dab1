// Changes of NURBS objects in place.
#include <algorithm>
#include <utility>

#include "objects/nurb.h"

int nurb_insert_knot(nurb* object, int dimension, double value) {
  if (dimension < 0 || dimension >= object->dims) return -1;
  std::vector<double> knots = object->knots[dimension];
  const int order = object->order(dimension);
  if (!(value > knots.front() && value <= knots.back())) return -1;
  if (std::ranges::count(knots, value) >= order) return -1;
  const auto place = std::ranges::lower_bound(knots, value);
  const int at = static_cast<int>(place - knots.begin());
  knots.insert(place, value);

  nurb grown = *object;
  grown.knots[dimension] = knots;
  ++grown.cpnum[dimension];
  grown.cp.clear();
  grown.cpref.clear();
  for (int k = 0; k < grown.cpnum[2]; ++k) {
    for (int j = 0; j < grown.cpnum[1]; ++j) {
      for (int i = 0; i < grown.cpnum[0]; ++i) {
        int position[] = {i, j, k};
        const int c = position[dimension];
        const auto old_point = [&](int number) {
          position[dimension] = number;
          return object->cp[object->index(position[0], position[1], position[2])];
        };
        control_point point;
        if (c <= at - order) {
          point = old_point(c);
        } else if (c >= at) {
          point = old_point(c - 1);
        } else {
          const double span = knots[c + order] - knots[c], share = span != 0 ? (value - knots[c]) / span : 0;
          const control_point next = old_point(c), before = old_point(c - 1);
          point = {share * next.weighted + (1 - share) * before.weighted,
                   share * next.weight + (1 - share) * before.weight};
        }
        grown.cpref.push_back(static_cast<int>(grown.cp.size()));
        grown.cp.push_back(point);
      }
    }
  }
  *object = std::move(grown);
  return 0;
}

void nurb_move(nurb* object, int index, const vector3& way) {
  if (index < 0 || index >= std::ssize(object->cpref)) {
    nurb_transform(object, moved_by(way));
    return;
  }
  control_point& point = object->cp[object->cpref[index]];
  point.weighted = point.weighted + point.weight * way;
}

void nurb_transform(nurb* object, const affine_map& map) {
  for (control_point& point : object->cp) {
    point.weighted = map.turn(point.weighted) + point.weight * map.offset;
  }
}

void nurb_unjoin_all(nurb* object) {
  const std::vector<control_point> before = object->cp;
  for (size_t i = 0; i < object->cpref.size(); ++i) {
    object->cp[i] = before[object->cpref[i]];
    object->cpref[i] = static_cast<int>(i);
  }
}

void nurb_trapez(nurb* object, uint32_t where) {
  // Points with more free axes lie between those with fewer.
  for (int free_axes = 1; free_axes <= 3; ++free_axes) {
    if (!(where & 1U << (free_axes - 1))) continue;
    for (int k = 0; k < object->cpnum[2]; ++k) {
      for (int j = 0; j < object->cpnum[1]; ++j) {
        for (int i = 0; i < object->cpnum[0]; ++i) {
          const int position[] = {i, j, k};
          vector3 sum = {};
          int count = 0;
          for (int d = 0; d < 3; ++d) {
            const int last = object->cpnum[d] - 1;
            if (position[d] == 0 || position[d] == last) continue;
            const auto end = [&](int number) {
              int there[] = {i, j, k};
              there[d] = number;
              return object->cp[object->index(there[0], there[1], there[2])].place();
            };
            const double share = static_cast<double>(position[d]) / last;
            sum = sum + (1 - share) * end(0) + share * end(last);
            ++count;
          }
          if (count != free_axes) continue;
          control_point& point = object->cp[object->index(i, j, k)];
          point.weighted = point.weight / count * sum;
        }
      }
    }
  }
}
