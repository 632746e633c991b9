#pragma once

#include <atomic>
#include <memory>

// What the first reader makes and all others share. Several threads may ask at once; only who may change the owner forgets it.
template <class T>
class ZorOnDemand {
 public:
  ZorOnDemand() = default;
  ZorOnDemand(const ZorOnDemand&) = delete;
  ZorOnDemand& operator=(const ZorOnDemand&) = delete;
  ~ZorOnDemand() { Forget(); }

  // `iMake` answers a unique pointer.
  template <class Make>
  const T& Get(const Make& iMake) const {
    if (const T* const known = _Value.load(std::memory_order_acquire)) return *known;
    std::unique_ptr<const T> made = iMake();
    const T* standing = nullptr;
    return _Value.compare_exchange_strong(standing, made.get()) ? *made.release() : *standing;
  }
  void Forget() { delete _Value.exchange(nullptr); }

 private:
  mutable std::atomic<const T*> _Value{nullptr};
};
