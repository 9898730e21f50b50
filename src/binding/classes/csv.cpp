#include "binding/frame/wrap.h"
#include "docs/csv/cls_csv.h"

namespace tolvane::binding {

static bool getCell(ClsCsv& csv, int32_t row, int32_t column, LentText& out) {
  return csv.GetCell(row, column, [&](std::string_view value) { out.set(value); });
}

struct JsCsv : Bind<ClsCsv> {
  static constexpr Row rows[] = {
      prop<&ClsCsv::get_AutoTrim, &ClsCsv::put_AutoTrim>("AutoTrim"),
      prop<&ClsCsv::get_Crlf, &ClsCsv::put_Crlf>("Crlf"),
      prop<&ClsCsv::get_Delimiter, &ClsCsv::put_Delimiter>("Delimiter"),
      prop<&ClsCsv::get_EnableQuotes, &ClsCsv::put_EnableQuotes>("EnableQuotes"),
      prop<&ClsCsv::get_EscapeBackslash, &ClsCsv::put_EscapeBackslash>("EscapeBackslash"),
      prop<&ClsCsv::get_HasColumnNames, &ClsCsv::put_HasColumnNames>("HasColumnNames"),
      prop<&ClsCsv::get_NumColumns>("NumColumns"),
      prop<&ClsCsv::get_NumRows>("NumRows"),
      method<&ClsCsv::DeleteColumn>("DeleteColumn"),
      method<&ClsCsv::DeleteColumnByName>("DeleteColumnByName"),
      method<&ClsCsv::DeleteRow>("DeleteRow"),
      method<getCell>("GetCell"),
      method<&ClsCsv::GetCellByName>("GetCellByName"),
      method<&ClsCsv::GetColumnName>("GetColumnName"),
      lookup<&ClsCsv::GetIndex>("GetIndex"),
      method<&ClsCsv::GetNumCols>("GetNumCols"),
      method<&ClsCsv::LoadFile>("LoadFile"),
      method<&ClsCsv::LoadFile2>("LoadFile2"),
      method<&ClsCsv::LoadFromString>("LoadFromString"),
      answer<&ClsCsv::RowMatches>("RowMatches"),
      method<&ClsCsv::SaveFile>("SaveFile"),
      method<&ClsCsv::SaveFile2>("SaveFile2"),
      method<&ClsCsv::SaveToString>("SaveToString"),
      method<&ClsCsv::SetCell>("SetCell"),
      method<&ClsCsv::SetCellByName>("SetCellByName"),
      method<&ClsCsv::SetColumnName>("SetColumnName"),
      method<&ClsCsv::SortByColumn>("SortByColumn"),
  };
};
static const Register<JsCsv> registration("Csv");

}  // namespace tolvane::binding
