/*
 * Checks which inputs the creation functions of the distance operator accept, which they answer
 * with null and which raise an error. Check and CheckInTwo take function pointers, so one list of
 * calls serves bodies, cells and domains and both the plain and the Light functions. Get picks the
 * matching piece out of a box, which lets the same few boxes stand in for all three types. With
 * skill 0 the operator comes back with its distance ready, while skill 1 leaves the run, and for
 * bodies even the choice of what to measure, to the caller.
 */
#include "Fixture.h"
#include "ZorDistanceBodyBody2.h"

namespace {

using Operator = ZorDistanceBodyBody;
using Type = Operator::ZorDistanceType;
using Mode = Operator::ZorDistanceMode;
using Motion = ZorMathTransformation;

// Spelling out the signature lets a test pass the bare name of an overloaded function: the
// compiler picks the overload that fits this pointer type for the given T.
template <class T>
using Create = Operator* (*)(ZorGeoFactory*, ZorTopData*, T*, T*, Type, Mode, ZorSkillValue);
template <class T>
using CreateTyped2 = ZorDistanceBodyBody2* (*)(ZorTopData*, ZorGeoFactory*, T*, const Motion&, ZorGeoFactory*, T*, const Motion&,
                                               Type, Mode, ZorSkillValue);
// Lacks the type and mode of CreateTyped2, so handing the same name to CheckInTwo twice selects
// two different overloads.
template <class T>
using Create2 = ZorDistanceBodyBody2* (*)(ZorTopData*, ZorGeoFactory*, T*, const Motion&, ZorGeoFactory*, T*, const Motion&,
                                          ZorSkillValue);

// Boxes 5 apart, in one factory and in two.
class DistanceCreation : public Distance {
 protected:
  template <class T>
  static T* Get(ZorBody* iBody) {
    // The branches for other types are discarded at compile time. With a plain if they would all
    // have to compile, and a ZorBody* can't be returned as a ZorCell*.
    if constexpr (std::is_same_v<T, ZorBody>) return iBody;
    if constexpr (std::is_same_v<T, ZorDomain>) return iBody->GetDomain(1);
    if constexpr (std::is_same_v<T, ZorCell>) return iBody->GetCells(3)[1];
  }

  template <class T>
  void Check(Create<T> iCreate) {
    // The text includes T, which tells the body, cell and domain runs apart when a check fails.
    SCOPED_TRACE(__PRETTY_FUNCTION__);
    T *const one = Get<T>(Box), *const other = Get<T>(Neighbour);
    const auto create = [&](ZorGeoFactory* factory, ZorTopData* data, T* first, T* second, int skill) {
      return std::unique_ptr<Operator>(iCreate(factory, data, first, second, Operator::Minimum, Operator::General, skill));
    };
    // Box ends at x = 10 and Neighbour begins at x = 15, hence 5. No Run is called, since creation
    // with skill 0 has already measured.
    const auto distance = create(Factory.get(), &Data, one, other, 0);
    ASSERT_TRUE(distance);
    EXPECT_NEAR(distance->GetDistance(), 5, 1e-9);
    // A missing factory, missing data or the same object on both sides is refused whether or not
    // the operator would run at once.
    for (const int skill : {0, 1}) {
      EXPECT_FALSE(create(nullptr, &Data, one, other, skill));
      EXPECT_FALSE(create(Factory.get(), nullptr, one, other, skill));
      EXPECT_FALSE(create(Factory.get(), &Data, one, one, skill));
    }
    // One missing object is an error of the caller with skill 0, where there would be nothing to
    // measure against.
    EXPECT_FALSE(create(Factory.get(), &Data, one, nullptr, 0));
    EXPECT_FALSE(create(Factory.get(), &Data, nullptr, other, 0));
    // Bodies may come later, as target cells.
    EXPECT_EQ(create(Factory.get(), &Data, nullptr, nullptr, 1) != nullptr, (std::is_same_v<T, ZorBody>));
    // Empty has no domain or cell that Get could return, so this case exists for bodies alone. It
    // passes the checks of the arguments and fails in the run inside the creation.
    if constexpr (std::is_same_v<T, ZorBody>)
      ExpectError([&] { create(Factory.get(), &Data, one, Empty, 0); }, "ZorDistanceBodyBodyImpl");
  }

  template <class T>
  void CheckInTwo(CreateTyped2<T> iTyped, Create2<T> iPlain) {
    SCOPED_TRACE(__PRETTY_FUNCTION__);
    // Stranger has the same coordinates as Box, and Away alone moves it to x = 15. A creation
    // function that ignored the motion would find 0 instead of 5.
    T *const one = Get<T>(Box), *const other = Get<T>(Stranger);
    const auto create = [&](ZorTopData* data, ZorGeoFactory* first, T* near, ZorGeoFactory* second, T* far, int skill,
                            bool typed) {
      return std::unique_ptr<ZorDistanceBodyBody2>(
          typed ? iTyped(data, first, near, {}, second, far, Away, Operator::Minimum, Operator::General, skill)
                : iPlain(data, first, near, {}, second, far, Away, skill));
    };
    ZorGeoFactory *const here = Factory.get(), *const there = Elsewhere.get();
    for (const bool typed : {true, false}) {
      const auto distance = create(&Data, here, one, there, other, 0, typed);
      ASSERT_TRUE(distance);
      EXPECT_NEAR(distance->GetDistance(), 5, 1e-9);
      for (const int skill : {0, 1}) {
        EXPECT_FALSE(create(nullptr, here, one, there, other, skill, typed));
        EXPECT_FALSE(create(&Data, nullptr, one, there, other, skill, typed));
        EXPECT_FALSE(create(&Data, here, one, nullptr, other, skill, typed));
        // Two bodies in one factory are refused here, as is the first object given again for the
        // second side in the next call.
        EXPECT_FALSE(create(&Data, here, one, here, other, skill, typed));
        EXPECT_FALSE(create(&Data, here, one, there, one, skill, typed));
      }
      EXPECT_FALSE(create(&Data, here, nullptr, there, other, 0, typed));
      EXPECT_FALSE(create(&Data, here, one, there, nullptr, 0, typed));
      EXPECT_EQ(create(&Data, here, nullptr, there, nullptr, 1, typed) != nullptr, (std::is_same_v<T, ZorBody>));
      if constexpr (std::is_same_v<T, ZorBody>)
        ExpectError([&] { create(&Data, here, Empty, there, other, 0, typed); }, "ZorDistanceBodyBody2Impl");
    }
  }

  // What fails while it is created tells so and raises on.
  template <class Action>
  void ExpectError(const Action& iAction, const std::string& iClass) {
    // Has to exist before the action runs, or the message would be written before anyone collects
    // it.
    const CapturedOutput output;
    // ErrorOf gives an empty string when nothing is raised, so this also fails if the error is
    // swallowed after the message.
    EXPECT_EQ(ErrorOf(iAction), "TopOpInInvalidDimension");
    EXPECT_NE(output.Get().find("DistOpe: Exception occurred in (1) " + iClass + "::Run()\n"), std::string::npos);
  }

  // Declared before Stranger because members are initialized in this order and Stranger is built
  // in this factory.
  const TestFactory Elsewhere = MakeFactory();
  ZorBody* const Empty = Factory->CreateBody();
  ZorBody* const Box = BodyOf(MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorBody* const Neighbour = BodyOf(MakeBox({15, 0, 0}, {20, 10, 10}));
  ZorBody* const Stranger = ZorCreateBodyFromShape(Elsewhere.get(), MakeBox({0, 0, 0}, {10, 10, 10}));
  const Motion Away{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {15, 0, 0}};
};

}  // namespace

TEST_F(DistanceCreation, EachFunctionMeasuresAndRefusesTheSameInputs) {
  Check<ZorBody>(ZorCreateDistanceBodyBody);
  Check<ZorCell>(ZorCreateDistanceBodyBody);
  Check<ZorDomain>(ZorCreateDistanceBodyBody);
  Check<ZorBody>(ZorCreateDistanceBodyBodyLight);
  Check<ZorCell>(ZorCreateDistanceBodyBodyLight);
  Check<ZorDomain>(ZorCreateDistanceBodyBodyLight);
  CheckInTwo<ZorBody>(ZorCreateDistanceBodyBody2, ZorCreateDistanceBodyBody2);
  CheckInTwo<ZorCell>(ZorCreateDistanceBodyBody2, ZorCreateDistanceBodyBody2);
  CheckInTwo<ZorDomain>(ZorCreateDistanceBodyBody2, ZorCreateDistanceBodyBody2);
  CheckInTwo<ZorBody>(ZorCreateDistanceBodyBody2Light, ZorCreateDistanceBodyBody2Light);
  CheckInTwo<ZorCell>(ZorCreateDistanceBodyBody2Light, ZorCreateDistanceBodyBody2Light);
  CheckInTwo<ZorDomain>(ZorCreateDistanceBodyBody2Light, ZorCreateDistanceBodyBody2Light);
}

TEST_F(DistanceCreation, TwoBodiesAloneMakeADeviationThatHasNotRun) {
  // The casts choose the overload without type, mode and skill. From the bare names the compiler
  // couldn't deduce a type for the list.
  for (const auto create :
       {static_cast<Operator* (*)(ZorGeoFactory*, ZorTopData*, ZorBody*, ZorBody*)>(ZorCreateDistanceBodyBody),
        static_cast<Operator* (*)(ZorGeoFactory*, ZorTopData*, ZorBody*, ZorBody*)>(ZorCreateDistanceBodyBodyLight)}) {
    const std::unique_ptr<Operator> distance(create(Factory.get(), &Data, Box, Neighbour));
    ASSERT_TRUE(distance);
    EXPECT_EQ(distance->GetDistanceType(), Operator::Deviation);
    EXPECT_EQ(distance->GetDistanceMode(), Operator::Perpendicular);
    // A distance above the model size is how an operator shows that it has no result yet.
    EXPECT_GT(distance->GetDistance(), Factory->GetModelSize());
    EXPECT_FALSE(create(nullptr, &Data, Box, Neighbour));
    EXPECT_FALSE(create(Factory.get(), nullptr, Box, Neighbour));
    EXPECT_FALSE(create(Factory.get(), &Data, Box, Box));
    EXPECT_FALSE(create(Factory.get(), &Data, nullptr, Neighbour));
    EXPECT_FALSE(create(Factory.get(), &Data, Box, nullptr));
  }
}
