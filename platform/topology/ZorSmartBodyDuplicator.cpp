#include "topology/ZorSmartBodyDuplicator.h"

#include "topology/ZorTopBuilder.h"

ZorSmartBodyDuplicator::ZorSmartBodyDuplicator(ZorBody* ioTarget, ZorBody* iSource, ZorTopData* iTopData)
    : _Target(ioTarget), _TopData(iTopData ? *iTopData : ZorTopData()), _Manager(ioTarget->GetFactory()) {
  AddInitialBody(iSource);
}
ZorSmartBodyDuplicator::ZorSmartBodyDuplicator(ZorBody* ioTarget, const ZorListPtr<ZorCell>& iSource, ZorTopData* iTopData)
    : _Target(ioTarget),
      _OwnSource(ZorTopBuilder(iSource[1]->GetFactory()).CreateBody(iSource)),
      _TopData(iTopData ? *iTopData : ZorTopData()),
      _Manager(ioTarget->GetFactory()) {
  AddInitialBody(_OwnSource.get());
}

void ZorSmartBodyDuplicator::KeepGeometry(const ZorBody* iSource) {
  for (const int dimension : {1, 2})
    for (const ZorCell* cell : iSource->GetCells(dimension)) _Manager.Add(cell->GetGeometry(), cell->GetGeometry());
}

void ZorSmartBodyDuplicator::CopyLyingOn(const ZorBody* iSource) const {
  for (const ZorCell* cell : iSource->GetCells()) {
    ZorCell* const copy = GetImage(cell);
    copy->CopySupports(cell);
    for (const ZorHandle<ZorBody>& body : _Sources)
      for (const ZorCellUse& use : cell->GetSupports(body))
        if (const ZorCell* const support = GetImage(use.Cell)) {
          const auto* const contact = dynamic_cast<const ZorGeometry*>(_Manager.ReadImage(use.Geometry));
          copy->AddSupport(support, use.Orientation, contact ? contact : use.Geometry);
        }
  }
}

int ZorSmartBodyDuplicator::Run() {
  const bool isInFactory = _Sources.front()->GetFactory() == _Target->GetFactory();
  for (const ZorHandle<ZorBody>& source : _Sources) {
    if (!_CopiesGeometry && isInFactory) KeepGeometry(source);
    for (int i = 1; i <= source->GetNumberOfDomains(); i++) _Manager.Add(source->GetDomain(i));
  }
  _Manager.Run();
  for (const ZorHandle<ZorBody>& source : _Sources) {
    for (int i = 1; i <= source->GetNumberOfDomains(); i++) _Target->AddDomain(GetImage(source->GetDomain(i)));
    if (_CopiesLyingOn) CopyLyingOn(source);
  }
  _Manager.WriteReport(_TopData.GetJournal(), ZorQelJournal::Creation);
  return 0;
}

ZorCell* ZorSmartBodyDuplicator::GetImage(const ZorCell* iCell) const { return static_cast<ZorCell*>(_Manager.ReadImage(iCell)); }
ZorDomain* ZorSmartBodyDuplicator::GetImage(const ZorDomain* iDomain) const {
  return static_cast<ZorDomain*>(_Manager.ReadImage(iDomain));
}

ZorSmartBodyDuplicator* ZorCreateSmartBodyDuplicator(ZorBody* ioTarget, ZorBody* iSource, ZorTopData* iTopData) {
  return ioTarget && iSource ? new ZorSmartBodyDuplicator(ioTarget, iSource, iTopData) : nullptr;
}
ZorSmartBodyDuplicator* ZorCreateSmartBodyDuplicator(ZorBody* ioTarget, const ZorListPtr<ZorCell>& iSource,
                                                     ZorTopData* iTopData) {
  return ioTarget && iSource.GetOrNull(1) ? new ZorSmartBodyDuplicator(ioTarget, iSource, iTopData) : nullptr;
}
