/*
 * Holds the expected figures of the shared parts and moves shapes in and out of STEP files through
 * the engine's translator. ReadPart turns a name into a path and leaves the reading to
 * ReadStepFile. Reading and writing both open a translator scope first, which turns leak detection
 * off under the address sanitizer, and then take the printers off the messenger.
 */
#include "support/Models.h"

#include <Interface_Static.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_PrinterOStream.hxx>
#include <STEPControl_Reader.hxx>
#include <STEPControl_Writer.hxx>
#include <cstdlib>
#include <filesystem>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
// The engine's translator never frees its tables.
using TranslatorScope = __lsan::ScopedDisabler;
#else
// The destructor is written out so that a scope object nobody reads doesn't count as an unused
// variable.
struct TranslatorScope {
  ~TranslatorScope() {}
};
#endif

const std::vector<PartModel>& PartModels() {
  static const std::vector<PartModel> models = {
      {"part-1", 113, 314, 202, 1.46431e7, 807327, {-400, -225, 0}, {400, 225, 150}},
      {"part-3", 120, 390, 272, 313109, 353029, {-242.7224, -171.9013, -76.2}, {242.7224, 128.9075, 86.2577}},
      {"part-5", 163, 426, 278, 1.27099e7, 857522, {-263.525, -279.4, -127}, {263.525, 279.4, 355.6}},
      {"part-11", 10, 26, 18, 5129.39, 5474.48, {-31.5, -31.5, -1.5}, {31.5, 31.5, 1.5}},
  };
  return models;
}

TopoDS_Shape ReadPart(const std::string& iName) {
  const char* folder = std::getenv("BRINDLE_MODELS");
  const std::filesystem::path path = std::filesystem::path(folder ? folder : BRINDLE_MODELS) / (iName + ".stp");
  // An absent file and one that the reader rejects both give a null shape.
  return std::filesystem::exists(path) ? ReadStepFile(path.string()) : TopoDS_Shape();
}

// The default messenger is shared by the whole process, so it stays silent after the call.
static void SilenceTranslator() { Message::DefaultMessenger()->RemovePrinters(STANDARD_TYPE(Message_PrinterOStream)); }

TopoDS_Shape ReadStepFile(const std::string& iPath) {
  const TranslatorScope scope;
  SilenceTranslator();
  STEPControl_Reader reader;
  if (reader.ReadFile(iPath.c_str()) != IFSelect_RetDone) return {};
  reader.TransferRoots();
  // Null when no root was transferred, the shape itself for one, a compound for several.
  return reader.OneShape();
}

bool WriteStepFile(const TopoDS_Shape& iShape, const std::string& iPath) {
  const TranslatorScope scope;
  SilenceTranslator();
  STEPControl_Writer writer;
  return writer.Transfer(iShape, STEPControl_AsIs) == IFSelect_RetDone && writer.Write(iPath.c_str()) == IFSelect_RetDone;
}
