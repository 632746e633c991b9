#pragma once

#include "round/ZorDynSolidFilletQel.h"

// Lets the automatic fillet round plain edges with one radius. All else, and what that can't round, it does as its base.
class ZorDynSolidAutoFilletQel : public ZorDynSolidFilletQel {
 public:
  using ZorDynSolidFilletQel::ZorDynSolidFilletQel;
  int RunOperator() override;

 private:
  struct Request {
    ZorListPtrZorEdge Edges;  // with all that they go on in
    ZorListPtrZorFace Faces;
    double Radius = 0;
  };
  bool IsPlain() const;
  bool FindRequest(Request& oRequest) const;  // false when the automatic fillet would round other edges too
  ZorBody* RoundAutomatically(const Request& iRequest) const;
};
