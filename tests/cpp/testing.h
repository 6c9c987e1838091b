// What all C++ tests share. They run in the root of the checkout.
#pragma once

#include <doctest/doctest.h>

#include <cstdlib>

#include "base/file.h"
#include "base/result.h"

namespace corvane {

// The value of a call that has to succeed.
auto must(auto&& attempt) {
  auto result = to_result(std::move(attempt));
  if (!result) FAIL(result.error().message);
  return detail::value_of(result);
}

template <class T>
std::string error_of(const Result<T>& result) {
  return result ? "no error" : result.error().message;
}

struct TemporaryDirectory {
  TemporaryDirectory() {
    std::string name = std::filesystem::temp_directory_path() / "corvane-XXXXXX";
    REQUIRE(mkdtemp(name.data()));
    path = name;
  }
  ~TemporaryDirectory() { std::filesystem::remove_all(path); }

  Path path;
};

}  // namespace corvane
