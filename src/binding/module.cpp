/*
 * Gives Node an entry point that adds nothing to the exports.
 */
#include <node.h>

NODE_MODULE_INIT() {
  (void)exports;
  (void)module;
  (void)context;
}
