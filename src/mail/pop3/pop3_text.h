// The forms in which a POP3 server sends lists and messages. Any thread.
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

class DataBuffer;

// Takes the next line that has a number and a word, such as "2 120" or "2 whqtswO00WBw", off a list. Others are passed
// over. False at the end of the list.
bool nextListed(std::string_view& list, int32_t& number, std::string_view& word);
// The same for a reply of one line: "+OK 2 120".
bool readListed(std::string_view reply, int32_t& number, std::string_view& word);
// 0 or more, or -1 for what is no size.
int64_t listedSize(std::string_view word);

// Makes a message of the lines that were sent for it, in place: a line that began with a dot got a second one.
void removeAddedDots(DataBuffer& lines);

}  // namespace tolvane
