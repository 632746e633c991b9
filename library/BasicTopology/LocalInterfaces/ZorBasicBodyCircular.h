#pragma once

#include "ZorBasicBodyQel.h"
#include "geometry/ZorPCircle.h"

// What callers read of the last circle: angles run in the circle's own sense from the first direction.
struct ZorCircularData {
  ZorMathPoint Center;
  double Radius = 0;
  ZorMathDirection FirstDirection, SecondDirection;
  double StartAngle = 0, EndAngle = 0;
};

// A wire of one edge on a circle in the parameter plane of a support: a plane made for it, or the surface of a face.
class ZorBasicBodyCircular : public ZorBasicBodyQel {
 public:
  enum CircularType {
    CircularAngles = 0,         // the whole circle, or the arc between two angles measured from the first point
    CircularDirect = 1,         // from the first to the second point
    CircularComplementary = 2,  // from the second to the first point
  };
  using ZorBasicBodyQel::ZorBasicBodyQel;
  void SetLimitationType(CircularType iType) { _LimitationType = iType; }
  const std::optional<ZorCircularData>& GetCircularData() const { return _CircularData; }

 protected:
  // Cuts the circle to the arc that is asked for and keeps its data.
  void SetLimits(ZorPCircle* ioCircle, const ZorMathPoint* iFirst, const ZorMathPoint* iSecond);
  // Without a top data there is nothing to report to: the call is refused.
  void CheckTopData(const ZorTopData* iTopData, const char* iBody) const;

 private:
  CircularType _LimitationType = CircularAngles;
  std::optional<ZorCircularData> _CircularData;
};

// Around a vertex through another one.
class ZorBasicBodyCircularCenterPoint : public ZorBasicBodyCircular {
 public:
  using ZorBasicBodyCircular::ZorBasicBodyCircular;
  using ZorBasicBodyQel::CreateBasicBody;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;
};

// Around a vertex with a radius.
class ZorBasicBodyCircularCenterRadius : public ZorBasicBodyCircular {
 public:
  using ZorBasicBodyCircular::ZorBasicBodyCircular;
  using ZorBasicBodyQel::CreateBasicBody;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;
};

// Through three vertices.
class ZorBasicBodyCircularMultiPoints : public ZorBasicBodyCircular {
 public:
  using ZorBasicBodyCircular::ZorBasicBodyCircular;
  using ZorBasicBodyQel::CreateBasicBody;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;
};

// Through two vertices with a radius; the orientation chooses the side of the centre.
class ZorBasicBodyCircularPointsRadius : public ZorBasicBodyCircular {
 public:
  using ZorBasicBodyCircular::ZorBasicBodyCircular;
  using ZorBasicBodyQel::CreateBasicBody;
  ZorBody* CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyResultType* oResultType) override;
};
