#pragma once

// What the examples share: parts read from STEP files, and results written into them.

#include <BRep_Builder.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <STEPControl_Reader.hxx>
#include <STEPControl_Writer.hxx>
#include <TopoDS_Compound.hxx>

#include "engine/ZorEngineBridge.h"
#include "topology/ZorBody.h"

inline TopoDS_Shape ReadStep(const char* iFile) {
  Message::DefaultMessenger()->ChangePrinters().Clear();  // the translator's
  STEPControl_Reader reader;
  if (reader.ReadFile(iFile) != IFSelect_RetDone) return {};
  reader.TransferRoots();
  return reader.OneShape();
}

inline bool WriteStep(const ZorListPtrZorBody& iBodies, const char* iFile) {
  Message::DefaultMessenger()->ChangePrinters().Clear();
  BRep_Builder builder;
  TopoDS_Compound all;
  builder.MakeCompound(all);
  for (const ZorBody* body : iBodies) builder.Add(all, ZorGetShapeOfBody(body));
  STEPControl_Writer writer;
  return writer.Transfer(all, STEPControl_AsIs) == IFSelect_RetDone && writer.Write(iFile) == IFSelect_RetDone;
}
