// Runs the operators of a replay file again and tells whether they still give what they gave when the file was recorded.
//
//   example-replay run.zor
//
// A program records with ZorReplayRecorder::Start("run.zor") before and ZorReplayRecorder::Stop() after the work to look at.
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <sstream>

#include "topology/ZorReplayReader.h"

enum class Outcome { Same, Different, Refused };

static Outcome Replay(ZorReplayReader& ioReader) {
  ZorQelOperator* const replayed = ioReader.GetOperator();
  if (!replayed) {
    std::cout << "refused: " << ioReader.GetRefusal() << "\n";
    return Outcome::Refused;
  }
  try {
    const int code = replayed->Run();
    std::cout << "code " << code << "\n";
  } catch (const std::exception& error) {
    std::cout << error.what() << "\n";
    return ioReader.HasOutput() ? Outcome::Different : Outcome::Same;  // it had failed then too
  }
  std::ostringstream text;
  ZorQelOutput report(&text);
  if (ioReader.CompareOutput(report)) return Outcome::Same;
  std::cout << text.str();
  return Outcome::Different;
}

int main(int iCount, char** iArguments) {
  if (iCount != 2) {
    std::cerr << "usage: " << iArguments[0] << " FILE\n";
    return EXIT_FAILURE;
  }
  std::ifstream file(iArguments[1], std::ios::binary);
  if (!file) {
    std::cerr << iArguments[1] << " can't be read\n";
    return EXIT_FAILURE;
  }
  ZorQelOutput::GetOut().SetStream(nullptr);  // operators would tell every step
  ZorReplayReader reader(file);
  int counts[3] = {};
  while (reader.Next()) {
    std::cout << reader.GetOperatorId() << " : ";
    ++counts[static_cast<int>(Replay(reader))];
  }
  std::cout << counts[0] << " the same, " << counts[1] << " different, " << counts[2] << " refused\n";
  if (reader.IsDamaged()) std::cout << "the file breaks off\n";
  return counts[1] + counts[2] > 0 || reader.IsDamaged() ? EXIT_FAILURE : EXIT_SUCCESS;
}
