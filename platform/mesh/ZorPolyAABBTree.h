/*
 * Gives callers the pieces to build a binary tree of boxes by hand: nodes refer to each other by
 * plain pointers, and the tree object deletes them at its end. The links own nothing, so a node
 * that can be reached from the root but is not in the list is not deleted.
 */
#pragma once

#include "math/ZorMathBox.h"
#include "system/ZorList.h"
#include "system/ZorQelVirtual.h"

// What callers attach to nodes. They derive.
class ZorPlatformAPI ZorPolyAABBTreeNodeAttribute : public ZorQelVirtual {};

// A box that callers put into a tree of their own making.
class ZorPolyAABBTreeNode {
 public:
  explicit ZorPolyAABBTreeNode(const ZorMathBox& iBox) : _Box(iBox) {}
  const ZorMathBox& GetAABB() const { return _Box; }
  ZorPolyAABBTreeNode* GetParent() const { return _Parent; }
  ZorPolyAABBTreeNode* GetLeftChild() const { return _Left; }
  ZorPolyAABBTreeNode* GetRightChild() const { return _Right; }
  void SetLeftChild(ZorPolyAABBTreeNode* iChild) { Adopt(_Left, iChild); }  // which gets this node as parent
  void SetRightChild(ZorPolyAABBTreeNode* iChild) { Adopt(_Right, iChild); }
  ZorPolyAABBTreeNodeAttribute* GetAttribute() const { return _Attribute; }
  void SetAttribute(ZorPolyAABBTreeNodeAttribute* iAttribute) { _Attribute = iAttribute; }

 private:
  // Sets both directions of the link in one step; null just empties the place.
  void Adopt(ZorPolyAABBTreeNode*& oPlace, ZorPolyAABBTreeNode* iChild) {
    oPlace = iChild;
    if (iChild) iChild->_Parent = this;
  }
  ZorMathBox _Box;
  ZorPolyAABBTreeNode *_Parent = nullptr, *_Left = nullptr, *_Right = nullptr;
  ZorPolyAABBTreeNodeAttribute* _Attribute = nullptr;
};
using ZorListPtrZorPolyAABBTreeNode = ZorListPtr<ZorPolyAABBTreeNode>;

class ZorPolyAABBTreeNodePair {
 public:
  ZorPolyAABBTreeNodePair(ZorPolyAABBTreeNode* iFirst, ZorPolyAABBTreeNode* iSecond) : _First(iFirst), _Second(iSecond) {}
  ZorPolyAABBTreeNode* GetNode1() const { return _First; }
  ZorPolyAABBTreeNode* GetNode2() const { return _Second; }

 private:
  ZorPolyAABBTreeNode *_First, *_Second;
};
using ZorListPtrZorPolyAABBTreeNodePair = ZorListPtr<ZorPolyAABBTreeNodePair>;

// Holds the nodes of a tree and deletes them with it. Attributes go only when asked for.
class ZorPolyAABBTree {
 public:
  ZorPolyAABBTree(ZorPolyAABBTreeNode* iRoot, const ZorListPtrZorPolyAABBTreeNode& iAllNodes) : _Root(iRoot), _Nodes(iAllNodes) {}
  ZorPolyAABBTree(const ZorPolyAABBTree&) = delete;
  ZorPolyAABBTree& operator=(const ZorPolyAABBTree&) = delete;
  virtual ~ZorPolyAABBTree() {
    // Goes by the list and not by the links, so each node has to be in it exactly once.
    for (const ZorPolyAABBTreeNode* node : _Nodes) delete node;
  }
  ZorPolyAABBTreeNode* GetRoot() const { return _Root; }
  void DeleteAttributes() {
    for (ZorPolyAABBTreeNode* node : _Nodes) {
      // Attributes are reached only through the nodes, so this has to run before the tree is
      // destroyed. An attribute may belong to one node only, or it would be deleted twice.
      delete node->GetAttribute();
      node->SetAttribute(nullptr);
    }
  }

 private:
  ZorPolyAABBTreeNode* _Root;
  ZorListPtrZorPolyAABBTreeNode _Nodes;
};
