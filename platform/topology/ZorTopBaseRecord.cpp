#include "stream/ZorRecordFields.h"
#include "topology/ZorModelStream.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopOperator.h"

void ZorQelStream::WriteBodyList(const char* iLabel, const ZorListPtr<ZorBody>& iBodies) {
  std::vector<std::int32_t> tags;
  for (ZorBody* body : iBodies) {
    tags.push_back(body ? static_cast<std::int32_t>(body->GetPersistentTag()) : 0);
    if (body && !_NamedBodies.Locate(body)) _NamedBodies.Append(body);
  }
  WriteLongArray(iLabel, tags);
}

static ZorIQelObject* FindByTag(const ZorGeoFactory* iFactory, std::int32_t iTag) {
  return iFactory ? iFactory->FindObject(static_cast<std::uint32_t>(iTag)) : nullptr;
}

void ZorQelStream::ReadBodyList(const char*, ZorListPtr<ZorBody>& ioBodies) {
  std::vector<std::int32_t> tags;
  if (!ReadTags(tags)) return;
  ioBodies.Empty();
  for (const std::int32_t tag : tags) ioBodies.Append(dynamic_cast<ZorBody*>(FindByTag(_Factory, tag)));
}

// The base record of an operator: one block with what LoadInOutput gives back. Objects stand there by their tags; a model section
// behind them holds the inputs themselves, for a reader that works in another factory.
static constexpr std::int16_t baseRecordVersion = 1;
static constexpr std::int32_t noConfiguration = -1;

namespace {
struct BaseRecord {
  std::int16_t Number = -1;                         // of the version
  std::uint32_t IdentityLow = 0, IdentityHigh = 0;  // of the factory
  std::int32_t Level = noConfiguration;
  bool HasJournal = false;
  std::int32_t FreezeMode = 1;
  std::vector<std::int32_t> First, Second;  // inputs
  std::uint32_t Result = 0;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Number, IdentityLow, IdentityHigh, Level, HasJournal, FreezeMode, First, Second, Result);
  }

  bool IsFrom(const ZorGeoFactory& iFactory) const {
    return iFactory.GetIdentity() == (static_cast<std::uint64_t>(IdentityHigh) << 32 | IdentityLow);
  }
  ZorTopData MakeTopData(ZorQelStream& ioStream) const {
    const auto configuration =
        ZorHandle<ZorSoftwareConfiguration>::Adopt(Level == noConfiguration ? nullptr : new ZorSoftwareConfiguration(Level));
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(HasJournal ? new ZorQelJournalList(configuration) : nullptr);
    ioStream.KeepAlive(journal);
    return ZorTopData(configuration, journal);
  }
};
}  // namespace

static std::vector<std::int32_t> GetTags(const std::vector<ZorHandle<ZorIQelObject>>& iObjects) {
  std::vector<std::int32_t> tags;
  for (const ZorIQelObject* object : iObjects) tags.push_back(static_cast<std::int32_t>(object->GetPersistentTag()));
  return tags;
}

// What the operator declares now; when that is nothing, what its loader has defined.
ZorTopOperator::Inputs ZorTopOperator::CollectInputs() {
  if (_Extension && _Extension->HasNoInputObjects()) return {};
  Inputs defined = std::exchange(_Inputs, {});
  RequireDefinitionOfInputAndOutputObjects();
  const Inputs declared = std::exchange(_Inputs, defined);
  return declared.First.empty() && declared.Second.empty() ? defined : declared;
}

void ZorTopOperator::WriteBaseRecord(ZorQelStream& ioStream) {
  const Inputs inputs = CollectInputs();
  const ZorBody* const result = _Result;
  const std::uint64_t identity = _Factory ? _Factory->GetIdentity() : 0;
  const ZorSoftwareConfiguration* const configuration = _TopData.GetSoftwareConfiguration();
  ioStream.OpenWriteStreamHeader(1);
  ZorWriteFields(ioStream, BaseRecord{.Number = baseRecordVersion,
                                      .IdentityLow = static_cast<std::uint32_t>(identity),
                                      .IdentityHigh = static_cast<std::uint32_t>(identity >> 32),
                                      .Level = configuration ? configuration->GetLevel() : noConfiguration,
                                      .HasJournal = _TopData.GetJournal() != nullptr,
                                      .FreezeMode = _FreezeMode,
                                      .First = GetTags(inputs.First),
                                      .Second = GetTags(inputs.Second),
                                      .Result = result ? result->GetPersistentTag() : 0});
  ZorModelWriter model;
  for (const auto& list : {inputs.First, inputs.Second})
    for (const ZorIQelObject* input : list) {
      if (input->GetFactory() != _Factory) ZorRaiseNotImplemented("record of inputs of another factory");
      model.Add(input);
    }
  model.Write(ioStream);
  ioStream.CloseWriteStreamHeader();
}

static bool FindAll(const ZorGeoFactory* iFactory, const std::vector<std::int32_t>& iTags, ZorListPtr<ZorIQelObject>& oObjects) {
  oObjects.Empty();
  for (const std::int32_t tag : iTags) oObjects.Append(FindByTag(iFactory, tag));
  return !oObjects.Locate(nullptr);
}

void ZorTopOperator::LoadInOutput(ZorQelStream& ioStream, ZorGeoFactory*& oFactory, ZorTopData& oTopData,
                                  ZorBodyFreezeMode& oFreezeMode, ZorListPtr<ZorIQelObject>& oFirst,
                                  ZorListPtr<ZorIQelObject>& oSecond, ZorBody*& oResult, void*) {
  oFactory = nullptr;
  oResult = nullptr;
  ZorGeoFactory* const factory = ioStream.GetFactory();
  ioStream.OpenReadStreamHeader(1);
  BaseRecord record;
  ZorReadFields(ioStream, record);
  try {
    if (!factory) ZorRefuseRecord("no factory to read into");
    if (record.Number != baseRecordVersion) ZorRefuseRecord("unknown version");
    if (!record.IsFrom(*factory)) ZorModelReader(factory).Read(ioStream);
    if (!FindAll(factory, record.First, oFirst) || !FindAll(factory, record.Second, oSecond))
      ZorRefuseRecord("an input is not there");
    oTopData = record.MakeTopData(ioStream);
    oFreezeMode = record.FreezeMode;
    oResult = dynamic_cast<ZorBody*>(factory->FindObject(record.Result));
    oFactory = factory;
  } catch (ZorXHContext& refused) {
    ioStream.SetRefusal(ZorGetRefusal(*refused.Get()).GetText());
  }
  ioStream.CloseReadStreamHeader();
}
