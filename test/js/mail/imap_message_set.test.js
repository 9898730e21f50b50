'use strict';
// The class MessageSet.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane } = require('../../support');

const ids = (set) => Array.from({ length: set.Count }, (_, i) => set.GetId(i));

test('reading and writing the compact form', () => {
  const cases = [
    ['1:5', true, [1, 2, 3, 4, 5]], ['3,1:2', true, [3, 1, 2]], [' 4 , 4 ', true, [4, 4], '4,4'], ['9,8', true, [9, 8]],
    ['', true, []], ['x', true, [], ''], ['1,2,x', true, [1, 2], '1:2'], ['1 2', false, [], ''], ['1:2 3', false, [1, 2], '1:2'],
    ['7,5:1', false, [7], '7'], ['7,1: 2', false, [7], '7'], ['4294967296', false, [], ''],
    ['4294967294:4294967295,1', true, [-2, -1, 1]],
  ];
  const set = new tolvane.MessageSet();
  for (const [text, ok, expected, written = text] of cases) {
    assert.strictEqual(set.FromCompactString(text), ok, text);
    assert.deepStrictEqual(ids(set), expected, text);
    assert.strictEqual(set.ToCompactString(), written);
    assert.strictEqual(set.ToCommaSeparatedStr(), expected.join());
  }
  assert.strictEqual(set.FromCompactString('1:600000'), true);
  assert.strictEqual(set.Count, 600000);
  for (const tooMany of ['1:4294967295', '1:16000000,1:16000000']) assert.strictEqual(set.FromCompactString(tooMany), false);
});

test('inserting, removing and finding ids, in short and long lists', () => {
  for (const last of [5, 500]) {
    const set = new tolvane.MessageSet();
    assert.strictEqual(set.HasUids, true);
    set.FromCompactString(`1:${last},4`);
    set.InsertId(4);
    assert.strictEqual(set.Count, last + 1);
    set.RemoveId(4);
    assert.strictEqual(set.Count, last - 1);
    assert.strictEqual(set.ContainsId(4), false);
    set.InsertId(4);
    assert.deepStrictEqual([set.ContainsId(4), set.GetId(last - 1), set.GetId(last), set.GetId(-1)], [true, 4, -1, -1]);
  }
});
