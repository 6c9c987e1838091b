// The place of a thread among those that may work at once. While it only waits, another works in its stead.
#pragma once

namespace corvane {

// Belongs to the thread that makes it, for as long as it lives.
class WorkSlot {
 public:
  WorkSlot();
  WorkSlot(const WorkSlot&) = delete;

  virtual void lend() = 0;
  // Waits for nobody: the thread may hold by now what others wait for.
  virtual void take_back() = 0;

 protected:
  ~WorkSlot();

 private:
  WorkSlot* const before_;
};

// Lends the slot of the thread, if it has one, for as long as this lives.
class LentSlot {
 public:
  LentSlot();
  LentSlot(const LentSlot&) = delete;
  ~LentSlot();

 private:
  WorkSlot* const slot_;
};

}  // namespace corvane
