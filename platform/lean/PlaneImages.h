#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <utility>
#include <vector>

// While it lives, edges have their images on the planes of a shape's flat faces, which the engine would otherwise make anew each
// time that it needs one. The shape itself is as before in the end.
class PlaneImages {
 public:
  explicit PlaneImages(const TopoDS_Shape& ioShape);
  PlaneImages(const PlaneImages&) = delete;
  PlaneImages& operator=(const PlaneImages&) = delete;
  ~PlaneImages();

 private:
  std::vector<std::pair<TopoDS_Edge, TopoDS_Face>> _Added;
};
