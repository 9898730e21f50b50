// Which items a page shows: <img src="cid:logo@example.com">. One thread at a time may use an object.
#pragma once
#include <string>
#include <string_view>

#include "core/lists/text_map.h"

namespace tolvane {

class ShownItems {
 public:
  explicit ShownItems(std::string_view html);
  bool has(std::string_view contentId) const;  // with or without its brackets

 private:
  TextSet<> m_ids;
};

}  // namespace tolvane
