#pragma once

#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopoDS_Shape.hxx>

// The shape with other faces; null where one goes.
TopoDS_Shape ExchangeFaces(const TopoDS_Shape& iShape, const TopTools_DataMapOfShapeShape& iFaces);
// The solid with a part of its skin exchanged. Null where that part has another border now, or has come apart.
TopoDS_Shape ExchangeSkin(const TopoDS_Shape& iSolid, const TopoDS_Shape& iOld, const TopoDS_Shape& iNew);
