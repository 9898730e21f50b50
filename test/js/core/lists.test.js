'use strict';
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { Hashtable, StringArray, StringBuilder, StringTable } = require('../../..');

const texts = (list, get = 'GetString') => Array.from({ length: list.Count }, (_, i) => list[get](i));
const arrayOf = (items, settings = {}) => {
  const list = Object.assign(new StringArray(), settings);
  for (const item of items) assert.ok(list.Append(item));
  return list;
};

test('StringArray: the settings decide what is stored', () => {
  assert.deepStrictEqual(texts(arrayOf(['a', 'b', 'a'], { Unique: true })), ['a', 'b']);
  const trimmed = arrayOf(['  x \n'], { Trim: true });
  assert.deepStrictEqual([trimmed.Contains('x'), trimmed.Contains('  x '), trimmed.LastMethodSuccess], [true, false, true]);
  const lines = arrayOf(['a\nb']);
  assert.strictEqual(lines.GetString(0), 'a\r\nb');
  lines.Crlf = false;
  assert.strictEqual(lines.GetString(0), 'a\nb');
  assert.ok(lines.Contains('a\nb') && !lines.Contains('a\r\nb'));
});

test('StringArray: items are found, changed and removed', () => {
  const list = arrayOf(['b.txt', 'a.TXT', 'é', 'b.txt']);
  assert.deepStrictEqual([list.Find('b.txt', 1), list.Find('x', 0), list.FindFirstMatch('*.TXT', 0)], [3, -1, 1]);
  assert.deepStrictEqual([list.GetStringLen(2), list.GetStringLen(9), list.GetString(-1)], [1, 0, null]);
  list.RemoveAt(0);
  assert.ok(list.Contains('b.txt'), 'the other one is still there');
  list.Remove('b.txt');
  list.InsertAt(-5, 'first');
  list.ReplaceAt(10, 'last');
  list.ReplaceAt(1, 'B');
  list.Prepend('0');
  assert.deepStrictEqual(texts(list), ['0', 'first', 'B', 'é', 'last']);
  assert.deepStrictEqual([list.Pop(), list.LastString(), list.Length], ['last', 'é', 4]);
  list.Sort(false);
  assert.deepStrictEqual(texts(list), ['é', 'first', 'B', '0']);
  list.Union(list);
  list.Subtract(arrayOf(['first', 'x']));
  assert.deepStrictEqual(texts(list), ['é', 'B', '0', 'é', 'B', '0']);
  list.Subtract(list);
  assert.ok(list.Count === 0 && list.Pop() === null && !list.LastMethodSuccess);
});

test('StringArray: as text, serialized, in files', (t) => {
  const dir = fs.mkdtempSync(path.join(os.tmpdir(), 'lists-'));
  t.after(() => fs.rmSync(dir, { recursive: true }));
  const list = new StringArray();
  list.LoadFromText('a\r\n\r\nb\r\n');
  assert.deepStrictEqual(texts(list), ['a', '', 'b']);
  const otherEnds = new StringArray();
  otherEnds.LoadFromText('a\r\rb\r\r\nc\r');
  assert.deepStrictEqual(texts(otherEnds), ['a', '', 'b', 'c']);
  assert.strictEqual(list.SaveToText(), 'a\r\n\r\nb');
  assert.strictEqual(arrayOf(['', '  a', 'b ']).SaveToText(), '\r\n  a\r\nb ');
  const file = path.join(dir, 'new', 'list.txt');
  assert.ok(list.SaveToFile(file), list.LastErrorText);
  assert.strictEqual(fs.readFileSync(file, 'latin1'), 'a\r\n\r\nb\r\n');
  list.SplitAndAppend('--é--ж', '--');
  assert.ok(list.SaveToFile2(file, 'bom-utf-8'));
  assert.strictEqual(fs.readFileSync(file, 'latin1').slice(0, 4), '\xEF\xBB\xBFa');
  const back = new StringArray();
  assert.ok(back.LoadFromFile(file) && !back.LoadFromFile(file + '.no'));
  assert.match(back.LastErrorText, /LoadFromFile:[^]*path: .*list\.txt\.no[^]*Failed\./);
  assert.deepStrictEqual(texts(back), ['a', '', 'b', 'é', 'ж']);
  const wide = new StringArray();
  fs.writeFileSync(file, '\uFEFFж\nend', 'utf16le');
  assert.ok(wide.LoadFromFile(file));
  const table = new StringTable();
  assert.ok(table.AppendFromFile(99, 'utf-8', file));
  assert.deepStrictEqual([texts(wide), texts(table, 'StringAt')], [['ж', 'end'], ['ж', 'end']]);
  const serialized = arrayOf(['hello', '']).Serialize();
  assert.strictEqual(serialized, 'aGVsbG8=,');
  assert.ok(back.AppendSerialized(serialized));
  assert.deepStrictEqual(texts(back).slice(5), ['hello', '']);
  for (const items of [[''], ['', ''], ['a', '', '']]) {
    const [unpacked, loaded] = [new StringArray(), new StringArray()];
    assert.ok(unpacked.AppendSerialized(arrayOf(items).Serialize()));
    assert.ok(arrayOf(items).SaveToFile2(file, 'utf-8') && loaded.LoadFromFile2(file, 'utf-8'));
    assert.deepStrictEqual([texts(unpacked), texts(loaded)], [items, items]);
  }
});

test('StringTable: lines, parts and searches', () => {
  const table = new StringTable();
  const sb = new StringBuilder();
  sb.Append('a\r\n\rb\n');
  assert.ok(table.AppendFromSb(sb) && table.SplitAndAppend('12x,,"c,d"', ',', true, false) && table.Append(''));
  assert.deepStrictEqual(texts(table, 'StringAt'), ['a', '', 'b', '12x', '', '"c,d"', '']);
  assert.deepStrictEqual([table.IntAt(3), table.IntAt(7), table.IntAt(0)], [12, -1, 0]);
  assert.deepStrictEqual([table.FindSubstring(0, 'C,', false), table.FindSubstring(0, 'C,', true), table.FindSubstring(9, 'a', true)],
    [5, -1, -1]);
  assert.ok(table.StringAt(7) === null && !table.LastMethodSuccess);
  table.Clear();
  assert.strictEqual(table.Count, 0);
  assert.ok(table.SplitAndAppend('МИР—труд—', '—', false, false));
  assert.deepStrictEqual([texts(table, 'StringAt'), table.FindSubstring(0, 'мир', false)], [['МИР', 'труд', ''], 0]);
});

test('Hashtable: keys, numbers, queries', () => {
  const table = new Hashtable();
  const keys = new StringTable();
  assert.ok(!table.GetKeys(keys) && !table.Contains('a') && table.LastMethodSuccess);
  assert.ok(table.AddQueryParams('a=1&b=x%20y&c') && table.AddStr('a', 'é') && table.AddInt('n', -42) && table.AddInt('7', 1));
  assert.deepStrictEqual(['a', 'b', 'c', 'n', 'x'].map((key) => table.LookupStr(key)), ['é', 'x y', '', '-42', null]);
  assert.deepStrictEqual([table.LookupInt('n'), table.LookupInt('x'), table.ContainsIntKey(7)], [-42, 0, true]);
  assert.ok(table.GetKeys(keys));
  assert.deepStrictEqual(texts(keys, 'StringAt').sort(), ['7', 'a', 'b', 'c', 'n']);
  assert.deepStrictEqual([table.Remove('a'), table.Remove('a'), table.LastMethodSuccess], [true, false, true]);
  table.Clear();
  assert.ok(table.GetKeys(keys) && keys.Count === 5);
  assert.ok(table.ClearWithNewCapacity(50));
  keys.Clear();
  assert.ok(table.AddQueryParams('a=1&&=2') && table.GetKeys(keys));
  assert.deepStrictEqual(texts(keys, 'StringAt').sort(), ['', 'a']);
});
