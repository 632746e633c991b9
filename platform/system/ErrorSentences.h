#pragma once

#include <algorithm>
#include <string>
#include <string_view>

// What an error or warning of system/ZorNamedErrors.h says in plain English: what was asked, what is in the way and what to do.
// Empty for other keys.
//
// "%1" stands for the first parameter of the error. What holds parameters stands in brackets, and stays away unless all of them
// are set.
std::string_view FindErrorSentence(std::string_view iKey);

// `iParameter(number)` answers a text, from 1.
template <class Parameter>
std::string RenderErrorSentence(std::string_view iSentence, const Parameter& iParameter) {
  std::string rendered;
  while (!iSentence.empty()) {
    const std::size_t open = std::min(iSentence.find('['), iSentence.size()),
                      close = std::min(iSentence.find(']'), iSentence.size());
    rendered += iSentence.substr(0, open);
    if (open == iSentence.size()) break;
    std::string clause;
    bool isKnown = true;
    for (std::size_t place = open + 1; place < close; place++) {
      if (iSentence[place] != '%') {
        clause += iSentence[place];
        continue;
      }
      const std::string_view text = iParameter(iSentence[++place] - '0');
      isKnown &= text.find_first_not_of(' ') != std::string_view::npos;
      clause += text;
    }
    if (isKnown) rendered += clause;
    iSentence.remove_prefix(std::min(close + 1, iSentence.size()));
  }
  return rendered;
}
