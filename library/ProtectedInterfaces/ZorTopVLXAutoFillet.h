#pragma once

#include "ZorTopAutoFillet.h"

// The automatic fillet with the settings of those who test it. The virtual operations keep this order.
class ZorBrindleAPI ZorTopVLXAutoFillet : public ZorTopAutoFillet {
 public:
  using ZorTopAutoFillet::ZorTopAutoFillet;
  ~ZorTopVLXAutoFillet() override;
  // Where no blend can be made a ball rolls, and the warning "TopOpInAutoFilletNoBlend_8152" names the edges.
  virtual void UseBlendForLinearZones(bool iIs);
  virtual void FitTrimRibbon(bool iIs);                   // only the first version can do without
  virtual void UseEnhancedHardZonesManagement(bool iIs);  // no fillets of their own over low steps and thin walls
  virtual void SewOnlyOneByOne(bool iIs);                 // each group of connected fillets on its own
  virtual void ForceParanoidMode();                       // warns of faces that aren't sound, of the input and new ones

  void SetDoNotForceParanoidMode();
  void SetFirstFilletThrow();
  void SetAttachCheckDataOnResult(bool iIs);  // what the run counts, as an attribute of the result
};

// The same arguments as for ZorCreateTopAutoFillet. Its result carries what the run counted.
ZorBrindleAPI ZorTopVLXAutoFillet* ZorCreateTopVLXAutoFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                             double iConvexRadius, double iConcaveRadius,
                                                             const ZorListPtrZorAutoFilletRadiusData* iRadii = nullptr);
