// The files of a series: the same name with a growing number.
#pragma once

#include <string>
#include <vector>

// "a/slice009.pgm" gives "a/slice010.pgm", "a/9.pgm" gives "a/10.pgm". Only the last number in the file's own
// name counts, not that of ".bz2". A name without any gets one in front of its ending.
std::string next_numbered_name(const std::string& path);
// Those that it follows: "a/slice010.pgm" gives "a/slice009.pgm" and "a/slice9.pgm".
std::vector<std::string> previous_numbered_names(const std::string& path);
// Some series keep the length of the number and go on with the next letter: from "x99" to "y00". Empty when
// the number is not at its end, or no letter stands before it.
std::string next_lettered_name(const std::string& path);
// The number that is counted up, and the name without it. False when there is none.
bool split_numbered_name(const std::string& path, std::string* rest, double* number);
