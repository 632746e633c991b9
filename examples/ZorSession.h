#pragma once

// What most programs write again, in one header: STEP files, a factory that closes itself, the newest behaviour, silent output, a
// bar on long runs that Ctrl-C stops, the largest face, radii of edges, and the faces that an error or a warning blames.
//
//   int main() {
//     return ZorRunSession([](ZorSession& session) {
//       ZorBody* const part = session.Read("part.stp");
//       ...  make an operator with session.Factory() and session.Data(), then session.Run(*it)
//       session.Write(it->GetResult(), "result.stp");
//     });
//   }

#include <unistd.h>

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
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <stdexcept>
#include <string>
#include <vector>

#include "engine/ZorEngineBridge.h"
#include "round/ZorDynFillet.h"
#include "stream/ZorQelOutput.h"
#include "stream/ZorQelProgressBar.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopOperator.h"

// --- STEP files

// Whether shapes refer to something that couldn't be read, such as a misspelt entity. The translator would crash on them.
inline bool ZorHasBrokenShapes(const STEPControl_Reader& iReader) {
  const auto isShape = [](const Handle(Standard_Transient) & entity) {
    const char* const type = entity->DynamicType()->Name();
    return std::strncmp(type, "StepGeom_", 9) == 0 || std::strncmp(type, "StepShape_", 10) == 0;
  };
  const Handle(Interface_InterfaceModel) model = iReader.Model();
  for (int i = 1; i <= model->NbEntities(); i++) {
    const Handle(Standard_Transient) entity = model->Value(i);
    if (isShape(entity) && (model->Check(i, true)->HasFailed() || model->Check(i, false)->HasFailed())) return true;
    if (!model->IsErrorEntity(i)) continue;
    for (Interface_EntityIterator user = iReader.WS()->Graph().Sharings(entity); user.More(); user.Next())
      if (isShape(user.Value())) return true;
  }
  return false;
}

// Null when the file can't be read.
inline TopoDS_Shape ZorReadStep(const char* iFile) {
  Message::DefaultMessenger()->ChangePrinters().Clear();  // the translator's
  STEPControl_Reader reader;
  if (reader.ReadFile(iFile) != IFSelect_RetDone || ZorHasBrokenShapes(reader)) return {};
  reader.TransferRoots();
  return reader.OneShape();
}

inline bool ZorWriteStep(const ZorListPtrZorBody& iBodies, const char* iFile) {
  Message::DefaultMessenger()->ChangePrinters().Clear();
  BRep_Builder builder;
  TopoDS_Compound all;
  builder.MakeCompound(all);
  for (const ZorBody* body : iBodies) builder.Add(all, ZorGetShapeOfBody(body));
  STEPControl_Writer writer;
  return writer.Transfer(all, STEPControl_AsIs) == IFSelect_RetDone && writer.Write(iFile) == IFSelect_RetDone;
}

// --- Errors and warnings

inline ZorListPtrZorFace ZorGetBlamedFaces(const ZorError& iError) {
  ZorListPtrZorFace faces;
  const auto* const error = dynamic_cast<const ZorTopOpInError*>(&iError);
  if (!error) return faces;
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  error->GetDiagnosisList(diagnoses, 1);
  for (const ZorQelDiagnosis* diagnosis : diagnoses) {
    ZorListPtrZorBody bodies, others;
    diagnosis->GetLocation(bodies, others, 1);
    for (const ZorBody* body : bodies)
      for (ZorFace* face : body->GetCells<ZorFace>())
        if (!faces.Locate(face)) faces.Append(face);
  }
  return faces;
}

// What it says, and a point of each face that it blames, up to ten.
inline void ZorPrintError(const ZorError& iError) {
  std::printf("%s\n", iError.GetMessage().GetText());
  const ZorListPtrZorFace faces = ZorGetBlamedFaces(iError);
  for (int i = 1; i <= faces.Size() && i <= 10; i++) {
    const ZorMathPoint point = faces[i]->GetSurface()->EvalPoint(faces[i]->GetInsideParam());
    std::printf("  the face at (%.2f %.2f %.2f)\n", point.X, point.Y, point.Z);
  }
  if (faces.Size() > 10) std::printf("  and %d more\n", faces.Size() - 10);
}

// --- Faces

// Null when there is none.
inline ZorFace* ZorFindLargestFace(const ZorBody* iBody, bool iIsFlat = false) {
  ZorFace* largest = nullptr;
  for (ZorFace* face : iBody->GetCells<ZorFace>())
    if ((!iIsFlat || face->GetSurface()->GetTypeCode() == ZorType::Plane) && (!largest || face->GetArea() > largest->GetArea()))
      largest = face;
  return largest;
}

// --- Radii of edges

// Each call of `Add` rounds a chain of edges; more that continue it smoothly join in. Keep this until the fillet has run.
class ZorEdgeRadii {
 public:
  struct AtVertex {
    ZorVertex* Vertex;
    double Radius;
  };
  void Add(const ZorListPtrZorEdge& iEdges, double iRadius) { Add(iEdges, std::vector{AtVertex{nullptr, iRadius}}); }
  // The radius varies between vertices of the chain: name both ends at least.
  void Add(const ZorListPtrZorEdge& iEdges, const std::vector<AtVertex>& iRadii) {
    ZorListPtr<ZorDynFilletRadius> radii;
    for (const AtVertex& radius : iRadii) radii.Append(&_Radii.emplace_back(radius.Radius, radius.Vertex));
    _Ribbons.emplace_back(iEdges, radii, 1);
  }
  void AppendTo(ZorDynFillet& ioFillet) {
    for (ZorDynEdgeFilletRibbon& ribbon : _Ribbons) ioFillet.Append(&ribbon);
  }

 private:
  std::deque<ZorDynFilletRadius> _Radii;
  std::deque<ZorDynEdgeFilletRibbon> _Ribbons;
};

// --- Runs

// Draws itself on the terminal, and stops the run at Ctrl-C. A second Ctrl-C ends the program at once.
class ZorTerminalBar : public ZorQelProgressBar {
 public:
  ZorTerminalBar() : _Before(std::signal(SIGINT, Interrupt)) { _IsInterrupted = 0; }
  ~ZorTerminalBar() override {
    std::signal(SIGINT, _Before);
    if (_Drawn >= 0) std::fprintf(stderr, "\r%*s\r", Width + 10, "");
  }

 protected:
  // A mark behind the figures turns, so that one sees it work where a percent takes long.
  bool OnProgress(double iProgress) override {
    const auto now = std::chrono::steady_clock::now();
    const int percent = static_cast<int>(iProgress);
    if ((percent != _Drawn || now - _Turned > std::chrono::milliseconds(100)) && isatty(STDERR_FILENO)) {
      const int full = percent * Width / 100;
      std::fprintf(stderr, "\r[%.*s%*s] %3d %% %c", full, "##################################################", Width - full, "",
                   percent, "|/-\\"[_Turns++ % 4]);
      _Drawn = percent;
      _Turned = now;
    }
    return !_IsInterrupted;
  }

 private:
  static constexpr int Width = 50;
  static void Interrupt(int iSignal) {
    _IsInterrupted = 1;
    std::signal(iSignal, SIG_DFL);
  }
  static inline volatile std::sig_atomic_t _IsInterrupted = 0;
  void (*_Before)(int);
  int _Drawn = -1, _Turns = 0;
  std::chrono::steady_clock::time_point _Turned;
};

class ZorSession {
 public:
  ZorSession() { ZorQelOutput::GetOut().SetStream(nullptr); }  // operators would tell every step

  ZorGeoFactory* Factory() const { return _Factory.get(); }
  ZorTopData* Data() { return &_Data; }  // with the newest behaviour

  // All that is in the file, as one body. Raises when it can't be read.
  ZorBody* Read(const char* iFile) const {
    const TopoDS_Shape shape = ZorReadStep(iFile);
    if (shape.IsNull()) throw std::runtime_error(std::string(iFile) + " can't be read.");
    return ZorCreateBodyFromShape(Factory(), shape);
  }
  void Write(const ZorListPtrZorBody& iBodies, const char* iFile) const {
    if (!ZorWriteStep(iBodies, iFile)) throw std::runtime_error(std::string(iFile) + " can't be written.");
    std::printf("The result is in %s\n", iFile);
  }

  // With a bar; warnings are printed. Raises what the operator raises, also when Ctrl-C stops it.
  int Run(ZorTopOperator& ioOperator) const {
    ioOperator.SetWarningMode(701);
    const int code = ShownRun(*ioOperator.GetTopExtensible()).Run(ioOperator);
    if (const auto warning = ZorHandle<ZorTopOpInError>::Adopt(ioOperator.GetWarning())) ZorPrintError(*warning);
    return code;
  }

 private:
  struct ShownRun {
    explicit ShownRun(ZorExtTopOperator& ioExtension) : Extension(ioExtension) { Extension.SetParentProgressBar(Bar, 0, 100); }
    ~ShownRun() { Extension.SetParentProgressBar(nullptr, 0, 0); }
    int Run(ZorTopOperator& ioOperator) const { return ioOperator.Run(); }
    ZorExtTopOperator& Extension;
    ZorHandle<ZorTerminalBar> Bar = ZorHandle<ZorTerminalBar>::Adopt(new ZorTerminalBar);
  };
  struct Close {
    void operator()(ZorGeoFactory* ioFactory) const { ZorCloseQelContainer(ioFactory); }
  };
  std::unique_ptr<ZorGeoFactory, Close> _Factory{ZorCreateQelContainer()};
  ZorTopData _Data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
};

// Calls a function with a session, prints what goes wrong, and answers what `main` should.
template <class Program>
int ZorRunSession(const Program& iProgram) {
  ZorSession session;
  try {
    iProgram(session);
    return EXIT_SUCCESS;
  } catch (const ZorXHContext& error) {
    if (std::strcmp(error.Get()->GetMsgId(), ZorErrors::TopOpInterrupted.Key) == 0) {
      std::printf("Stopped.\n");
      return 128 + SIGINT;
    }
    ZorPrintError(*error.Get());
  } catch (const std::exception& error) {
    std::printf("%s\n", error.what());
  }
  return EXIT_FAILURE;
}
