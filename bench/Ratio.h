// Prints benchmarks as ratios of two times that were measured in the same round. So the figures are comparable between
// machines.
//
//   Ratios ratios;
//   for (int round = 0; round < 7; ++round) ratios.record("insert", timeOf([&] {...}), timeOf([&] {...}));
//
// At the end, the median of each ratio is printed, with the median of its first time.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <string>
#include <vector>

template <class Work> double timeOf(Work work) {
  auto const start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

class Ratios {
 public:
  void record(std::string const& what, double time, double against) {
    auto known = std::find_if(all_.begin(), all_.end(), [&](auto const& figure) { return figure.what == what; });
    if (known == all_.end()) known = all_.insert(known, {what, {}, {}});
    known->ratios.push_back(time / against);
    known->times.push_back(time);
  }
  ~Ratios() {
    for (auto& [what, ratios, times] : all_) {
      std::printf("%-72s %8.2f   (%.3g s)\n", what.c_str(), median(ratios), median(times));
    }
  }

 private:
  struct Figure {
    std::string what;
    std::vector<double> ratios, times;
  };
  static double median(std::vector<double>& all) {
    std::nth_element(all.begin(), all.begin() + all.size() / 2, all.end());
    return all[all.size() / 2];
  }
  std::vector<Figure> all_;
};
