/*
 * Gives every operation of the flattening interface a fallback: most of them raise a
 * not-implemented error instead of returning a status, while SetCurrentFace and
 * AcceptInternalBoundarie take their argument and do nothing. A strategy thus has to override just
 * the operations it supports.
 */
#include "ZorFlattener.h"

#include "system/ZorNamedErrors.h"

namespace {

// The default argument is evaluated at the call, so the error carries the place of the method that
// refused, not of this helper.
[[noreturn]] void Refuse(const std::source_location& iPlace = std::source_location::current()) {
  ZorRaise<ZorTopOpIntError>({ZorErrors::TopOpIntNotImplemented, iPlace});
}

}  // namespace

ZorFlattener::~ZorFlattener() = default;

int ZorFlattener::SetConstrainedUV(ZorRawCollint*, ZorRawColldouble*, ZorRawColldouble*) { Refuse(); }
int ZorFlattener::SetConstrainedUV(ZorRawCollint*, ZorRawColldouble*) { Refuse(); }
void ZorFlattener::GetUVLimits(double*) { Refuse(); }
int ZorFlattener::GetXYZforUV(double, double, double&, double&, double&) { Refuse(); }
int ZorFlattener::GetUVforVertex(int, double&, double&) { Refuse(); }
void ZorFlattener::SetCurrentFace(ZorFace*) {}
int ZorFlattener::ComputeDistortion(int, double&, double&, double&) { Refuse(); }
int ZorFlattener::GetDistortionforUV(double, double, double&) { Refuse(); }
int ZorFlattener::GetDistortionforVertex(int, double&) { Refuse(); }
int ZorFlattener::ApplyCorrectionRatio(double, double&, double&, double&) { Refuse(); }
int ZorFlattener::DistributeDistortion(double, double&, double&, double&) { Refuse(); }
void ZorFlattener::AcceptInternalBoundarie(unsigned char) {}
