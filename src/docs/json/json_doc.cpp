/*
 * Keeps a JSON document as a tree of nodes over flat rows of slots: an object uses two slots a
 * member, name then value, and an array one an element. A node that adopts a parsed source borrows
 * its slots and texts and keeps the source alive, while later edits add memory of their own. New
 * content comes in as a JsonItem, which escapes it where needed, and is copied into a JsonValue.
 * Values do not free themselves, so whoever drops one must release it. Edits must also keep the
 * name index in step or drop it.
 */
#include "docs/json/json_doc.h"

#include <emmintrin.h>
#include <string.h>

#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

#include "core/string/cstring.h"
#include "docs/json/json_name_index.h"
#include "docs/json/json_parser.h"
#include "docs/json/json_writer.h"
#include "platform/large_pages.h"

namespace tolvane {

const char* jsonTypeName(int32_t type) {
  // The order has to follow the type constants from kJsonString to kJsonNull, because the type is
  // used as an index.
  static constexpr const char* kNames[] = {"string", "number", "object", "array", "bool", "null"};
  return type >= kJsonString && type <= kJsonNull ? kNames[type - kJsonString] : "unknown";
}

// ---- Items ----

static bool needsEscape(char c) { return uint8_t(c) < ' ' || c == '"' || c == '\\'; }

static bool isValidBetweenQuotes(std::string_view text) {
  constexpr size_t kHexDigits = 4;
  for (size_t i = 0; i < text.size(); ++i) {
    if (!needsEscape(text[i])) continue;
    // The increment steps from the backslash to the letter behind it, so a backslash at the very
    // end fails here. A bare quote or control character fails too.
    if (text[i] != '\\' || ++i == text.size()) return false;
    if (text[i] == 'u') {
      const std::string_view digits = text.substr(i + 1, kHexDigits);
      if (std::ranges::count_if(digits, [](char c) { return hexDigitValue(c) >= 0; }) != kHexDigits) return false;
    } else if (std::string_view("\"\\/bfnrt").find(text[i]) == text.npos) {
      return false;
    }
  }
  return true;
}

JsonItem::JsonItem(JsonForm form, std::string_view text, Escape escape) : m_form(form), m_text(text) {
  // Here and on the next line the item only points to the caller's text, which must then outlive
  // it. The buffer is filled only when something has to be escaped.
  if (escape == Escape::Never || std::ranges::none_of(text, [](char c) { return needsEscape(c); })) return;
  if (escape == Escape::IfInvalid && isValidBetweenQuotes(text)) return;
  m_buffer.setSecureFlag(true);
  if (!m_buffer.append(text) || !m_buffer.jsonEscape()) throw std::bad_alloc();
  m_text = m_buffer.view();
}

JsonItem::JsonItem(int64_t value) : m_form(JsonForm::Bare) {
  m_buffer.appendInt64(value);
  m_text = m_buffer.view();
}

// ---- Edits ----

// A parsed tree goes with its source, and its nodes need no visit unless one of them has come to own something since.
// One count for the whole process tells: it is odd while nothing in any tree has, since the last text was parsed.
static std::atomic<uint64_t> editCount{0};

// fetch_or returns the count from before, so the bit is set again in the result. From 4 the count
// becomes 5 and 5 is returned; an edit makes it 6, the next watch 7, and the watcher that holds 5
// gets no from then on.
uint64_t JsonEdits::startWatching() { return editCount.fetch_or(1, std::memory_order_relaxed) | 1; }

bool JsonEdits::noneSince(uint64_t start) { return editCount.load(std::memory_order_relaxed) == start; }

static void noteEdit() {
  // Whoever watches has seen to it that the count is odd, so that most edits only read it.
  uint64_t count = editCount.load(std::memory_order_relaxed);
  // A failed exchange loads the current count again. If another thread has made it even in the
  // meantime, the edit is already noted and the loop ends.
  while (count & 1 && !editCount.compare_exchange_weak(count, count + 1, std::memory_order_relaxed)) {
  }
}

// ---- Values ----

JsonValue::JsonValue(const JsonItem& item) : m_form(item.form()) {
  const std::string_view text = item.text();
  // Only a value that owns memory counts as an edit. An empty text needs no allocation and so no
  // later visit.
  if (m_form >= JsonForm::Object || !text.empty()) noteEdit();
  if (m_form >= JsonForm::Object) {
    m_node = new JsonNode(m_form == JsonForm::Object);
  } else if (!text.empty()) {
    // The extra bytes at the end let isPlain load a full block from a short text without reading
    // past the allocation.
    m_text = static_cast<char*>(memcpy(new char[text.size() + kReadableBehind], text.data(), text.size()));
    m_length = uint32_t(text.size());
    m_ownsText = true;
  }
}

void JsonValue::release() {
  // Text that belongs to a parsed source is left alone, since it goes when the source does.
  if (m_ownsText) {
    explicit_bzero(const_cast<char*>(m_text), m_length);  // keys and tokens are put together in JSON
    delete[] m_text;
  } else if (node()) {
    JsonNode::destroy(m_node);
  }
}

// The new value is complete before the old one is released. If memory runs out the old value
// stays, and the item may even point into the old text.
void JsonValue::assign(const JsonItem& item) { std::exchange(*this, JsonValue(item)).release(); }

JsonType JsonValue::type() const {
  switch (m_form) {
    case JsonForm::Missing:
      return kJsonNone;
    case JsonForm::String:
      return kJsonString;
    case JsonForm::Object:
      return kJsonObject;
    case JsonForm::Array:
      return kJsonArray;
    case JsonForm::Bare:
      break;
  }
  // Bare values are told apart by their text alone: whatever is not true, false or null counts as
  // a number.
  const std::string_view text = stored();
  return text == "true" || text == "false" ? kJsonBool : text == "null" ? kJsonNull : kJsonNumber;
}

// Whether a stored text reads as it is: without escapes.
[[gnu::always_inline]] static inline bool isPlain(std::string_view text) {
  constexpr size_t kBlock = sizeof(__m128i);
  static_assert(JsonValue::kReadableBehind + 1 >= kBlock);
  const auto backslashesAt = [&](size_t at) {
    const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data() + at));
    return unsigned(_mm_movemask_epi8(_mm_cmpeq_epi8(block, _mm_set1_epi8('\\'))));
  };
  const size_t size = text.size();
  if (size == 0) return true;
  // The block may reach past the text, so the mask drops the surplus: for size 3 it is 7, which
  // keeps the first three bytes.
  if (size <= kBlock) return (backslashesAt(0) & ((1u << size) - 1)) == 0;
  // Two blocks that may overlap cover 17 to 32 bytes. For size 20 they are bytes 0 to 15 and 4 to
  // 19.
  if (size <= 2 * kBlock) return (backslashesAt(0) | backslashesAt(size - kBlock)) == 0;
  return !memchr(text.data(), '\\', size);
}

std::string_view JsonValue::decoded(StringBuffer& scratch) const {
  // The result points either into the value or into scratch, so it is good only while both stay
  // unchanged.
  return isPlain(stored()) ? stored() : decodeInto(scratch);
}

[[gnu::noinline]] std::string_view JsonValue::decodeInto(StringBuffer& scratch) const {
  scratch.clearKeepCapacity();
  if (!StringBuffer::jsonUnescape(m_text, m_length, scratch)) throw std::bad_alloc();
  return scratch.view();
}

bool JsonValue::appendText(StringBuffer& out) const {
  constexpr uint32_t kShort = 16;
  if (node()) {
    emitJson(*m_node, {}, out);
    return true;
  }
  if (isMissing()) return false;
  // A shortcut for short texts without escapes; the general call below gives the same result.
  if (m_length <= kShort && isPlain(stored())) return out.append(stored());
  return StringBuffer::jsonUnescape(m_text, m_length, out);
}

// ---- Nodes: life and death ----

struct JsonNode::Extras {
  std::shared_ptr<JsonAnchor> anchor;
  std::unique_ptr<JsonNameIndex> index;
  std::unique_ptr<JsonSource> source;  // of the last load into this node; nothing ever moves out of a node
};

JsonNode::~JsonNode() {
  // This frees the row of slots but not what the values in it own, which destroy or clear must
  // have released before.
  releaseSlots();
  // Others may still share the anchor. The null tells them that the node is gone.
  if (m_extras && m_extras->anchor) m_extras->anchor->node = nullptr;
  delete m_extras;
}

// Takes each node apart from its end. The way back up is kept in the slots that have just become free, so that this
// needs neither stack nor memory.
void JsonNode::destroy(JsonNode* node) {
  JsonNode* parent = nullptr;
  while (node) {
    // Nothing below this node owns memory, so its slots need no visit and go with the source.
    if (node->isAsParsed()) node->m_count = 0;
    if (node->m_count == 0) {
      // A parsed node lies in the memory of its source, so only its destructor is run and it is
      // not deleted.
      node->m_parsed ? node->~JsonNode() : delete node;
      node = parent;
      // The slot just behind the count is the one from which the finished child was taken, and it
      // holds the link to the next node up.
      if (node) parent = node->m_slots[node->m_count].m_node;
    } else if (JsonValue& last = node->m_slots[--node->m_count]; last.node()) {
      // The child's slot takes the link to the old parent, then the walk moves down. With A
      // holding B, A's slot gets null, B becomes the node and A its parent.
      JsonNode* child = std::exchange(last.m_node, parent);
      parent = std::exchange(node, child);
    } else if (last.m_ownsText) {
      last.release();
    }
  }
}

bool JsonNode::isAsParsed() const {
  // Only a node that adopted a source can say yes. An edit in an unrelated tree also gives no,
  // which costs just the walk over the slots.
  return m_extras && m_extras->source && JsonEdits::noneSince(m_extras->source->editsBefore);
}

void JsonNode::releaseSlots() {
  // m_slots points behind the free room at the front, so the start of the block has to be worked
  // out.
  if (m_ownsSlots) free(m_slots - m_roomBefore);
  m_ownsSlots = false;
  m_slots = nullptr;
  m_count = m_roomBefore = m_roomAfter = 0;
}

void JsonNode::clear() {
  if (isAsParsed()) m_count = 0;
  for (uint32_t i = 0; i < m_count; ++i) m_slots[i].release();
  releaseSlots();
  dropIndex();
  // The source goes last, because the slots and texts released above may lie inside it. The anchor
  // stays, so handles remain on this node.
  if (m_extras) m_extras->source.reset();
  m_pristine = false;
}

void JsonNode::adopt(std::unique_ptr<JsonSource> source) {
  Extras& own = extras();
  // Has to be read before clear, which resets the flag.
  const bool pristine = m_pristine && source->top->isPristine();
  clear();
  m_pristine = pristine;
  // The slots are only borrowed: clear has left m_ownsSlots false, so they are not freed here.
  m_slots = source->top->m_slots;
  m_count = source->top->m_count;
  own.source = std::move(source);
}

JsonNode::Extras& JsonNode::extras() {
  if (!m_extras) {
    // Extras are heap memory that a parsed node now owns, so its tree may no longer be dropped
    // without a visit.
    if (m_parsed) noteEdit();
    m_extras = new Extras;
  }
  return *m_extras;
}

std::shared_ptr<JsonAnchor> JsonNode::anchor() {
  auto& anchor = extras().anchor;
  if (!anchor) anchor = std::make_shared<JsonAnchor>(JsonAnchor{this});
  return anchor;
}

// ---- Nodes: searching ----

int32_t JsonNode::indexOfMember(std::string_view storedName) {
  StringBuffer plain, scratch;
  std::string_view wanted = storedName;
  if (wanted.find('\\') != wanted.npos) {
    if (!StringBuffer::jsonUnescape(storedName.data(), storedName.size(), plain)) throw std::bad_alloc();
    wanted = plain.view();
  }
  // An index costs as much as several searches, which are wasted when the next edit drops it again.
  constexpr uint32_t kMembersWorthAnIndex = 16;
  constexpr uint8_t kSearchesWorthAnIndex = 4;
  // In a node of 16 or more members the first four searches scan, and the fifth builds the index.
  // Smaller nodes are always scanned, and a scan returns the first of equal names.
  if (size() >= kMembersWorthAnIndex) {
    if (m_searches == kSearchesWorthAnIndex) {
      auto& index = extras().index;
      if (!index) index = std::make_unique<JsonNameIndex>(*this);
      return index->find(wanted);
    }
    ++m_searches;
  }
  for (uint32_t i = 0; i < size(); ++i) {
    // An escape is longer than what it means.
    if (name(i).stored().size() >= wanted.size() && name(i).decoded(scratch) == wanted) return int32_t(i);
  }
  return -1;
}

JsonNameIndex* JsonNode::nameIndex() const { return m_extras ? m_extras->index.get() : nullptr; }

void JsonNode::dropIndex() {
  // The count starts again, so a node that is edited often does not rebuild its index after each
  // change.
  m_searches = 0;
  if (m_extras) m_extras->index.reset();
}

JsonNode* JsonNode::findObjectWithMember(std::string_view storedName) {
  for (std::vector<JsonNode*> waiting{this}; !waiting.empty();) {
    JsonNode* node = waiting.back();
    waiting.pop_back();
    if (node->isObject() && node->indexOfMember(storedName) >= 0) return node;
    // Children are pushed from last to first, so the first is taken next and the search follows
    // document order. The explicit stack keeps deep documents from using up the call stack.
    for (uint32_t i = node->size(); i-- > 0;) {
      if (JsonNode* child = node->value(i).node()) waiting.push_back(child);
    }
  }
  return nullptr;
}

// ---- Nodes: editing ----

// There is room at both ends of the slots, so that a node serves as a queue or grows at its front in constant time.
void JsonNode::makeRoom(bool atFront) {
  constexpr uint32_t kLeastRoom = 4, kMostSlots = 1u << 30;
  // With at most 2^30 slots in use, the two rooms and the count add up to 3 * 2^30 at most, which
  // fits in 32 bits.
  if (m_count > kMostSlots) throw std::bad_alloc();
  if (m_parsed) noteEdit();
  const uint32_t count = m_count, room = std::max(count, kLeastRoom);
  // The growing side gets as much room as there are slots, and the other keeps no more than that.
  // With 10 slots and 25 free in front, growing at the end gives 10 + 10 + 10.
  const uint32_t before = atFront ? room : std::min(m_roomBefore, room);
  const uint32_t after = atFront ? std::min(m_roomAfter, room) : room;
  const size_t bytes = (size_t{before} + count + after) * sizeof(JsonValue);
  void* block = malloc(bytes);
  if (!block) throw std::bad_alloc();
  preferLargePagesForBlock(block, bytes);
  JsonValue* slots = static_cast<JsonValue*>(block) + before;
  std::copy_n(m_slots, count, slots);
  releaseSlots();
  m_slots = slots;
  // releaseSlots has set the fields to zero, so the count comes back from the local copy.
  m_count = count;
  m_roomBefore = before;
  m_roomAfter = after;
  m_ownsSlots = true;
}

JsonValue* JsonNode::openGap(uint32_t index) {
  // An index past the end means the end. A -1 from the callers turns into the largest unsigned
  // number and so appends.
  const uint32_t width = slotsPerValue(), at = std::min(index, size()) * width;
  // The shorter side is moved. With 5 members, inserting at 1 gives slot 2 of 10, so two slots
  // move towards the front.
  const bool atFront = at < m_count / 2;
  if ((atFront ? m_roomBefore : m_roomAfter) < width) makeRoom(atFront);
  if (at < m_count) dropIndex();
  if (atFront) {
    std::copy_n(m_slots, at, m_slots - width);
    m_slots -= width;
    m_roomBefore -= width;
  } else {
    std::copy_backward(m_slots + at, m_slots + m_count, m_slots + m_count + width);
    m_roomAfter -= width;
  }
  m_count += width;
  m_pristine = false;
  // The gap still holds old bits, so callers must assign over it and not release what is there.
  return m_slots + at;
}

JsonValue& JsonNode::insertMember(int32_t index, const JsonItem& name, const JsonItem& item) {
  JsonValue newName(name), newValue;
  try {
    // Both values exist before the gap is opened, so running out of memory leaves the node without
    // a half-filled member.
    newValue = JsonValue(item);
    JsonValue* gap = openGap(uint32_t(index));
    gap[0] = newName;
    return gap[1] = newValue;
  } catch (const std::bad_alloc&) {
    newName.release();
    newValue.release();
    throw;
  }
}

JsonValue& JsonNode::insertElement(int32_t index, const JsonItem& item) {
  JsonValue newValue(item);
  try {
    return *openGap(uint32_t(index)) = newValue;
  } catch (const std::bad_alloc&) {
    newValue.release();
    throw;
  }
}

bool JsonNode::rename(int32_t index, const JsonItem& name) {
  if (!has(index)) return false;
  const JsonValue newName(name);
  JsonNameIndex* const names = nameIndex();
  // The index is told while the old name is still in the slot, and enters the new one only once it
  // is in place.
  if (names) names->forget(index);
  std::exchange(m_slots[index * 2], newName).release();
  if (names) names->enter(index);
  return true;
}

bool JsonNode::swap(int32_t first, int32_t second) {
  if (first == second) return first >= 0 && !m_pristine;
  if (!has(first) || !has(second)) return false;
  const uint32_t width = slotsPerValue();
  // In an object a name moves with its value: swapping members 0 and 2 exchanges slots 0 and 1
  // with 4 and 5.
  std::swap_ranges(m_slots + first * width, m_slots + (first + 1) * width, m_slots + second * width);
  dropIndex();
  return true;
}

bool JsonNode::erase(int32_t index) {
  if (!has(index)) return false;
  // Must come before the release, while the name can still be read.
  if (JsonNameIndex* const names = nameIndex()) names->erasing(index);
  const uint32_t width = slotsPerValue(), at = index * width;
  for (uint32_t i = at; i < at + width; ++i) m_slots[i].release();
  // The shorter side closes the gap, and the freed slots become room at that end. Erasing the
  // first of many elements moves nothing.
  if (at < m_count / 2) {
    std::copy_backward(m_slots, m_slots + at, m_slots + at + width);
    m_slots += width;
    m_roomBefore += width;
  } else {
    std::copy(m_slots + at + width, m_slots + m_count, m_slots + at);
    m_roomAfter += width;
  }
  m_count -= width;
  return true;
}

}  // namespace tolvane
