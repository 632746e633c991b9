#pragma once

#include <BRepAlgoAPI_BuilderAlgo.hxx>
#include <IntTools_Context.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <functional>

#include "cut/EngineWays.h"
#include "engine/ZorEngineAccess.h"

// A face, or a part of it, as it stands in its skin: with the engine's orientation.
struct SkinPiece {
  TopoDS_Face Face;
  const ZorFace* Origin;
};

// Two bodies cut by each other at once, so that they share their common edges.
class SkinFuse {
 public:
  SkinFuse(const ZorBody* iFirst, const ZorBody* iSecond, const EngineWay& iWay);
  // What a cell's shape became: itself when it is untouched.
  void VisitImages(const TopoDS_Shape& iShape, const std::function<void(const TopoDS_Shape&)>& iVisit);
  bool IsKept(const TopoDS_Shape& iShape) const { return _Present.Contains(iShape); }
  // Whether an image runs, or looks, the other way.
  bool IsTurned(const TopoDS_Shape& iImage, const TopoDS_Shape& iShape);
  std::vector<SkinPiece> CollectPieces(const ZorBody* iBody);  // of its shells
  TopoDS_Shape Heal(const TopoDS_Face& iPiece);                // without slits, which bound nothing
  ShapeHistory GetHistory();

 private:
  class Share;  // what the engine is given of a body
  Handle(IntTools_Context) _Context;
  BRepAlgoAPI_BuilderAlgo _Fuse;
  TopTools_IndexedMapOfShape _Present;
  TopTools_DataMapOfShapeShape _Healed;  // faces that lost their slits
};

// Which side of the cutter the parts of a skin lie on. Pieces that hang together without passing a common edge make one part; the
// edges at its border tell its side.
class SkinSides {
 public:
  SkinSides(SkinFuse& ioFuse, const ZorBody* iSkin, const ZorBody* iCutter);
  bool IsCut() const;  // some part lies on one side of an edge that the cutter touches
  const std::vector<SkinPiece>& GetPieces() const { return _Pieces; }
  std::size_t GetPart(std::size_t iPiece) const { return _Groups[iPiece]; }  // named after its first piece
  // 1 where the cutting skin's oriented normal points to, or left of a cutting wire; else -1.
  int GetSide(std::size_t iPiece) const;
  // The parts that hold a cell of the skin, or a piece of it.
  std::vector<std::size_t> FindParts(const ZorCell* iCell) const;

 private:
  // Where the cutter touches an edge of the pieces: with which of its faces or along which of its edges.
  struct Contact {
    std::vector<SkinPiece> Faces;
    int Direction = 0;  // of a cutting wire along the edge's shape
  };
  Contact& ContactAt(const TopoDS_Shape& iEdge);
  void CheckAreas(const ZorBody* iSkin) const;
  void AddSkinContacts();
  void AddWireContacts();
  void GroupPieces();
  void CollectVotes();
  double VoteFromAfar(const SkinPiece& iPiece) const;

  SkinFuse& _Fuse;
  const ZorBody* _Cutter;
  std::vector<SkinPiece> _Pieces;
  std::vector<std::size_t> _Groups;
  std::vector<Contact> _Contacts;
  TopTools_DataMapOfShapeInteger _ContactAt;
  std::vector<double> _Votes;  // for each part, positive on the first side
};
