/*
 * Puts the state of a constraint computation into the model so that it can be looked at: bodies
 * for border wires, link edges and final wires, values on vertices, and short lines.
 * ZorhvoShowConstraints walks the context's collections and hands cells or wires to one of the two
 * Show functions. The bodies are made whatever the debug mode is; only their names depend on it.
 */
#include "ZorhvoVisualDebug.h"

#include "ZorHybridVariableOffset/ZorhvoDebugValueAttr.h"
#include "ZorhvoLinkCells.h"
#include "ZorhvoUtil.h"

static void Show(const ZorhvoContext& iContext, const ZorListPtrZorCell& iCells, const char* iName, int iNumber = 0) {
  if (iCells.Size() > 0) ZorhvoUtil::NameBody(iContext, ZorhvoUtil::CreateBody(iContext, iCells), iName, iNumber);
}

static void PutValue(ZorVertex* ioVertex, double iValue) {
  if (!ioVertex) return;
  auto* const attribute = new ZorhvoDebugValueAttr(iValue, 2);
  attribute->PutColor(232, 151, 182);
  ioVertex->PutAttribute(attribute);
  // Drops the reference from the creation, so that the attribute lives on through the vertex
  // alone.
  attribute->Release();
}

// Between smooth zones it ends with their numbers.
static void Show(const ZorhvoConstraintsComputerContext& iContext, const ZorhvoFinalWire& iWire, const std::string& iName) {
  // The name goes to a new body, not to the wire's own. The vertices are shared, however, so the
  // values below land on those of the wire itself.
  ZorBody* const body = ZorhvoUtil::ShareBody(iContext, iWire.GetBody());
  ZorhvoUtil::NameBody(iContext, body, iName.c_str());
  const std::array<ZorVertex*, 2> ends = ZorhvoUtil::GetEnds(body);
  if (!iContext.IsClassical()) {
    for (const std::size_t i : {0, 1}) PutValue(ends[i], iWire.SubSet.GetSmoothZones()[i]);
  } else if (iWire.IsAlive) {
    const ZorhvoConstraintWire constraint = iWire.GetConstraintWire();
    PutValue(ends[0], constraint.First);
    PutValue(ends[1], constraint.Last);
    for (const auto& [line, value] : constraint.Lines) {
      constexpr double length = 10;
      ZorGeoFactory* const factory = iContext.GetFactory();
      factory->CreateLine(factory->CreatePoint(line.GetOrigin()),
                          factory->CreatePoint(line.GetOrigin() + line.GetDirection() * length));
    }
  }
}

void ZorhvoShowConstraints(const ZorhvoConstraintsComputerContext& iContext) {
  for (const ZorhvoBorderWire* wire : iContext.BorderWires.NewestFirst())
    Show(iContext, wire->GetEdges(), "BorderWire", wire->GetNumber());

  ZorListPtrZorCell assembled, laid;
  // Link edges without border edges are shown as laid down, the rest as assembled.
  for (const ZorhvoLinkEdge* edge : iContext.LinkEdges.NewestFirst())
    (edge->BorderEdges.empty() ? laid : assembled).Append(edge->GetCell());
  Show(iContext, assembled, "LinkAssembleBody");
  Show(iContext, laid, "LinkLayDownBody");

  for (const ZorhvoLinkEdgeSubSet* subSet : iContext.SubSets.NewestFirst()) {
    // Starts again for each subset: the second wire of subset 3 is called "WireFSet#3.2".
    int number = 0;
    for (const ZorhvoFinalWire* wire : subSet->GetFinalWires())
      Show(iContext, *wire, "WireFSet#" + std::to_string(subSet->GetNumber()) + "." + std::to_string(++number));
  }
}
