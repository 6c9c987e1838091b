// Requests to cancel a statement. Each comes on a connection of its own, with the key of the one that it means.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <random>

namespace corvane {

// The connections of a server. Safe to call from any thread.
class Cancellation {
 public:
  // What a connection's statements look at. It is registered for as long as this lives.
  class Flag {
   public:
    explicit Flag(Cancellation& all) : all_(all), key_(all.add(cancelled_)) {}
    Flag(const Flag&) = delete;
    ~Flag() { all_.remove(key_); }

    uint32_t key() const { return key_; }
    const std::atomic<bool>& cancelled() const { return cancelled_; }
    // For the next statement, which an earlier request does not mean.
    void reset() { cancelled_ = false; }

    // Whether nobody misses what the present statement does once its client has gone. A change runs to its end.
    void set_abandonable(bool is_abandonable) { is_abandonable_ = is_abandonable; }
    bool is_abandonable() const { return is_abandonable_; }
    void cancel() { cancelled_ = true; }

   private:
    Cancellation& all_;
    std::atomic<bool> cancelled_ = false;
    std::atomic<bool> is_abandonable_ = false;
    const uint32_t key_;
  };

  // Does nothing when no connection has this key.
  void request(uint32_t key) {
    const std::lock_guard lock(mutex_);
    if (const auto found = flags_.find(key); found != flags_.end()) *found->second = true;
  }

 private:
  uint32_t add(std::atomic<bool>& flag) {
    const std::lock_guard lock(mutex_);
    uint32_t key = random_();
    while (!flags_.try_emplace(key, &flag).second) key = random_();
    return key;
  }
  void remove(uint32_t key) {
    const std::lock_guard lock(mutex_);
    flags_.erase(key);
  }

  std::mutex mutex_;
  std::random_device random_;
  std::map<uint32_t, std::atomic<bool>*> flags_;
};

}  // namespace corvane
