'use strict';
// Long texts cross between scripts and the module on ways of their own.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane } = require('../../support');

test('texts of every length and kind arrive as UTF-8 and come back', () => {
  const kinds = ['plain', 'Zürich ÿ', 'Ж', '東京\uD7FF', '😀', 'a😀', 'x\uD800y', '\uDC00\uD800', 'mostly ASCII, but € and 😀'];
  for (const kind of kinds) {
    for (const length of [255, 256, 257, 4095, 4096, 4097, 8193, (1 << 20) + 3]) {
      const text = kind.repeat(length / kind.length + 1).slice(0, length);
      const expected = Buffer.from(text);
      const data = new tolvane.BinData();
      data.AppendString(text, 'utf-8');
      assert.ok(data.GetBinary().equals(expected), `${kind} ${length} in`);
      assert.ok(data.GetString('utf-8') === expected.toString(), `${kind} ${length} out`);
    }
  }
});

test('a long text ends at its first NUL', () => {
  const builder = new tolvane.StringBuilder();
  builder.Append(`${'東'.repeat(300)}\0${'京'.repeat(300)}`);
  assert.strictEqual(builder.GetAsString(), '東'.repeat(300));
});
