#pragma once

#include "round/BallRoller.h"
#include "round/SmallSystem.h"

// The exit of a contact's way from its face.
struct BallRoller::Exit {
  int Contact = -1, Border = -1;
  double Param = 0;  // on the border
  double Ratio = 2;  // on the way
};

struct BallRoller::OnEdge {
  int Contact, Border;
  double& Param;
};

// What holds of a ball in touch, linearised: the offset points of all contacts are one. Unknown are the steps of the contacts'
// parameters and, with three contacts, of the radius. Each is scaled to a length. One more equation, the last, is the caller's.
template <int Contacts>
struct BallSystem {
  static constexpr int Size = Contacts == 2 ? 4 : 7, Last = Size - 1;
  double Rows[Size][Size + 1] = {}, Scale[Size], Gap = 0;
  gp_Vec Centre[Contacts], U[Contacts], V[Contacts], Normal[Contacts];  // of the offset points; their derivatives by lengths

  // False at poles of the surfaces.
  bool Fill(const SurfacePoint (&iPoints)[3], double iRadius, double iSign, int iHeld = -1, const gp_Vec2d& iEdge = {}) {
    const double offset = iSign * iRadius;
    for (int i = 0; i < Contacts; ++i) {
      const SurfacePoint& at = iPoints[i];
      if (!at.IsGood) return false;
      Centre[i] = at.Point + at.Normal * offset;
      Normal[i] = at.Normal * iSign;
      U[i] = at.U + at.NormalU * offset;
      V[i] = at.V + at.NormalV * offset;
      double &u = Scale[2 * i], &v = Scale[2 * i + 1];
      u = at.U.Magnitude();
      v = at.V.Magnitude();
      if (i == iHeld) {  // the border's parameter takes the place of both
        U[i] = U[i] * iEdge.X() + V[i] * iEdge.Y();
        V[i] = gp_Vec();
        u = (at.U * iEdge.X() + at.V * iEdge.Y()).Magnitude();
        v = 1;
      }
      if (!(u > 1e-14) || !(v > 1e-14)) return false;
      U[i] /= u;
      V[i] /= v;
    }
    if constexpr (Contacts == 3) Scale[6] = 1;
    for (int other = 1; other < Contacts; ++other) {
      const gp_Vec gap = Centre[0] - Centre[other];
      Gap += gap.Magnitude();
      for (int k = 0; k < 3; ++k) {
        double* const row = Rows[3 * other - 3 + k];
        row[0] = U[0].Coord(k + 1);
        row[1] = V[0].Coord(k + 1);
        row[2 * other] = -U[other].Coord(k + 1);
        row[2 * other + 1] = -V[other].Coord(k + 1);
        if constexpr (Contacts == 3) row[6] = Normal[0].Coord(k + 1) - Normal[other].Coord(k + 1);
        row[Size] = -gap.Coord(k + 1);
      }
    }
    return true;
  }
  // How far the centre, between the walls, moves along a direction.
  void FillAlong(const gp_Vec& iDirection, double iDistance) {
    for (int i = 0; i < 2; ++i) {
      Rows[Last][2 * i] = U[i] * iDirection / 2;
      Rows[Last][2 * i + 1] = V[i] * iDirection / 2;
    }
    if constexpr (Contacts == 3) Rows[Last][6] = (Normal[0] + Normal[1]) * iDirection / 2;
    Rows[Last][Size] = iDistance;
  }
};
