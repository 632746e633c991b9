#pragma once

#include "stream/ZorSoftwareConfiguration.h"
#ifndef ZorBrindleSources  // programs get journals with it; our own sources say that they need them
#include "topology/ZorQelJournal.h"
#endif

class ZorQelJournalList;

// The context of an operator: the configuration that fixes its behaviour, and the journal to fill. Copied freely; copies share
// the configuration. The journal is the caller's.
class ZorPlatformAPI ZorTopData {
 public:
  ZorTopData(ZorSoftwareConfiguration* iConfiguration = nullptr, ZorQelJournalList* iJournal = nullptr)
      : _Configuration(iConfiguration), _Journal(iJournal) {}
  ZorSoftwareConfiguration* GetSoftwareConfiguration() const { return _Configuration; }
  ZorQelJournalList* GetJournal() const { return _Journal; }
  void SetJournal(ZorQelJournalList* iJournal) { _Journal = iJournal; }
  // For operators that run inside others.
  ZorTopData GetSilentCopy() const { return ZorTopData(_Configuration, nullptr); }

 private:
  ZorHandle<ZorSoftwareConfiguration> _Configuration;
  ZorQelJournalList* _Journal;
};
