/*
 * Checks whether a shell hangs together, lists cells worth reporting, and builds errors that show
 * cells. MakeDiagError puts the cells into a new body in the factory and hangs it on the error as
 * a location; ZorRemoveShownBodies later finds such bodies through the error and removes them from
 * their factories.
 */
#include "topology/ZorBodyQueries.h"

#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

bool CheckBodyShellConnexity(ZorSoftwareConfiguration*, ZorGeoFactory*, const ZorBody* iBody) {
  if (!iBody || iBody->GetNumberOfDomains() != 1 || iBody->GetDimension() != 2) return false;
  const ZorBodyTable& table = iBody->GetTable();
  std::vector<bool> isReached(table.Faces().size(), false);
  std::vector<int> reached{0};
  isReached[0] = true;
  // The list grows while it is walked, hence the index. Faces are neighbours only across an edge:
  // two that share just a vertex leave one unreached, and 1 of 2 gives false.
  for (std::size_t i = 0; i < reached.size(); i++)
    for (const std::int32_t edge : table.EdgesOfFace(reached[i]))
      for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge))
        if (!isReached[static_cast<std::size_t>(use.Face)]) {
          isReached[static_cast<std::size_t>(use.Face)] = true;
          reached.push_back(use.Face);
        }
  return reached.size() == table.Faces().size();
}

void ZorCXTools::GetExpectedCellsForReporting(const ZorBody* iBody, int, ZorListPtr<ZorCell>& oCells) {
  oCells = {};
  if (!iBody) return;
  const ZorBodyTable& table = iBody->GetTable();
  for (ZorFace* face : table.Faces()) oCells.Append(face);
  // Fewer than two uses by faces means a border or a free edge; edges between two faces are left
  // out.
  for (int edge = 0; edge < std::ssize(table.Edges()); edge++)
    if (table.FacesOf(edge).size() < 2) oCells.Append(table.Edges()[static_cast<std::size_t>(edge)]);
}

ZorTopOpInError* MakeDiagError(const char* iKey, ZorGeoFactory* iFactory, const ZorListPtr<ZorCell>& iCells) {
  static constexpr char Catalog[] = "ZorTopologicalOperators";
  // Callers must expect null: without a factory or cells there is nothing to show.
  if (!iFactory || iCells.Size() == 0) return nullptr;
  auto* const diagnosis = new ZorQelDiagnosis(iKey, Catalog);
  diagnosis->SetLocation(ZorTopBuilder(iFactory).CreateBody(iCells), {}, 0);
  auto* const error = new ZorTopOpInError(iKey, Catalog);
  error->SetDiagnosisList(ZorListPtr<ZorQelDiagnosis>(diagnosis), 0);
  return error;
}

void ZorRemoveShownBodies(const ZorError& iError) {
  const auto* const refusal = dynamic_cast<const ZorTopOpInError*>(&iError);
  // Errors of other kinds are left alone.
  if (!refusal) return;
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  refusal->GetDiagnosisList(diagnoses, 1);
  for (const ZorQelDiagnosis* const diagnosis : diagnoses) {
    ZorListPtr<ZorBody> shown, others;
    diagnosis->GetLocation(shown, others, 1);
    shown.Append(others);
    for (ZorBody* const body : shown)
      if (body) body->GetFactory()->Remove(body, 1);
  }
}
