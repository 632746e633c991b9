#pragma once

#include "Registration/ZorBrindleTested.h"
#include "geometry/ZorQelAttribute.h"

class ZorAutoDraftPolyLineSupportEdge;

// Tells of a vertex of a work body that faces surround how many sharp edges meet there.
class ZorBrindleTested ZorAutoDraftVertexAttribute : public ZorQelAttribute {
 public:
  enum Kind : short { Corner = 1, OnEdge = 2 };  // with three sharp edges or more, with less

  explicit ZorAutoDraftVertexAttribute(short iKind = OnEdge, short iSign = 0) : _Kind(iKind), _Sign(iSign) {}
  const ZorQelAttrId& GetQelAttrId() const override;
  ZorQelAttributeDef& GetAttributeDef() const override;
  short GetKind() const { return _Kind; }
  short GetSign() const { return _Sign; }  // -1 when one of them is concave, else 1

 private:
  short _Kind, _Sign;
};

// Names the chain of sharp edges to which an edge of a work body belongs.
class ZorBrindleTested ZorEdgeAutoDraftAttr : public ZorQelAttribute {
 public:
  explicit ZorEdgeAutoDraftAttr(ZorAutoDraftPolyLineSupportEdge* iSupportEdge = nullptr) : _SupportEdge(iSupportEdge) {}
  const ZorQelAttrId& GetQelAttrId() const override;
  ZorQelAttributeDef& GetAttributeDef() const override;
  ZorAutoDraftPolyLineSupportEdge* GetSupportEdge() const { return _SupportEdge; }

 private:
  ZorAutoDraftPolyLineSupportEdge* _SupportEdge;
};
