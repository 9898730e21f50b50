// Where the result of a method goes into a BinData that scripts may change while the method works. Any thread.
#pragma once

namespace tolvane {

class ClsBinData;
class DataBuffer;
class LogBase;

// In place of the content, of which the result was made by way of a copy. False when the content has changed meanwhile:
// then it stays as it is. Takes over the memory of the result.
bool replaceBytes(ClsBinData& data, const DataBuffer& copy, DataBuffer& result, LogBase& log);

// Behind the content. Takes over the memory of the result where there is none.
bool appendBytes(ClsBinData& data, DataBuffer& result);

}  // namespace tolvane
