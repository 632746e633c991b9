#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <TopoDS_Face.hxx>
#include <functional>
#include <gp_Lin.hxx>
#include <optional>

#include "lean/CellBounds.h"
#include "system/ZorExport.h"

// What FlatBorder is for planes, for free-form and swept faces: to ask for many lines where they meet one takes much less time
// than to ask the engine. Lines that only touch it count as passing by.
class ZorPlatformAPI FreeBorder {
 public:
  explicit FreeBorder(const TopoDS_Face& iFace);
  // Calls iVisit(place) for all places of the line between two of them where it meets the face, until that answers true.
  bool AnyPlaceOn(const gp_Lin& iLine, double iLow, double iHigh, const std::function<bool(double)>& iVisit);

 private:
  struct Meeting {
    gp_Pnt2d Params;
    double Way;  // along the line
  };
  // Beginning in the middle of a part. None where the line passes it by.
  std::optional<Meeting> FindMeeting(const gp_Lin& iLine, const CellBounds::Part& iPart) const;

  BRepAdaptor_Surface _Surface;
  BRepTopAdaptor_FClass2d _Border;
  CellBounds _Bounds;
};
