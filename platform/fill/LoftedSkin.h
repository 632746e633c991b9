#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <functional>
#include <gp_XYZ.hxx>
#include <vector>

// A skin made of cross sections, each a Bezier curve, from ratio 0 to 1. Its borders are cut at the given ratios.
struct LoftSections {
  std::function<std::vector<gp_XYZ>(double iRatio)> Eval;  // the poles, always as many
  std::vector<double> LowBreaks, HighBreaks;               // rising, within 0 and 1: of the border at the first and last pole
  bool IsClosed = false;                                   // the last section is the first one
};

struct LoftedSkin {
  struct Border {
    TopoDS_Edge Edge;
    double From, To;
  };
  std::vector<TopoDS_Face> Faces;  // two when closed; normal: along the skin x across it
  std::vector<Border> Low, High;
  std::vector<Border> Ends;  // sections at ratio 0 and 1, or between the faces; none where the poles are one point
};
// The sections are met to within the tolerance everywhere, exactly at some.
LoftedSkin MakeLoftedSkin(const LoftSections& iSections, double iTolerance);
