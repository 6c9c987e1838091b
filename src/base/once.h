#pragma once

#include <atomic>
#include <memory>

namespace corvane {

// A value that is made when it is first needed. Making it runs parallel loops, across which no lock may be held:
// threads that come at the same time each make one, and all take that of the first to finish.
template <class T>
class Once {
 public:
  ~Once() { delete value_.load(); }

  const T& get(auto make) const {
    T* known = value_.load();
    if (known) return *known;
    auto made = std::make_unique<T>(make());
    return value_.compare_exchange_strong(known, made.get()) ? *made.release() : *known;
  }

  bool has_value() const { return value_.load() != nullptr; }

 private:
  mutable std::atomic<T*> value_ = nullptr;
};

}  // namespace corvane
