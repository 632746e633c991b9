#include "mesh/ZorTessPolyMeshTessellator.h"

#include "system/ZorError.h"

int ZorTessPolyMeshTessellator::Compute(const ZorBody*, const ZorTessSettings&, int, ZorIPolyMesh*,
                                        ZorTessPolyMeshVertexAttributeLayer*, ZorSoftwareConfiguration*, const char*) {
  ZorRaiseNotImplemented("ZorTessPolyMeshTessellator", __FILE__, __LINE__);
}
