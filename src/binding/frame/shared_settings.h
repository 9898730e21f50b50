// Rows for the members that many classes with connections share. One row in the table of such a class stands for all
// members of a group:
//
//   struct JsFtp2 : Bind<ClsFtp2> {
//     static constexpr Row rows[] = {
//         socksSettings(),
//         httpProxySettings(),
//         prop<&ClsFtp2::get_Account, &ClsFtp2::put_Account>("Account"),
//
// A class that lacks a member of a group names the others by themselves. `tools/class-table` finds that out.
#pragma once
#include "binding/frame/wrap.h"

namespace tolvane::binding {

std::span<const Row> socksRows();
constexpr Row socksSettings() { return {.name = "", .group = socksRows}; }
std::span<const Row> httpProxyRows();
constexpr Row httpProxySettings() { return {.name = "", .group = httpProxyRows}; }
std::span<const Row> socketBufferRows();
constexpr Row socketBufferSettings() { return {.name = "", .group = socketBufferRows}; }
std::span<const Row> tlsRows();
constexpr Row tlsSettings() { return {.name = "", .group = tlsRows}; }

}  // namespace tolvane::binding
