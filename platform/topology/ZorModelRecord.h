#pragma once

// A model section: the tags of its objects; each object, after those that it refers to by their place (from 1, 0 for none); the
// links of cells to their supports, by tag. Kinds are the numbers that stand in files.
enum ObjectKind {
  KnownObject,  // stored earlier in the same stream
  CurveObject,
  PCurveObject,
  EdgeCurveObject,
  SurfaceObject,
  PointObject,
  PointOnCurveObject,
  PointOnEdgeCurveObject,
  PointOnSurfaceObject,
  MacroPointObject,
  VertexObject,
  EdgeObject,
  FaceObject,
  VolumeObject,
  DomainObject,
  BodyObject,
  PCircleObject,
  LawObject,
  LastKind = LawObject
};
