// Fourier transforms of eight lines of complex numbers side by side.
#pragma once

#include <vector>

// A number of each line. Points hold the real parts, then the imaginary ones.
using eight_numbers = double __attribute__((vector_size(64), aligned(64)));
struct eight_points {
  eight_numbers real, imaginary;
};

class fourier_lines {
 public:
  // Lines may be a little longer than asked for, so that their length is a product of small numbers.
  explicit fourier_lines(int shortest);
  int length() const { return length_; }

  // Waves stand in an order of their own: frequency(i) says how often that at place i goes round in a line.
  int frequency(int place) const { return frequencies_[place]; }
  void into_waves(eight_points* line) const;
  void out_of_waves(eight_points* line) const;  // times the length

  struct stage {
    int radix, part;                 // of each part's points every radix-th one becomes a new part
    std::vector<double> turns = {};  // cosine and sine for each point and each new part but the first
  };

 private:
  int length_;
  std::vector<stage> stages_;
  std::vector<int> frequencies_;
};
