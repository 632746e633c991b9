/*
 * Reads a STEP file into one shape and writes bodies back as one compound. A read loads the file's
 * entities first, looks through them for broken references, and translates them only if there are
 * none. Failures come back as a null shape or as false, so callers have to test for them.
 */
#pragma once

// What the examples share: parts read from STEP files, and results written into them.

#include <BRep_Builder.hxx>
#include <Interface_Check.hxx>
#include <Interface_EntityIterator.hxx>
#include <Interface_Graph.hxx>
#include <Interface_InterfaceModel.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <STEPControl_Reader.hxx>
#include <STEPControl_Writer.hxx>
#include <TopoDS_Compound.hxx>
#include <XSControl_WorkSession.hxx>
#include <cstring>

#include "engine/ZorEngineBridge.h"
#include "topology/ZorBody.h"

// Whether shapes refer to something that couldn't be read, such as a misspelt entity. The translator would crash on them.
inline bool HasBrokenShapes(const STEPControl_Reader& iReader) {
  const auto isShape = [](const Handle(Standard_Transient) & entity) {
    // The names are compared by their beginnings, 9 and 10 characters long, so that all geometric
    // and topological entities match.
    const char* const type = entity->DynamicType()->Name();
    return std::strncmp(type, "StepGeom_", 9) == 0 || std::strncmp(type, "StepShape_", 10) == 0;
  };
  const Handle(Interface_InterfaceModel) model = iReader.Model();
  for (int i = 1; i <= model->NbEntities(); i++) {
    const Handle(Standard_Transient) entity = model->Value(i);
    // Both kinds of check are asked, the one of syntax and the one of meaning, as a failure may be
    // recorded in either.
    if (isShape(entity) && (model->Check(i, true)->HasFailed() || model->Check(i, false)->HasFailed())) return true;
    // An entity that couldn't be read may no longer show a shape's type itself, so those that
    // refer to it are looked at instead.
    if (!model->IsErrorEntity(i)) continue;
    for (Interface_EntityIterator user = iReader.WS()->Graph().Sharings(entity); user.More(); user.Next())
      if (isShape(user.Value())) return true;
  }
  return false;
}

inline TopoDS_Shape ReadStep(const char* iFile) {
  Message::DefaultMessenger()->ChangePrinters().Clear();  // the translator's
  STEPControl_Reader reader;
  // The order matters: the model can be checked only once it is loaded, and must be before the
  // transfer below.
  if (reader.ReadFile(iFile) != IFSelect_RetDone || HasBrokenShapes(reader)) return {};
  reader.TransferRoots();
  return reader.OneShape();
}

inline bool WriteStep(const ZorListPtrZorBody& iBodies, const char* iFile) {
  Message::DefaultMessenger()->ChangePrinters().Clear();
  BRep_Builder builder;
  TopoDS_Compound all;
  // The compound has to be made before anything can be added to it.
  builder.MakeCompound(all);
  for (const ZorBody* body : iBodies) builder.Add(all, ZorGetShapeOfBody(body));
  STEPControl_Writer writer;
  // Nothing is written when the transfer fails.
  return writer.Transfer(all, STEPControl_AsIs) == IFSelect_RetDone && writer.Write(iFile) == IFSelect_RetDone;
}
