/*
 * Makes the cutting element of a bitangent linear zone init out of a corner init that has been
 * solved beforehand: a disk in one of the corner's planes, whose first domain does the cutting. An
 * unsolved corner makes the build fail, and the replacement constructor works on the same init in
 * the standard way.
 */
#include "AutoFillet/ZorAutoFilletLinearZoneInitFrom3XConstructor.h"

#include "AutoFillet/ZorAutoFilletTritangentZone.h"
#include "build/ZorBodyOfCells.h"
#include "stream/ZorQelVersionLevel.h"

using LinearZoneInitFrom3XConstructor = ZorAutoFilletLinearZoneInitFrom3XConstructor;

void LinearZoneInitFrom3XConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  ZorAutoFilletBitangentLinearZoneInit* const init = GetBitangentInit();
  if (!_CornerInit || !init) return ZorQelnull();
  if (!_CornerInit->IsSolved()) return SetFailure();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  ZorGeoFactory* const factory = context->GetFactory();
  const ZorMathPlane& plane = _CornerInit->GetPlane(_Index);
  ZorTemporary<ZorBody> disk;
  // The first form pairs the point at _Index with the one two places on, modulo 3, so index 0 goes
  // with 2, 1 with 0 and 2 with 1. The second overreaches the ball by half its radius: radius 4
  // gives a disk of radius 6.
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet))
    disk.reset(CreateEndDisk(context, _CornerInit->GetPoint((_Index + 2) % 3), _CornerInit->GetPoint(_Index), plane.GetNormal()));
  else
    disk.reset(ZorCreateCircularBody(factory, _CornerInit->GetBall().Centre,
                                     ZorTemporary<ZorPlane>(factory->CreatePlane(plane)).get(),
                                     1.5 * _CornerInit->GetBall().Radius));
  // Fetched while disk still holds the body, because disk is empty once release() has handed it to
  // the persistent body below.
  ZorDomain* const shell = disk ? disk->GetDomain(1) : nullptr;
  if (!shell) return ZorQelnull();
  FreezeZorBody(disk.get());
  init->SetCuttingElement(Oracle()->PersistentCellFactory()->CreatePersistentBody(context, disk.release(), 1), shell);
  SetBuilt();
}

ZorAutoBaseConstructor* LinearZoneInitFrom3XConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) {
  ZorQelOutput::GetOut() << "[!!] Degrade spherical track in standard track\n";
  auto* const constructor = new ZorAutoFilletBitangentLinearZoneInitConstructor(Oracle());
  constructor->SetBuildableObject(GetBitangentInit());
  return constructor;
}
