#pragma once

class ZorDistancePolyPointMeshDistance;

class ZorDistancePolyPointMeshDistanceCreator {
 public:
  virtual ~ZorDistancePolyPointMeshDistanceCreator() = default;
  virtual ZorDistancePolyPointMeshDistance* Create() const;
};

// The distance from points to one mesh. Who makes them is registered while the library is loaded.
class ZorDistancePolyPointMeshDistance {
 public:
  static void SetCreator(const ZorDistancePolyPointMeshDistanceCreator* iCreator);
  static const ZorDistancePolyPointMeshDistanceCreator* GetCreator();
};
