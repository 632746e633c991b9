/*
 * Checks the error classes over their whole life: how a message is made from a compiled table,
 * from the list of named errors or, failing both, from the key; what a clone keeps; and who frees
 * an error that is thrown. Throw wraps the error in a ZorXHContext, which owns it until the last
 * copy ends or Take removes it. TableError stands for an error class of another library, and
 * CountedError makes leaks and early deletions visible through its count of living objects.
 */
#include "system/ZorError.h"

#include <gtest/gtest.h>

#include <fstream>
#include <regex>
#include <stdexcept>

#include "system/ZorMetaClass.h"
#include "system/ZorNamedErrors.h"

namespace {

// An error with a compiled table, defined outside the platform's library like those of the libraries above it.
const ZorErrDsc errorTable[] = {
    {0x30001, "Two", {"Wrong.", 1, {0x86}}, {"The  body of .", 5, {0x84, 0x31, 0x89, 0x32, 0x81}}},
    {0x30002, "Mixed", {"Odd.", 1, {0x84}}, {"Sign  in ", 4, {0x85, 0x11, 0x84, 0x31}}},
};
class TableError : public ZorQelInputError {
  ZorDeclareClass;
  using ZorQelInputError::ZorQelInputError;
  // Has to be overridden in each class, or a clone would lose its type and with it the table.
  ZorError* CloneSelf() const override { return new TableError(*this); }
  void GetErrorTable(unsigned* oCount, const ZorErrDsc** oTable) const override {
    *oCount = 2;
    *oTable = errorTable;
  }
};
ZorImplementClass(TableError, 1, ZorQelInputError, "ZorNull")

    // Counts the errors that are alive.
    class CountedError : public ZorTopOpInError {
 public:
  CountedError() : ZorTopOpInError(7u) { ++alive; }
  ~CountedError() override { --alive; }
  static inline int alive = 0;
};

// Adopts the new error's first reference, so the error is freed with the handle.
template <class Error, class... Arguments>
ZorHandle<Error> Make(Arguments... iArguments) {
  return ZorHandle<Error>::Adopt(new Error(iArguments...));
}

}  // namespace

TEST(Error, RendersCompiledMessages) {
  const char* const texts[] = {"flat", "revolution"};
  const int numbers[] = {-1, 5};
  struct Case {
    unsigned Id;
    int Texts, Numbers;
    const char* Message;
  };
  const Case cases[] = {
      {0x30001, 2, 0, "The flat body of revolution."},
      {0x30001, 1, 0, "The flat body of ."},
      {0x30001, 0, 2, "The -1 body of 5."},  // numbers fill places for texts
      {0x30002, 1, 1, "Sign -1 in flat"},
      {0x30002, 1, 0, "Sign flat in flat"},
  };
  // Texts are given first, then numbers, and a count of 0 leaves those already set alone. The last
  // two cases differ in the number only: with it the first place shows -1, without it the text
  // fills both places.
  for (const Case& test : cases) {
    const auto error = Make<TableError>(test.Id);
    error->SetParameters(test.Texts, texts);
    error->SetParameters(test.Numbers, numbers);
    EXPECT_STREQ(error->GetMessage().GetText(), test.Message);
  }
  EXPECT_STREQ(Make<TableError>(0x30001u)->GetShortMessage().GetText(), "Wrong.");
  // The key was not given; it comes from the table through the number.
  EXPECT_STREQ(Make<TableError>(0x30002u)->GetMsgId(), "Mixed");
}

TEST(Error, KeepsItsKeyWhenTheTableDoesNotKnowIt) {
  // The table has no entry 9, so the key and catalog given here stay, and the message is the key
  // followed by the parameters.
  const auto error = Make<TableError>(9u, "SomeKey", "SomeCatalog");
  const char* const texts[] = {"12 mm", "wire"};
  error->SetParameters(2, texts);
  EXPECT_STREQ(error->GetMsgId(), "SomeKey");
  EXPECT_STREQ(error->GetCatalog(), "SomeCatalog");
  EXPECT_STREQ(error->GetMessage().GetText(), "SomeKey: 12 mm, wire");
}

TEST(Error, OfTheListSpeaksInSentences) {
  std::ifstream list(BRINDLE_NAMED_ERRORS);
  // Matches entries such as {6005, "SomeKey"} and captures the key. Each line is searched once, so
  // the list needs one entry to a line.
  const std::regex entry("\\{\\d+, \"(\\w+)\"\\}");
  int count = 0;
  std::smatch found;
  for (std::string line; std::getline(list, line);) {
    if (!std::regex_search(line, found, entry)) continue;
    count++;
    const std::string key = found[1], message = Make<ZorTopOpInError>(key.c_str(), "ZorBrindle")->GetMessage().GetText();
    // A capital first, at least one space, a full stop last, and no bracket or percent sign that a
    // place left unfilled would show.
    EXPECT_TRUE(std::regex_match(message, std::regex("[A-Z][^\\[\\]%]* [^\\[\\]%]*\\."))) << key << ": " << message;
    // A message that holds its own key has no sentence and fell back to the key.
    EXPECT_EQ(message.find(key), std::string::npos);
    EXPECT_STREQ(Make<ZorQelDiagnosis>(key.c_str(), "ZorBrindle")->GetMessage().GetText(), message.c_str());
  }
  // Without this the test would pass with no entry checked if the file were not found or its
  // layout changed.
  EXPECT_GT(count, 150);
}

TEST(Error, SentencesHoldFiguresWhereThereAreAny) {
  const ZorNamedError& big = ZorErrors::TopOpInAutoFilletTooBigInputRadius_6126;
  const auto error = Make<ZorTopOpInError>(big.Id, big.Key, big.Catalog);
  EXPECT_STREQ(error->GetMessage().GetText(), "No fillet fits: the radius is too big for this part. Try a smaller one.");
  error->SetParameters({30});
  EXPECT_STREQ(error->GetMessage().GetText(), "No fillet of 30 mm fits: the radius is too big for this part. Try a smaller one.");
  // The short message leaves the figure out even though it is set.
  EXPECT_STREQ(error->GetShortMessage().GetText(), "No fillet fits: the radius is too big for this part. Try a smaller one.");
  // A clause needs all its figures, and a blank is none.
  const ZorNamedError& beside = ZorErrors::TopOpInPtNotLyingOnShell_ERR_7042;
  const auto point = Make<ZorTopOpInError>(beside.Id, beside.Key, beside.Catalog);
  const char* const texts[] = {"1", "2.5", " "};
  // The third text is blank, so the whole clause with the place is dropped, including the usable
  // 2.5.
  point->SetParameters(3, texts);
  EXPECT_EQ(std::string(point->GetMessage().GetText()).find("2.5"), std::string::npos);
  point->SetParameters({1, 2.5, -3});
  EXPECT_NE(std::string(point->GetMessage().GetText()).find("at (1, 2.5, -3) "), std::string::npos);
}

TEST(Error, TellsNoFolder) {
  const auto error = Make<ZorTopOpInError>(ZorErrors::TopOpInNull.Id, ZorErrors::TopOpInNull.Key);
  EXPECT_STREQ(error->Setup("/home/somebody/build/Source.cpp", 42)->GetFile(), "Source.cpp");
}

// A number at the end of the key is taken as it stands. The 3 inside TopOpIn3DCurve is not: its
// number is 22. A key that yields none gives 0.
TEST(Error, TakesItsNumberFromTheKey) {
  const std::pair<const char*, unsigned> cases[] = {
      {"TopOpInLineTooSmallLength_ERR_6005", 6005}, {"TopOpIntAllGeo", 19}, {"TopOpIn3DCurve", 22}, {"NoNumber", 0}, {"", 0}};
  for (const auto& [key, id] : cases) EXPECT_EQ(Make<ZorTopOpInError>(key, "ZorBrindle")->GetId(), id) << key;
}

TEST(Error, CloneOutlivesTheOriginalWithAllItHolds) {
  ZorHandle<ZorError> clone;
  {
    const auto error = Make<ZorTopOpInError>("Key_ERR_12", "ZorBrindle");
    const char* const text = "part";
    error->SetParameters(1, &text);
    error->Setup("Source.cpp", 42);
    error->SetDiagnosisList(new ZorQelDiagnosis("Blamed", "ZorBrindle"), 0);
    // The 1 adds this diagnosis to the first one instead of replacing it, so the clone has two.
    error->SetDiagnosisList(new ZorQelDiagnosis("BlamedToo", "ZorBrindle"), 1);
    // The original is released at the end of this block; what the clone holds must not depend on
    // it.
    clone = ZorHandle<ZorError>::Adopt(error->CloneSelf());
  }
  EXPECT_STREQ(clone->IsA(), "ZorTopOpInError");
  EXPECT_EQ(clone->GetId(), 12u);
  // Parameters are counted from 1, as are the entries of the list below.
  EXPECT_EQ(clone->GetParameter(1), "part");
  EXPECT_STREQ(clone->GetFile(), "Source.cpp");
  EXPECT_EQ(clone->GetLine(), 42);
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  dynamic_cast<ZorTopOpInError&>(*clone).GetDiagnosisList(diagnoses, 1);
  ASSERT_EQ(diagnoses.Size(), 2);
  EXPECT_STREQ(diagnoses[2]->GetMsgId(), "BlamedToo");
}

TEST(Error, IsFreedOnEveryWayOutOfABlock) {
  try {  // swallowed
    (new CountedError)->Throw("", 1);
  } catch (ZorXHContext&) {
  }
  EXPECT_EQ(CountedError::alive, 0);

  try {  // raised on, copied on the way
    try {
      (new CountedError)->Throw("", 1);
    } catch (ZorXHContext& caught) {
      // The copy shares the error. Its end, on leaving this handler, must not free what the
      // rethrow carries further.
      const ZorXHContext copy = caught;
      throw;
    }
  } catch (ZorXHContext& caught) {
    EXPECT_EQ(caught.Get()->GetId(), 7u);
    EXPECT_EQ(CountedError::alive, 1);
  }
  EXPECT_EQ(CountedError::alive, 0);

  ZorError* held = nullptr;  // kept beyond its block and raised again with a new place
  try {
    (new CountedError)->Throw("", 1);
  } catch (ZorXHContext& caught) {
    // Take moves the ownership out of the context. The error then survives its block, and whoever
    // holds it must release it or throw it again.
    held = caught.Take();
  }
  ASSERT_EQ(CountedError::alive, 1);
  try {
    // Throws the same object with a new line number and hands the ownership back to a context,
    // which frees it below.
    held->Throw("", 2);
  } catch (ZorXHContext& caught) {
    EXPECT_EQ(caught.Get(), held);
    EXPECT_EQ(caught.Get()->GetLine(), 2);
  }
  EXPECT_EQ(CountedError::alive, 0);
}

TEST(Error, OfAnotherLibraryIsCaughtByItsClass) {
  try {
    // Key and catalog may be null here, since the table of TableError supplies the message by
    // number. The remaining arguments become its parameters.
    ZorRaise<TableError>(ZorNamedError{0x30001, nullptr, nullptr}, "flat", "revolution");
  } catch (ZorXHContext& caught) {
    EXPECT_TRUE(dynamic_cast<TableError*>(caught.Get()));
    EXPECT_TRUE(dynamic_cast<ZorQelInputError*>(caught.Get()));
    EXPECT_FALSE(dynamic_cast<ZorQelInternalError*>(caught.Get()));
    EXPECT_TRUE(caught.Get()->IsAKindOf("ZorQelInputError"));
    EXPECT_NE(std::string(caught.what()).find("TableError: The flat body of revolution."), std::string::npos);
  }
}

TEST(Error, OfTheGeometryBecomesOneOfTheOperators) {
  ZorError* geometric = new ZorGeoOpeInputError(0x20005, "TooCurved", "Geometry");
  const int number = 3;
  geometric->SetParameters(1, &number);
  const auto converted = ZorHandle<ZorError>::Adopt(ZorTopOpErrorConverter(geometric));
  EXPECT_TRUE(converted->IsAKindOf("ZorTopOpInError"));
  EXPECT_EQ(converted->GetId(), 0x20005u);
  EXPECT_STREQ(converted->GetMessage().GetText(), "TooCurved: 3");

  const auto other = Make<TableError>(0x30001u);
  // An error that is not of the geometry comes back as the same object, not as a copy.
  EXPECT_EQ(ZorTopOpErrorConverter(other), other);
}

TEST(Error, FatalAssertionsPassTheBlocksOfTheErrorFamily) {
  const ZorListVal<int> empty;
  const auto guarded = [&] {
    try {
      return empty[1];
    } catch (ZorXHContext&) {
      return 0;
    }
  };
  // The index is out of range and raises a std::logic_error. The handler for ZorXHContext does not
  // match it, so it leaves guarded instead of turning into 0.
  EXPECT_THROW(guarded(), std::logic_error);
}
