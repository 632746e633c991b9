#pragma once

#include <cstdint>
#include <vector>

#include "persistent/ZorTopOracle.h"
#include "topology/ZorBodyTable.h"

// Numbers are plain integers; as places in arrays they have another type.
inline std::size_t At(int iPlace) { return static_cast<std::size_t>(iPlace); }

// One volume of a solid: its faces with their sides, and how they meet. It is the volume's own record, nothing hangs on the
// cells: two volumes may share a face, and several threads may analyse one model. It stands for the body as it was.
class ZorWallThicknessVolume : public ZorOracleObject {
 public:
  // How an edge joins two faces of the volume. Faces have their place in the body's table.
  struct Link {
    std::int32_t Faces[2] = {-1, -1};  // none: the edge is not the volume's
    bool IsSharp = false, IsConvex = false;
  };

  // Raises ZorTopOpInError when the faces don't close the volume, or when it touches itself along an edge.
  ZorWallThicknessVolume(ZorTopOracle* iOracle, const ZorBody* iBody, const ZorVolume* iVolume);
  const char* GetClassNameW() const override { return "ZorWallThicknessVolume"; }

  int GetNumberOfShells() const { return static_cast<int>(_Volume->OwnDomains().size()); }
  const ZorBodyTable& GetTable() const { return _Table; }
  short GetSide(int iFace) const { return _Sides[static_cast<std::size_t>(iFace)]; }  // 0 for a face of another volume
  const Link& GetLink(int iEdge) const { return _Links[static_cast<std::size_t>(iEdge)]; }

  // A skin is a set of faces that go over into one another without a sharp edge between. Skins have numbers from 0, in the order
  // of their first faces.
  int GetNumberOfSkins() const { return _NumberOfSkins; }
  int GetSkin(int iFace) const { return _Skins[static_cast<std::size_t>(iFace)]; }

  // How two faces meet: at an edge, else at a corner. One face goes on beside itself.
  enum class Meeting { None, Convex, Beside };
  Meeting GetMeeting(int iFirst, int iSecond) const;

 private:
  void TakeFaces();
  void LinkFaces();
  void JoinSkins();
  void FindMeetings();
  [[noreturn]] void RaiseErrorWithInfo() const;
  std::vector<std::int32_t> FacesOf(int iEdge) const;

  const ZorBody* _Body;
  const ZorVolume* _Volume;
  const ZorBodyTable& _Table;
  std::vector<short> _Sides;
  std::vector<Link> _Links;
  std::vector<std::int32_t> _Skins;
  struct Pair {
    std::int32_t Low, High;
    bool IsCorner, IsBeside;
    auto operator<=>(const Pair&) const = default;
  };
  std::vector<Pair> _Pairs;  // sorted, each once
  int _NumberOfSkins = 0;
};
