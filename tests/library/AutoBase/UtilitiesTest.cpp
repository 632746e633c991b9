#include "AutoBase/ZorAutoBaseUtilities.h"

#include <gtest/gtest.h>

#include "geometry/ZorQelAttribute.h"
#include "support/Bodies.h"
#include "support/Solids.h"
#include "topology/ZorTopTools.h"

namespace {

class Mark : public ZorQelAttribute {
 public:
  static ZorQelAttrId Id;
  static ZorQelAttributeDef Definition;
  const ZorQelAttrId& GetQelAttrId() const override { return Id; }
  ZorQelAttributeDef& GetAttributeDef() const override { return Definition; }
};
ZorQelAttrId Mark::Id;
ZorQelAttributeDef Mark::Definition;

class Utilities : public testing::Test {
 protected:
  TestFactory Factory = MakeFactory();
  ZorAutoBaseThreadContext Context{Factory.get()};
  ZorTopOracle Oracle{nullptr, ZorGetTolerance(Factory.get()), &Context, nullptr};
  ZorAutoBaseUtilities Asked{&Oracle, &Context};
};

TEST_F(Utilities, ABodyOfFacesHoldsTheVeryCells) {
  ZorBody* const box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3));
  const ZorListPtrZorCell faces = box->GetCells(2);
  ZorListPtrZorCell corner;
  for (const int i : {1, 3, 5}) corner.Append(faces[i]);
  ZorRawCollint orientations;
  for (const int orientation : {1, -1, 1}) orientations.Append(orientation);
  ZorListPtr<ZorDomain> domains;
  ZorBody* const body = Asked.CreateBodyFromCellPack(corner, &orientations, &domains);
  ASSERT_NE(body, nullptr);
  ASSERT_EQ(domains.Size(), 1);
  EXPECT_EQ(body->GetNumberOfDomains(), 1);
  for (int i = 1; i <= 3; ++i) {
    short orientation = 0;
    EXPECT_EQ(ZorTopTools::GetShell(body, corner[i], &orientation), domains[1]);
    EXPECT_EQ(orientation, orientations[i]);
  }
  orientations.RemoveAt(1);
  EXPECT_EQ(Asked.CreateBodyFromCellPack(corner, &orientations), nullptr);
}

TEST_F(Utilities, ReleasedCellsLoseMarkAndReference) {
  ZorQelAttributeDef definition;
  Mark::Id.SecureInit("AutoBaseTestMark", "NoAppDef", ZorQelAttribute::_UAID, 1, nullptr, 0, definition);
  ZorBody* const box = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(1, 2, 3));
  ZorListPtrZorCell faces = box->GetCells(2);
  const unsigned before = faces[1]->GetReferenceCount();
  auto* const mark = new Mark;
  faces[1]->PutAttribute(mark);
  mark->Release();
  faces[1]->AddRef();
  faces.Append(nullptr);
  faces.Append(faces[1]);  // listed twice, released once
  Asked.ReleaseAttribute(faces, Mark::Id);
  EXPECT_EQ(faces[1]->GetAttribute(Mark::Id), nullptr);
  EXPECT_EQ(faces[1]->GetReferenceCount(), before);
}

}  // namespace
