'use strict';
const assert = require('node:assert/strict');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, must, scratch } = require('../../support');

const { JsonArray, JsonObject } = tolvane;
const [STRING, NUMBER, OBJECT, ARRAY, BOOL] = [1, 2, 3, 4, 5];
const dir = scratch();

function load(text, Class = JsonObject) {
  const json = new Class();
  must(json, 'Load', text);
  return json;
}

// Numbers below a limit, the same in every run.
function dice(seed) {
  return (limit) => ((seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0) >>> 8) % limit;
}

function randomValue(roll, depth) {
  const pieces = ['a', 'key', ' ', '"', '/', '\n', '\t', '\x01', '\x7f', 'é', '東', '😀', '.', '[', '}', ',', '\\x', 'long enough to cross a vector'];
  const text = () => Array.from({ length: roll(4) }, () => pieces[roll(pieces.length)]).join('');
  const several = (make) => Array.from({ length: roll(6) }, make);
  switch (roll(depth ? 6 : 3)) {
    case 0: return text();
    case 1: return [0, -1, 2 ** 53, 1e308, -5e-324, 0.1][roll(6)];
    case 2: return [true, false, null][roll(3)];
    case 3: return several(() => randomValue(roll, depth - 1));
    default: return Object.fromEntries(several(() => [text(), randomValue(roll, depth - 1)]));
  }
}

function read(handle) {
  const values = Array.from({ length: handle.Size }, (_, i) => {
    switch (handle.TypeAt(i)) {
      case STRING: return handle.StringAt(i);
      case NUMBER: return Number(handle.StringAt(i));
      case OBJECT: return read(handle.ObjectAt(i));
      case ARRAY: return read(handle.ArrayAt(i));
      case BOOL: return handle.BoolAt(i);
      default: return assert.ok(handle.IsNullAt(i)) ?? null;
    }
  });
  return handle instanceof JsonArray ? values : Object.fromEntries(values.map((value, i) => [handle.NameAt(i), value]));
}

function build(handle, container) {
  for (const [name, value] of Object.entries(container)) {
    const add = (kind, ...args) => must(handle, `Add${kind}At`, -1, ...(Array.isArray(container) ? [] : [name]), ...args);
    if (value === null) add('Null');
    else if (typeof value !== 'object') add({ string: 'String', number: 'Number', boolean: 'Bool' }[typeof value], value);
    else {
      const kind = Array.isArray(value) ? 'Array' : 'Object';
      add(kind);
      build(handle[`${kind}At`](handle.Size - 1), value);
    }
  }
  return handle;
}

test('random documents agree with JSON.parse and JSON.stringify', () => {
  const roll = dice(1);
  const escapeUnicode = (text) => text.replace(/[^\0-\x7e]/g, (c) => `\\u${c.charCodeAt(0).toString(16).padStart(4, '0')}`);
  for (let round = 0; round < 300; round++) {
    const value = { top: randomValue(roll, 4), '': randomValue(roll, 2) };
    const compact = JSON.stringify(value);
    assert.deepEqual(read(load(escapeUnicode(compact))), value);
    const json = load(JSON.stringify(value, null, '\t'));
    assert.deepEqual(read(json), value);
    assert.equal(json.Emit(), compact);
    const built = build(new JsonObject(), value);
    built.EmitCompact = round % 2;
    assert.deepEqual(JSON.parse(built.Emit()), value);
  }
});

test('what is not quite JSON is forgiven by fixed rules', () => {
  for (const [text, expected] of [
    ['', '{}'],
    ['[{"a":1},{"b":2}]', '{"a":1}'],
    ['x {"a":1} {"b":2}', '{"a":1}'],
    ['{"a":[,1,,2,] "b":3,}', '{"a":[1,2],"b":3}'],
    ['{"a" what "ever" : 1}', '{"a":1}'],
    ["{'a':1}", '{}'],
    ['{"a":tru e,"b":1.50E+3}', '{"a":tru,"b":1.50E+3}'],
    ['{"a":1,"a":2}', '{"a":1,"a":2}'],
  ]) assert.equal(load(text).Emit(), expected, text);
  assert.equal(load('{"a":1,"a":2}').IntOf('a'), 1);
});

test('a text that breaks off, or that is something else, fails and gives what it has', () => {
  for (const [text, expected] of [
    ['<html>502 Bad Gateway', '{}'],
    ['\ufeff\n<!doctype HTML><style>p{color:red}</style><script>f({"a":1})</script>', '{}'],
    ['{"a":[1},"b":2', '{"a":[1]}'],
    ['{"a":[1},"b":2 ', '{"a":[1],"b":2}'],
    ['{"a":[1,{"b":["c","d', '{"a":[1,{"b":["c"]}]}'],
    ['{"a":1,"b', '{"a":1}'],
    ['{"a":"b\\', '{}'],
    ['{"a"', '{}'],
    ['[1,2', '{}'],
    ['[{"a":1}', '{"a":1}'],
  ]) {
    const json = load('{"old":1}');
    assert.deepEqual([json.Load(text), json.Emit()], [false, expected], text);
  }
  const array = new JsonArray();
  assert.deepEqual([array.Load('[1,{"a":2}'), array.Emit()], [false, '[1,{"a":2}]']);
});

test('names are compared as they are meant', () => {
  const json = load('{"text\\/html":1,"gr\\u00f6\\u00dfe":2,"a\\\\b":3,"a\\b":4}');
  for (const [name, value] of [['text/html', 1], ['größe', 2], ['gr\\u00f6\\u00dfe', 2], ['a\\\\b', 3], ['a\b', 4]]) {
    assert.equal(json.IntOf(name), value, name);
  }
  assert.ok(json.UpdateInt('text/html', 5) && json.Delete('größe'));
  for (let i = 0; i < 100; i++) json.AppendInt(`m${i}`, i); // enough for an index
  for (let i = 0; i < 9; i++) assert.equal(json.IntOf('text/html'), 5);
  assert.deepEqual([json.Size, json.HasMember('größe')], [103, false]);
});

test('a whole number may be large', () => {
  const json = load('{"a":[]}');
  assert.ok(json.UpdateInt('b', 3e9) && json.AppendInt('c', -(2 ** 40)) && json.ArrayOf('a').AddIntAt(0, 2 ** 53));
  assert.equal(json.Emit(), '{"a":[9007199254740992],"b":3000000000,"c":-1099511627776}');
});

test('indented layout', () => {
  const json = load('{"a":1,"b":[1,{"c":[]}],"never":{},"emptied":{"x":1}}');
  json.ObjectOf('emptied').DeleteAt(0);
  json.EmitCompact = false;
  const lines = ['{', '  "a": 1,', '  "b": [', '    1,', '    {', '      "c": [', '      ]', '    }', '  ],', '  "never": {},', '  "emptied": {', '  }', '}', ''];
  assert.equal(json.Emit(), lines.join('\r\n'));
  json.EmitCrLf = false;
  assert.equal(json.Emit(), lines.join('\n'));
  assert.equal(json.ArrayOf('b[1].c').Emit(), '[\n]\n');
});

test('variables are replaced and empty members left out', () => {
  const json = load('{"none":"{$none}","s":"<{$q}>","n":"{$i.n}","list":["{$none}"],"o":{},"last":[]}');
  const subs = new tolvane.Hashtable();
  subs.AddStr('q', 'a"b');
  subs.AddInt('n', 7);
  assert.equal(json.EmitWithSubs(subs, true), '{"s":"<a\\"b>","n":7,"list":[""]}');
  assert.equal(json.EmitWithSubs(subs, false), '{"none":"","s":"<a\\"b>","n":7,"list":[""],"o":{},"last":[]}');
});

test('reading by path', () => {
  const json = load('{"a":{"b":[0,{"c":"x"},[5,6]]},"d.e":{"f g":true},"":"empty","q\\"":"null"}');
  [json.I, json.J, json.K] = [1, 2, 0];
  for (const [path, expected, message] of [
    ['a.b[1].c', 'x'],
    [' .a.b[index] .c', 'x'],
    ['a.b[J][k]', '5'],
    ['a.b[2]', '[5,6]'],
    ['"d.e".f g', 'true'],
    ['""', 'empty'],
    ['q"', 'null'],
    ['q\\"', 'null'],
    ['', null, 'StringOf'],
    ['a', null, 'Path did not end at a JSON value (3)'],
    ['a.x', null, 'memberName: x'],
    ['a.b[*]', null, 'JSON array index out-of-bounds'],
    ['a.b[1', null, "Did not find closing ']'"],
    ['a[0]', null, 'Value expected to be an array.'],
    ['a.b.c', null, 'Value expected to be an object.'],
    ['a.b[0].c', null, 'JSON path error: expected an object.'],
    ['a.b[1][0]', null, 'JSON path error: expected an array.'],
    ['a.b[0][0]', null, 'Not an array value'],
    ['"a\\', null, 'JSON path syntax error..'],
  ]) {
    assert.equal(json.StringOf(path), expected, path);
    if (message) assert.ok(json.LastErrorText.includes(message), json.LastErrorText);
  }
  assert.deepEqual(['a', 'a.b', 'a.b[0]', 'none'].map((path) => json.JsonTypeOf(path)), [-1, ARRAY, NUMBER, -1]);
  assert.deepEqual(['a', 'a.b'].map((path) => json.SizeOfArray(path)), [-1, 3]);
  assert.equal(json.IsNullOf('q"'), true);
  json.DelimiterChar = ' /x';
  json.PathPrefix = ' d.e/ ';
  assert.equal(json.BoolOf('f g'), true);
});

test('updating by path makes what is missing', () => {
  const json = new JsonObject();
  must(json, 'UpdateString', 'x.list[5].id', 'a"\\\t');
  must(json, 'SetIntOf', 'x.list[][0]', -3);
  must(json, 'UpdateNumber', 'x.n', 12.5);
  must(json, 'UpdateNull', 'x.list[*]');
  must(json, 'UpdateNewObject', 'x');
  must(json, 'UpdateNewObject', 'o');
  must(json, 'UpdateBool', 'evil":1,"admin', true);
  assert.equal(json.UpdateString('x', 'no'), false);
  assert.equal(json.UpdateNewArray('x'), false);
  assert.deepEqual(read(json), { x: { list: [{ id: 'a"\\\t' }, [-3], null], n: 12.5 }, o: {}, 'evil":1,"admin': true });
  const list = json.ArrayOf('x.list');
  must(json, 'UpdateNewArray', 'x.list');
  must(list, 'AddIntAt', 0, 1);
  assert.equal(json.StringOf('x.list'), '[1]');
});

test('random edits of a wide object and an array agree with a model', () => {
  const roll = dice(2);
  const model = Array.from({ length: 40 }, (_, i) => [`m${i}`, i]);
  const text = () => `{${model.map(([name, value]) => `"${name}":${value}`)}}`;
  const json = load(text());
  const array = load(`[${model.map(([, value]) => value)}]`, JsonArray);
  for (let step = 0; step < 3000; step++) {
    const [i, j, name] = [roll(model.length), roll(model.length), `m${roll(90)}`];
    const keepsIndex = step % 1000 > 200; // long times of appending, deleting and renaming alone
    const kind = model.length < 20 ? 0 : keepsIndex ? [0, 2, 4][roll(3)] : roll(5);
    const at = keepsIndex && kind === 0 ? model.length : [0, i, model.length][roll(3)];
    if (kind <= 1) (model.splice(at, 0, [name, step]), json.AddIntAt(at, name, step), array.AddIntAt(at, step));
    if (kind === 2 || (kind === 1 && step % 8)) (model.splice(at, 1), json.DeleteAt(at), array.DeleteAt(at));
    if (kind === 3) (([model[i], model[j]] = [model[j], model[i]]), json.Swap(i, j), array.Swap(i, j));
    if (kind === 4) ((model[i][0] = name), json.RenameAt(i, name));
    for (let n = roll(12); n > 0; n--) {
      const wanted = `m${roll(90)}`;
      assert.equal(json.IndexOf(wanted), model.findIndex(([name]) => name === wanted));
    }
  }
  assert.equal(json.Emit(), text());
  assert.deepEqual(read(array), model.map(([, value]) => value));
});

test('handles follow their node, and fail when it is gone', () => {
  const root = load('{"other":0,"a":{"list":[{"deep":1}]}}');
  const [a, list, deep] = [root.ObjectOf('a'), root.ArrayOf('a.list'), root.FindObjectWithMember('deep')];
  const clone = root.Clone();
  root.Delete('other');
  for (let i = 0; i < 100; i++) list.AddObjectAt(0);
  deep.Load('{"deep":[2]}');
  assert.equal(root.IntOf('a.list[100].deep[0]'), 2);
  assert.equal(deep.GetDocRoot().Emit(), root.Emit());

  a.Clear();
  assert.equal(root.Emit(), '{"a":{}}');
  assert.deepEqual([list.Size, list.AddNullAt(0), list.Emit(), list.TypeAt(0), list.FindString('*', true)], [0, false, null, -1, -1]);
  assert.deepEqual([deep.Size, deep.UpdateInt('x', 1), deep.Emit(), deep.TypeAt(0), deep.Clone()], [0, false, null, 0, null]);
  deep.Load('{"own":1}');
  assert.deepEqual([deep.Emit(), root.Emit(), clone.IntOf('a.list[0].deep')], ['{"own":1}', '{"a":{}}', 1]);
});

test('arrays and records', () => {
  const array = load('[1,"Two",{"n\\u0061me":"Ann","age":3},{"name":"Bob","pet":{"kind":"cat"}},[]]', JsonArray);
  assert.deepEqual([array.FindString('t*', false), array.FindString('t*', true)], [1, -1]);
  assert.deepEqual([array.FindObject('name', 'A*', true), array.FindObject('age', '4', true)], [2, -1]);
  assert.deepEqual([array.ArrayAt(0), array.ObjectAt(-1), array.SetIntAt(2, 0), array.SetBoolAt(4, true)], [null, null, false, true]);
  assert.equal(array.Load('{"a":1}'), false);
  assert.match(array.LastErrorText, /Unable to get array at index 0/);
  assert.equal(new JsonArray().Emit(), '[]');

  const json = load(`{"people":${array.Emit()}}`);
  assert.equal(json.FindRecord('people', 'pet.kind', 'C*', false).StringOf('name'), 'Bob');
  assert.equal(json.FindRecordString('people', 'name', 'Bob', true, 'pet.kind'), 'cat');
  assert.equal(json.FindRecord('people', 'name', 'bob', true), null);
});

test('files, builders, bytes, tables and predefined texts', () => {
  assert.equal(load(dir('object.json', '\uFEFF{"é":1}')).Emit(), '{"é":1}');
  for (const mark of ['\uFEFF', '']) {
    const wide = Buffer.from(`${mark}{"é":"日本語日本語"}`, 'utf16le');
    for (const bytes of [wide, Buffer.from(wide).swap16()]) assert.equal(load(dir('wide.json', bytes)).Emit(), '{"é":"日本語日本語"}');
  }
  assert.equal(load(dir('array.json', '\uFEFF["é"]'), JsonArray).Emit(), '["é"]');
  for (const Class of [JsonObject, JsonArray]) { // a text that came from somebody else names no file
    const path = new tolvane.StringBuilder();
    path.Append(dir(Class === JsonArray ? 'array.json' : 'object.json'));
    assert.equal(new Class().LoadSb(path), false);
  }
  assert.equal(new JsonObject().Load(dir()), false);
  assert.equal(new JsonObject().LoadFile(dir('missing')), false);

  const [json, builder, bytes, table] = [new JsonObject(), new tolvane.StringBuilder(), new tolvane.BinData(), new tolvane.StringTable()];
  builder.Append('é');
  bytes.AppendEncoded('00FF', 'hex');
  ['x', '"'].forEach((text) => table.Append(text));
  must(json, 'UpdateSb', 's', builder);
  must(json, 'UpdateBd', 'b', 'base64', bytes);
  must(json, 'AppendStringArray', 't', table);
  const text = '{"s":"é","b":"AP8=","t":["x","\\""]}';
  must(json, 'WriteFile', dir('out.json'));
  assert.equal(fs.readFileSync(dir('out.json'), 'utf8'), text);
  must(json, 'BytesOf', 'b', ' base64 ', bytes);
  must(json, 'BytesOf', 's', '', bytes);
  assert.equal(bytes.GetEncoded('hex'), '00FF00FFC3A9');
  must(json, 'StringOfSb', 'b', builder);
  must(json, 'EmitSb', builder);
  assert.equal(builder.GetAsString(), `éAP8=${text}`);
  must(json, 'EmitBd', bytes);
  must(json, 'Predefine', 'sample');
  for (const [method, source] of [['LoadSb', builder], ['LoadBd', bytes], ['LoadPredefined', 'sample']]) {
    const copy = new JsonObject();
    must(copy, method, source);
    assert.equal(copy.Emit(), text);
  }
  assert.equal(json.LoadPredefined('unknown'), false);
});

test('dates', () => {
  const json = load('{"d":["2019-03-21T12:15:00+02:00","\\/Date(1553163300000)\\/","Thu, 21 Mar 2019 10:15:00 GMT"],"no":"never"}');
  for (json.I = 0; json.I < 3; json.I++) {
    const [time, fields] = [new tolvane.QxDateTime(), new tolvane.DtObj()];
    must(json, 'DateOf', 'd[i]', time);
    must(json.ArrayOf('d'), 'DtAt', json.I, false, fields);
    assert.deepEqual([time.GetAsUnixTime(false), fields.Day, fields.Hour, fields.Utc], [1553163300, 21, 10, true]);
  }
  assert.equal(json.DateOf('no', new tolvane.QxDateTime()), false);
});

test('Firebase events', () => {
  for (const [name, path, data, expected] of [
    ['put', '/', { z: 1 }, { z: 1 }],
    ['put', '/', null, {}],
    ['PUT', '/u/a', null, { u: { b: 2 } }],
    ['put', '/u', { 'x.y': [1] }, { u: { 'x.y': [1] } }],
    ['put', '/u', '123', { u: '123' }],
    ['put', '/u', 1e99, { u: 1e99 }],
    ['put', '/u/a', [1, [{ x: 'ä"\n' }], 'z'], { u: { a: [1, [{ x: 'ä"\n' }], 'z'], b: 2 } }],
    ['put', '/u/c/d', null, { u: { a: 1, b: 2 } }],
    ['patch', '/v/w', { a: [1], n: 2e99 }, { u: { a: 1, b: 2 }, v: { w: { a: [1], n: 2e99 } } }],
    ['put', '/u', '2020-01-31', { u: '2020-01-31' }],
    ['put', '/u', '{"a":"\\', { u: '{"a":"\\' }],
    ['put', '/u/c/d', true, { u: { a: 1, b: 2, c: { d: true } } }],
    ['patch', '/u', { a: 'x"', c: { d: 1 }, b: [] }, { u: { a: 'x"', b: [], c: { d: 1 } } }],
    ['patch', '/', { u: 0, v: null }, { u: 0 }],
    ['patch', '/', { 'u/a': null, 'v/w': 3 }, { u: { b: 2 }, v: { w: 3 } }],
    ['patch', '/u/a', { c: 3 }, { u: { a: { c: 3 }, b: 2 } }],
    ['put', '/u/a/c', 3, { u: { a: { c: 3 }, b: 2 } }],
    ['keep-alive', '/', null, { u: { a: 1, b: 2 } }],
  ]) {
    const json = load('{"u":{"a":1,"b":2}}');
    must(json, 'FirebaseApplyEvent', name, JSON.stringify({ path, data }));
    assert.deepEqual(JSON.parse(json.Emit()), expected);
  }
  const list = load('{"list":[{"n":1},2]}');
  for (const [path, data] of [['/list/0/n', 3], ['/list/1', [4]], ['/list/2', 'new'], ['/list/1/1', 5]])
    must(list, 'FirebaseApplyEvent', 'put', JSON.stringify({ path, data }));
  assert.equal(list.FirebaseApplyEvent('put', '{"path":"/list/9","data":1}'), false);
  assert.deepEqual(JSON.parse(list.Emit()), { list: [{ n: 3 }, [4, 5], 'new'] });

  const json = new JsonObject();
  must(json, 'FirebasePut', 'a/b', '"x\\ny"');
  must(json, 'FirebasePut', 'a/c', '"x","admin":"y"');
  must(json, 'FirebasePatch', 'a', '{"d":1}');
  assert.deepEqual(JSON.parse(json.Emit()), { a: { b: 'x\ny', c: 'x","admin":"y', d: 1 } });
  assert.equal(json.FirebasePatch('a/b', '{}'), false);
  assert.equal(json.FirebaseApplyEvent('other', '{"data":1}'), false);
  assert.equal(json.FirebaseApplyEvent('put', '{"path":"/"}'), false);
});

test('depth and width cost neither stack nor more than linear time', () => {
  const depth = 1e6;
  const json = load(`{"a":${'['.repeat(depth)}{"found":1}${']'.repeat(depth)}}`);
  assert.equal(json.Emit().length, 2 * depth + 17);
  assert.equal(json.FindObjectWithMember('found').Size, 1);
  assert.equal(json.IntOf(`a${'[0]'.repeat(depth)}.found`), 1);
  json.Load('{"a":'.repeat(1e4) + '1}');
  json.EmitCompact = false;
  assert.ok(json.Emit().length < 1e4 * 420);

  const [wide, count] = [new JsonObject(), 1e5];
  for (let i = 0; i < count; i++) wide.UpdateInt(`m${i}`, i);
  assert.deepEqual([wide.Size, wide.IntOf('m77777')], [count, 77777]);
  for (let i = count; i-- > 0; ) wide.Rename(`m${i}`, `n${i}`);
  for (let i = 0; i < count / 2; i++) wide.Delete(`n${i}`) && wide.Delete(`n${count - 1 - i}`);
  assert.equal(wide.Size, 0);
});
