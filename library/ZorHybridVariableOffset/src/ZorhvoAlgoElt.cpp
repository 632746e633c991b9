/*
 * Gives each algorithm element a number within its family and a serial across the context, and
 * keeps it in the family's list for as long as it lives. The destructor takes the element off that
 * list, which is what brings the loop in DeleteAll to an end.
 */
#include "ZorhvoAlgoElt.h"

#include "ZorhvoContext.h"

ZorhvoAlgoElt::ZorhvoAlgoElt(ZorhvoContext& ioContext, ZorhvoChainMaster& ioFamily)
    : _Family(ioFamily), _Number(++ioFamily._Count), _Serial(++ioContext._LastSerial) {
  ioFamily._Elements.push_back(this);
}
ZorhvoAlgoElt::~ZorhvoAlgoElt() { std::erase(_Family._Elements, this); }

void ZorhvoAlgoElt::Dump(ZorQelOutput& ioOutput) const {
  ioOutput << " " << _Family.GetName() << "#" << _Number << ":" << std::string(59, '-') << "_UTag " << _Serial << "\n";
}

ZorQelOutput& operator<<(ZorQelOutput& ioOutput, const ZorhvoAlgoEltLabel& iLabel) {
  const auto width = static_cast<std::size_t>(iLabel.Width);
  if (!iLabel.Element) {
    std::string blank(width, ' ');
    // Without an element a 0 stands amid blanks: a width of 6 puts it at index 3.
    if (width > 0) blank[width / 2] = '0';
    return ioOutput << blank;
  }
  std::string number = std::to_string(iLabel.Element->GetNumber());
  if (number.size() < width) number.resize(width, ' ');
  return ioOutput << iLabel.Element->GetFamily().GetName() << "#" << number;
}

ZorhvoChainMaster::ZorhvoChainMaster(ZorhvoContext& ioContext, const char* iName, bool iKeepsElements)
    : _Name(iName), _KeepsElements(iKeepsElements) {
  ioContext._Families.push_back(this);
}

void ZorhvoChainMaster::DeleteAll() {
  while (!_Elements.empty()) delete _Elements.back();
  // Numbering starts at 1 again, while the serials of the context go on.
  _Count = 0;
}

void ZorhvoChainMaster::Dump(ZorQelOutput& ioOutput) const {
  ioOutput << "ZorhvoAlgoElt(" << _Name << ")::DumpClass ====> " << _Count << " objet(s) au plus\n";
  for (const ZorhvoAlgoElt* element : _Elements) element->Dump(ioOutput);
  if (_Elements.empty()) ioOutput << " classe vide (_Root = NULL)\n";
  ioOutput << std::string(62, '-') << "\n";
}
