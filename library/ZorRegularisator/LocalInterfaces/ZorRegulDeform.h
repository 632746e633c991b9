#pragma once

#include "ZorRegulBorder.h"
#include "mesh/ZorCldPolygon.h"

class ZorFilling;

// A face that stands for a group of faces, larger than these.
struct ZorRegulFill {
  ZorTemporary<ZorBody> Body;
  ZorFace* Face = nullptr;  // null: none was found
  int Sign = 0;             // of the face's own normal against the oriented ones of the group
  ZorSurLimits Part;        // across which the group's border lies
};

// Fills the border of a group. The new face goes on from the neighbours where it can, and passes near the other edges.
class ZorRegulDeform {
 public:
  // The shell holds the faces. All must stay as long as this object.
  ZorRegulDeform(const ZorRegulContext& iContext, const ZorBody* iBody, const ZorShell* iShell, const ZorListPtrZorFace& iFaces,
                 const ZorRegulBorder& iBorder);
  // Without room the face also follows the sharp edges. With room it is made so that it can be moved by that much, along the
  // oriented normals, and goes on smoothly from all smooth edges.
  ZorRegulFill Run(double iRoom) const;
  // The old faces wherever a ball larger than the offset touches them, and the ball elsewhere. Null when that can't be found.
  ZorHandle<ZorIPolyMesh> RollBall() const;
  // Past that mesh, too. All of it may lie nearer to its mean plane, by a part of its height.
  ZorRegulFill RunOnBall(const ZorIPolyMesh* iRolled, double iRelief) const;
  // Some place of the old faces is at least that far from the new one.
  double FindDeviation(const ZorRegulFill& iFill) const;

 private:
  using Points = std::vector<ZorMathPoint>;
  ZorRegulFill Fill(double iRoom, const Points& iInside) const;
  ZorHandle<ZorIPolyMesh> MoveMesh(ZorIPolyMesh* iMesh, double iDistance, bool iIsBack) const;
  int FindSideOfMesh() const;
  ZorTemporary<ZorSurface> FindPlane() const;
  void AddBorder(ZorFilling& ioFilling, double iRoom, bool iIsAll) const;
  int FindSign(const ZorFace* iFace) const;
  ZorSurLimits FindPart(const ZorFace* iFace) const;

  const ZorRegulContext& _Context;
  const ZorShell* _Shell;
  const ZorListPtrZorFace& _Faces;
  const ZorRegulBorder& _Border;
  ZorTemporary<ZorCldPolygon> _Mesh;
  ZorMathVector _Area;   // of the group, along its mean normal, as long as what is seen from there
  double _FitTolerance;  // of what the face may miss
};
