// Room for what other modules keep with a table or a database.
#pragma once

#include <memory>
#include <vector>

namespace corvane {

// At most one object of each type. Its owner guards it with a mutex; the objects guard themselves.
class Slots {
 public:
  // Default-constructed when first asked for.
  template <class T>
  std::shared_ptr<T> get() {
    for (const auto& [key, object] : objects_) {
      if (key == &kKey<T>) return std::static_pointer_cast<T>(object);
    }
    auto object = std::make_shared<T>();
    objects_.emplace_back(&kKey<T>, object);
    return object;
  }

 private:
  template <class T>
  static constexpr char kKey = 0;

  std::vector<std::pair<const char*, std::shared_ptr<void>>> objects_;
};

}  // namespace corvane
