#pragma once

#include <string>
#include <vector>

#include "stream/ZorQelOutput.h"
#include "system/ZorQelVirtual.h"

class ZorhvoChainMaster;
class ZorhvoContext;

// An object of a run. Its family owns and numbers it; deleting one takes it out.
class ZorhvoAlgoElt : public ZorQelVirtual {
 public:
  ZorhvoAlgoElt(ZorhvoContext& ioContext, ZorhvoChainMaster& ioFamily);
  ZorhvoAlgoElt(const ZorhvoAlgoElt&) = delete;
  ZorhvoAlgoElt& operator=(const ZorhvoAlgoElt&) = delete;
  ~ZorhvoAlgoElt() override;

  int GetNumber() const { return _Number; }  // in the family, from 1; never given twice
  int GetSerial() const { return _Serial; }  // among all elements of the run
  const ZorhvoChainMaster& GetFamily() const { return _Family; }
  virtual void Dump(ZorQelOutput& ioOutput) const;  // subclasses add their own lines

 private:
  ZorhvoChainMaster& _Family;
  int _Number, _Serial;
};

// How dumps name an element: family and number, as wide as the column wants the number.
struct ZorhvoAlgoEltLabel {
  const ZorhvoAlgoElt* Element;
  int Width;
};
ZorQelOutput& operator<<(ZorQelOutput& ioOutput, const ZorhvoAlgoEltLabel& iLabel);

// A family of elements.
class ZorhvoChainMaster {
 public:
  // Without keeping, whoever has used an element deletes it.
  ZorhvoChainMaster(ZorhvoContext& ioContext, const char* iName, bool iKeepsElements = true);
  ZorhvoChainMaster(const ZorhvoChainMaster&) = delete;
  ZorhvoChainMaster& operator=(const ZorhvoChainMaster&) = delete;
  ~ZorhvoChainMaster() { DeleteAll(); }

  const std::string& GetName() const { return _Name; }
  bool KeepsElements() const { return _KeepsElements; }
  void KeepElements() { _KeepsElements = true; }
  const std::vector<ZorhvoAlgoElt*>& GetElements() const { return _Elements; }  // the oldest first
  void DeleteAll();                                                             // the newest first; numbers start again
  void Dump(ZorQelOutput& ioOutput) const;

 private:
  friend class ZorhvoAlgoElt;
  std::string _Name;
  bool _KeepsElements;
  std::vector<ZorhvoAlgoElt*> _Elements;
  int _Count = 0;  // made since the family was empty
};

template <class T>
class ZorhvoFamily : public ZorhvoChainMaster {
 public:
  using ZorhvoChainMaster::ZorhvoChainMaster;
  // Loops see the elements that were there when they began.
  std::vector<T*> OldestFirst() const {
    std::vector<T*> elements;
    for (ZorhvoAlgoElt* element : GetElements()) elements.push_back(static_cast<T*>(element));
    return elements;
  }
  std::vector<T*> NewestFirst() const {
    const std::vector<T*> elements = OldestFirst();
    return {elements.rbegin(), elements.rend()};
  }
  T* FindByNumber(int iNumber) const {
    for (ZorhvoAlgoElt* element : GetElements())
      if (element->GetNumber() == iNumber) return static_cast<T*>(element);
    return nullptr;
  }
};
