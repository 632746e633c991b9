/*
 * Attaches a number, a precision code and an optional colour to an object as a streamable
 * attribute. Writing and reading follow one fixed sequence, with a flag that tells whether a
 * colour follows.
 */
#include "ZorHybridVariableOffset/ZorhvoDebugValueAttr.h"

#include "Registration/ZorBrindleLoad.h"
#include "stream/ZorQelOutput.h"
#include "stream/ZorQelStream.h"

ZorQelAttribute* ZorCreateHvoDebugValueAttr() { return new ZorhvoDebugValueAttr; }

const ZorQelAttrId& ZorhvoDebugValueAttr::GetId() { return ZorAttributeId.ZorhvoDebugValueAttr; }

// One definition serves all instances: registration hands it to SecureInit, and GetAttributeDef
// returns the same object.
static ZorQelAttributeDef definition;
ZorQelAttributeDef& ZorhvoDebugValueAttr::GetAttributeDef() const { return definition; }

short ZorhvoDebugValueAttr::ZorQelAttrIdSecureInit() {
  ZorQelAttrId id;
  return id.SecureInit("ZorhvoDebugValueAttr", "NoAppDef", ZorQelStreamAttribute::_UAID, 1, ZorCreateHvoDebugValueAttr, 0,
                       definition);
}

void ZorhvoDebugValueAttr::Stream(ZorQelStream& ioStream) {
  ioStream.WriteShort("", _PrecisionValue);
  ioStream.WriteDouble("", _Value);
  // The flag lets the reader know whether three more shorts follow. Changing the order or width of
  // a field here needs the same change in UnStream.
  ioStream.WriteShort("", _Color.has_value());
  if (_Color)
    for (const std::int32_t component : {_Color->Red, _Color->Green, _Color->Blue})
      ioStream.WriteShort("", static_cast<std::int16_t>(component));
}

void ZorhvoDebugValueAttr::UnStream(ZorQelStream& ioStream) {
  std::int16_t hasColor = 0, color[3] = {};
  ioStream.ReadShort("", _PrecisionValue);
  ioStream.ReadDouble("", _Value);
  ioStream.ReadShort("", hasColor);
  // Reading further without a colour would consume data that belongs to whatever comes next in the
  // stream.
  if (!hasColor) return;
  for (std::int16_t& component : color) ioStream.ReadShort("", component);
  PutColor(color[0], color[1], color[2]);
}

void ZorhvoDebugValueAttr::Dump(ZorQelOutput& ioOutput) const {
  ioOutput << "\n----------DebugAttr---------------------------------------------\n";
  // The precision code also tells whether a value exists, so _Value has no meaning when the code
  // is NoValue.
  if (_PrecisionValue != NoValue)
    ioOutput << "  _Value =" << _Value << "  _PrecisionValue = " << _PrecisionValue << "\n";
  else
    ioOutput << "  _Value = No value record\n";
  ioOutput << std::string(68, '-').c_str() << "\n";
}
