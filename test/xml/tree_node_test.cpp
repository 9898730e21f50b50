/*
 * Checks the element tree by setting its quick lookups against slow and obvious answers while the
 * children change. One test keeps a vector of node pointers in step with each edit, and another
 * compares the search by tag with a search by predicate. Two more work on whole documents: threads
 * that move elements between two of them, and the search for signatures. The random generators
 * have fixed seeds, so a failure comes back on the next run.
 */
#include "xml/tree/tree_node.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>
#include <vector>

#include "core/lists/arrays.h"
#include "xml/cls_xml.h"

using namespace tolvane;

// The indexes of a long list of children must agree with a plain vector, whatever is edited between the questions.
TEST(XmlTree, ChildrenAreFoundByPositionWhileTheyChange) {
  const NodeRef root = TreeNode::createRoot("root");
  std::vector<TreeNode*> model;
  std::minstd_rand random(1);
  const char* const tags[] = {"a", "b", "p:a"};
  int32_t place = 0;
  for (int round = 0; round < 60000; ++round) {
    const int32_t size = int32_t(model.size());
    // Three rounds in four stay within one step of the last place, the fourth jumps anywhere. The
    // place may equal the size, which means behind the last child.
    place = random() % 4 ? std::clamp(place + int32_t(random() % 3) - 1, 0, size) : int32_t(random() % (size + 1));
    const char* tag = tags[random() % 3];
    // The phases last 2000 rounds each. In the even ones half of the actions are edits, in the odd
    // ones 3 in 200, so an index lives long enough to be used many times.
    const unsigned action = random() % (round / 2000 % 2 ? 200 : 6);  // times of many edits, and of few
    // There is no child at place == size, so that case must insert. The other limits keep the list
    // at roughly 50 to 150 children.
    if (place == size || size < 50 || (action == 0 && size < 150)) {
      model.insert(model.begin() + place, root->insertNewChild(place, tag));
    } else if (action == 1 || size > 150) {
      model[place]->removeFromTree();
      model.erase(model.begin() + place);
    } else if (action == 2) {
      model[place]->setTag(tag);
    } else {
      TreeNode* child = model[place];
      // Asks for the exact tag or for any prefix: "*:a" has to match both "a" and "p:a".
      const char* key = random() % 2 ? child->getTag() : child->tagEquals("b") ? "*:b" : "*:a";
      const auto countBefore = [&](int32_t end, const char* counted) {
        return int32_t(
            std::count_if(&model[0], &model[0] + end, [&](TreeNode* node) { return withTag(counted)(*node); }));
      };
      ASSERT_EQ(root->numChildrenWithTag(key), countBefore(size, key));
      if (random() % 2) {
        ASSERT_EQ(root->getChild(place), child);
        // Positions among equal tags count from 0, so the number of matches before a child is its
        // own position. With a, p:a, a and the key "*:a", the child at place 2 has two matches
        // before it.
        ASSERT_EQ(root->getNthChildWithTag(countBefore(place, key), key), child);
      } else {
        ASSERT_EQ(child->getIndexInParent(), place);
        ASSERT_EQ(child->getIndexAmongSameTag(), countBefore(place, child->getTag()));
      }
    }
  }
}

TEST(XmlTree, TheFirstChildWithATagIsFoundWhileTheyChange) {
  const NodeRef root = TreeNode::createRoot("root");
  std::minstd_rand random(1);
  const auto anyTag = [&](const char* prefix) {
    return std::string(random() % 2 ? prefix : "") + "t" + std::to_string(random() % 200);
  };
  for (int round = 0; round < 20000; ++round) {
    const int32_t size = root->getNumChildren(), place = int32_t(random() % (size + 1));
    if (place == size || size < 200) {
      root->insertNewChild(random() % 2 ? place : size, anyTag("p:"));
    } else {
      random() % 2 ? root->getChild(place)->removeFromTree() : root->getChild(place)->setTag(anyTag("p:q:"));
    }
    // Renamed children may have tags with two colons, such as p:q:t5, which the third kind of key
    // looks for. With only 200 numbers tags repeat, and the first match must win.
    for (const std::string& key : {anyTag("p:"), anyTag("*:"), anyTag("*:q:")})
      ASSERT_EQ(root->findChildWithTag(key), root->findChild(withTag(key))) << key;
  }
}

static XmlPtr load(std::string_view text) {
  LogNull log;
  XmlPtr xml(ClsXml::createNew());
  EXPECT_TRUE(xml->loadXmlText(text, true, log));
  return xml;
}

TEST(XmlTree, ThreadsMoveElementsBetweenTwoDocumentsInBothDirections) {
  const XmlPtr one = load("<one><a>text</a></one>"), two = load("<two><b>text</b></two>");
  const XmlPtr a(one->getChild(0)), b(two->getChild(0));
  // The threads take the two documents in opposite orders, which would deadlock if a move locked
  // them in the order of its arguments. Each also reads the element that the other is moving.
  const auto shuttle = [](ClsXml* child, ClsXml* there, ClsXml* back, ClsXml* watched) {
    for (int i = 0; i < 5000; ++i) {
      ASSERT_TRUE(there->AddChildTree(child) && std::string_view(watched->getContentPtr()) == "text");
      child->RemoveFromTree();
      ASSERT_TRUE(back->AddChildTree(child) && XmlPtr(watched->GetRoot()));
    }
  };
  std::thread other(shuttle, a.get(), two.get(), one.get(), b.get());
  shuttle(b.get(), one.get(), two.get(), a.get());
  other.join();
  EXPECT_TRUE(one->hasChildWithTag("a") && two->hasChildWithTag("b"));
  EXPECT_EQ(one->get_NumChildren() + two->get_NumChildren(), 2);
}

TEST(XmlForEngines, SignaturesNeedBothOfTheirParts) {
  // The first signature has no SignatureValue, and the third has its SignedInfo under a foreign
  // prefix. The second counts although its SignatureValue has no prefix.
  const XmlPtr xml = load(
      "<r><Signature><SignedInfo/></Signature>"
      "<ds:Signature Id='1'><ds:SignedInfo/><SignatureValue/></ds:Signature>"
      "<ds:Signature><x:SignedInfo/><ds:SignatureValue/></ds:Signature></r>");
  LogNull log;
  std::vector<XmlPtr> found;
  xml->findSignatures(found, log);
  ASSERT_EQ(found.size(), 1u);
  EXPECT_TRUE(found[0]->hasAttrWithValue("Id", "1"));
}
