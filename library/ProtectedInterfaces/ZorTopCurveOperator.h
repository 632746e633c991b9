#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// Base of every operator that builds a curve body. The virtual operations keep this order.
class ZorBrindleAPI ZorTopCurveOperator : public ZorTopOperator {
 public:
  ZorTopCurveOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ZorTopCurveOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal);
  ~ZorTopCurveOperator() override;

  virtual int SetClosure(int iClosure);
  virtual int SetSupport(ZorBody* iSupport);  // the shell on which the curve is to lie, or null; never owned
  virtual int GetClosure(int& oClosure);
  virtual int GetSupport(ZorBody*& oSupport);

  // Reads what WriteInputTopCurve wrote. The factory comes back null when the record can't be used: the base record is broken,
  // the curve header is of an unknown version, or the support is gone. Closure and support then stay as they were.
  static void LoadInOutput(ZorQelStream& ioStream, ZorGeoFactory*& oFactory, ZorTopData& oTopData, ZorBodyFreezeMode& oFreezeMode,
                           int& oClosure, ZorListPtrZorIQelObject& oFirst, ZorListPtrZorIQelObject& oSecond, ZorBody*& oResult,
                           ZorBody*& oSupport, const ZorListPtrZorIQelObject* iExtra = nullptr);

 protected:
  void RequireDefinitionOfIOObjectsTopCurve();
  void WriteInputTopCurve(ZorQelStream& ioStream);
  void DumpTopCurve(ZorQelOutput& ioOutput);

 private:
  ZorHandle<ZorBody> _Support;
  int _Closure = 0;
};
