/*
 * Wraps a standard string so that text can be passed, compared and ordered by value; a null
 * pointer becomes empty text, so GetText has a terminated string to give.
 */
#pragma once

#include <string>

#include "system/ZorList.h"

class ZorString {
 public:
  ZorString(const char* iText = "") : _Text(iText ? iText : "") {}
  ZorString(const std::string& iText) : _Text(iText) {}
  const char* GetText() const { return _Text.c_str(); }
  int IsNull() const { return _Text.empty(); }
  friend bool operator==(const ZorString&, const ZorString&) = default;
  friend bool operator<(const ZorString& iFirst, const ZorString& iSecond) { return iFirst._Text < iSecond._Text; }

 private:
  std::string _Text;
};
using ZorUnicodeString = ZorString;
