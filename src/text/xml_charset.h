// The charset that XML bytes claim to be in. Any thread.
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

// Of the first thing near the beginning that looks like an XML declaration; 0 when that names no known charset.
uint32_t declaredXmlCodePage(std::string_view xml);

}  // namespace tolvane
