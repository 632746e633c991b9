#pragma once

#include <GeomAdaptor_Curve.hxx>
#include <memory>

#include "fill/CreatedBody.h"
#include "fill/LoftedSkin.h"
#include "fill/SupportSkin.h"

// The first wire of a body, walked by ratio of its length, on a skin.
class SupportedWire {
 public:
  SupportedWire(const ZorBody* iWire, const ZorBody* iSkin);

  struct Place {
    gp_XYZ Point, Along, Normal;  // units; the normal is that of the engine's face, as the skin turns it
    gp_XYZ Across() const { return Normal.Crossed(Along); }
  };
  Place Eval(double iRatio) const;

  struct Piece {
    ZorEdge* Edge;
    ZorVertex *Start, *End;  // as the wire runs
    double From, To;         // ratios of the wire's length
  };
  const std::vector<Piece>& GetPieces() const { return _Pieces; }
  double GetLength() const { return _Length; }
  bool IsClosed() const { return _Pieces.front().Start == _Pieces.back().End; }

 private:
  struct Track {
    GeomAdaptor_Curve Curve;
    double First, Last, Length;  // parameters as the wire runs
    std::unique_ptr<SupportNormals> Normals;
  };
  std::vector<Piece> _Pieces;
  std::vector<Track> _Tracks;
  double _Length = 0;
};

// A border that follows the wire: each of its edges was created from the wire's edge there, with the info, and each corner from
// the wire's vertex. iToWire turns ratios of the skin into those of the wire.
void AddCreations(const std::vector<LoftedSkin::Border>& iBorder, const SupportedWire& iWire,
                  const std::function<double(double)>& iToWire, int iInfo, std::vector<Creation>& ioCreations);

// At a ratio of the law's own limits; without a law the value it stands for.
double EvalLaw(const ZorLaw* iLaw, double iRatio, double iWithout);
