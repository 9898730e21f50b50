'use strict';
const assert = require('node:assert/strict');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, must, scratch } = require('../../support');

const dir = scratch();
const upTo = (length, make) => Array.from({ length }, (_, i) => make(i));
const cells = (csv) => upTo(csv.NumRows, (row) => upTo(csv.GetNumCols(row), (column) => csv.GetCell(row, column)));

function load(text, settings = {}) {
  const csv = Object.assign(new tolvane.Csv(), { Crlf: false }, settings);
  must(csv, 'LoadFromString', text);
  return csv;
}

test('lines fall into cells', () => {
  for (const [text, settings, expected] of [
    ['', {}, []],
    ['a,"b,c",d\r\n"say ""hi""",ab"c,d"e', {}, [['a', 'b,c', 'd'], ['say "hi"', 'ab"c', 'd"e']]],
    ['a;b,c', {}, [['a', 'b,c']]],
    ['Brot;1,50\nMilch;0,99', {}, [['Brot', '1,50'], ['Milch', '0,99']]],
    ['Rohr 3/4",2\nx, "3,4"', {}, [['Rohr 3/4"', '2'], ['x', ' 3,4']]],
    ['a;b;c,d', {}, [['a', 'b', 'c,d']]],
    ['1,"a; b; c"', {}, [['1', 'a; b; c']]],
    ['a;b', { Delimiter: ',' }, [['a;b']]],
    ['a\tb', { Delimiter: '\t,' }, [['a', 'b']]],
    ['é,è', { Delimiter: 'é' }, [['é', 'è']]],
    ['a"b', { Delimiter: '"' }, [['a"b']]],
    ['x,y\n1;2;3', { HasColumnNames: true }, [['1;2;3']]],
    ['a,\n\r \rb\r\n \n\n', {}, [['a', ''], [], [' '], ['b']]],
    ['a\tb\n\t\n \n', { Delimiter: '\t' }, [['a', 'b'], ['', '']]],
    ['"a\r\nb",c', {}, [['a\r\nb', 'c']]],
    ['"a,b",c', { EnableQuotes: false }, [['"a', 'b"', 'c']]],
    ['fifteen letters\\,b,c\\\nd,\\\\,e', { EscapeBackslash: true }, [['fifteen letters,b', 'c\nd', '\\', 'e']]],
    [' a ," b "', { AutoTrim: true }, [['a', 'b']]],
  ]) assert.deepEqual(cells(load(text, settings)), expected, text);
});

test('editing leaves all other text as it was', () => {
  const csv = load('id, name ,x\n"1", b ,c\n2\n3,"y,z"\n', { HasColumnNames: true });
  assert.equal(csv.GetIndex(csv.GetColumnName(1)), 1);
  must(csv, 'SetCell', 1, 3, 'v');
  must(csv, 'SetCellByName', 0, 'name', 'x,"y"');
  must(csv, 'SetCell', 4, 0, '');
  assert.equal(csv.SaveToString(), 'id, name ,x\n"1","x,""y""",c\n2,,,v\n3,"y,z"\n\n""\n');
  must(csv, 'DeleteColumnByName', 'id');
  must(csv, 'DeleteRow', 3);
  must(csv, 'SetColumnName', 0, 'a,b');
  assert.equal(csv.SaveToString(), '"a,b",x\n"x,""y""",c\n,,v\n"y,z"\n\n');
  assert.deepEqual(['id', 'name', 'a,b', 'x'].map((name) => csv.GetIndex(name)), [-1, -1, 0, 1]);
  assert.deepEqual([csv.NumColumns, csv.GetColumnName(9), csv.GetCell(0, 9), csv.GetCell(9, 0)], [2, '', '', null]);
  assert.deepEqual([csv.RowMatches(2, '"Y*', false), csv.RowMatches(2, '"Y*', true)], [true, false]);
  assert.deepEqual([csv.SetCell(9, 1000001, 'x'), csv.SetCell(2e8, 0, 'x'), csv.NumRows], [false, false, 4]);
  const one = load('x');
  for (const value of ['', 'y']) must(one, 'SetCell', 0, 0, value); // which adds no column
  assert.deepEqual(cells(one), [['y']]);
  assert.equal(csv.GetCellByName(0, 'none'), null);
  assert.match(csv.LastErrorText, /Column not found/);
});

test('no cell or row is lost or joins another when a table is saved and loaded', () => {
  const broken = load('1,"Smi\r\nth'); // an upload that ended early
  must(broken, 'SetCell', 0, 2, 'x');
  must(broken, 'SetCell', 1, 0, 'next');
  const narrowed = load('a,b\n,2\n,3', { HasColumnNames: true });
  must(narrowed, 'DeleteColumn', 1);
  const blank = load('x');
  must(blank, 'SetCell', 1, 0, ' ');
  for (const [csv, expected] of [[broken, [['1', 'Smi\r\nth', 'x'], ['next']]], [narrowed, [[''], ['']]], [blank, [['x'], [' ']]]]) {
    assert.deepEqual(cells(csv), expected);
    assert.deepEqual(cells(load(csv.SaveToString(), { HasColumnNames: csv.HasColumnNames })), expected);
  }
});

test('a column keeps its name when another one had the same for a while', () => {
  const csv = load('a,b', { HasColumnNames: true });
  for (const [name, found] of [['a', 1], ['c', 0]]) {
    must(csv, 'SetColumnName', 1, name);
    assert.equal(csv.GetIndex('a'), found);
  }
  csv.Delimiter = ';';
  assert.deepEqual([csv.GetIndex('a'), csv.GetIndex('a,c')], [-1, 0]);
});

test('what is saved tells its delimiter', () => {
  for (const [Delimiter, values, line] of [[',', ['a;b', 'c'], '"a;b",c'], [',', ['', 'a;b;c'], ',"a;b;c"'],
    [';', ['a,b,c', 'd'], '"a,b,c";d'], [';', ['1,50', 'a,b'], '1,50;a,b'], ['\t', ['a,b', 'c'], 'a,b\tc']]) {
    const csv = load('', { Delimiter });
    values.forEach((value, i) => must(csv, 'SetCell', 0, i, value));
    assert.equal(csv.SaveToString(), `${line}\n`);
    if (Delimiter !== '\t') assert.deepEqual(cells(load(line)), [values]);
  }
});

test('values with a backslash read back as they are', () => {
  const csv = load('a,b,c', { EscapeBackslash: true });
  must(csv, 'SetCell', 0, 0, 'x\\');
  must(csv, 'SetCell', 0, 1, 'y\\"\\\\');
  assert.deepEqual(cells(csv), [['x\\', 'y\\"\\\\', 'c']]);
});

test('sorting', () => {
  const csv = load('k,n\nb,1\nthe same start B,2\nA,3\nb,4\nthe same start a,5\nb,6', { HasColumnNames: true });
  const order = (...how) => (must(csv, 'SortByColumn', ...how), cells(csv).map((row) => row[1]).join(''));
  assert.equal(order('k', true, true), '346125');
  assert.equal(order('n', false, true), '654321');
  assert.match(order('k', false, false), /^25[146]{3}3$/);

  // Rising and then falling keys are the worst case of a quicksort that takes its pivot from the middle.
  const keys = upTo(2e5, (i) => String(1e6 + Math.min(i, 2e5 - i)));
  const large = load(`k\n${keys.join('\n')}`, { HasColumnNames: true });
  must(large, 'SortByColumn', 'k', true, true);
  assert.ok(large.SaveToString() === `k\n${keys.sort().join('\n')}\n`);
});

test('rows are deleted and added anywhere', () => {
  const model = upTo(300, String);
  const csv = load(model.join('\n'));
  for (let step = 0; model.length > 0; step++) {
    const row = [0, model.length - 1, (step * step) % model.length, model.length >> 1][step % 7 % 4];
    must(csv, 'DeleteRow', row);
    model.splice(row, 1);
    if (step % 3 === 1) must(csv, 'SetCell', model.push(`new ${step}`) - 1, 0, `new ${step}`);
    assert.equal(csv.SaveToString(), model.map((line) => `${line}\n`).join(''));
  }
});

// Either would take minutes if a call cost as much as the table is long or wide.
test('filtering rows and reading names beside values are linear', () => {
  const long = load('keep\ndrop\n'.repeat(3e5));
  for (let row = 1; row < long.NumRows; row++) long.DeleteRow(row);
  assert.ok(long.SaveToString() === 'keep\n'.repeat(3e5));

  const wide = load(`${upTo(1e5, String)}\n`.repeat(2), { HasColumnNames: true });
  for (let column = 0; column < wide.NumColumns; column++) assert.equal(wide.GetCell(0, column), wide.GetColumnName(column));
});

test('files and charsets', () => {
  const csv = new tolvane.Csv();
  for (const [text, encoding, charset] of [
    ['é;b\r\n', 'utf8', 'ANSI'],
    ['\uFEFFé;b\r\n', 'utf8', 'ANSI'],
    ['é;b\r\n', 'latin1', 'ANSI'],
    ['\uFEFFé;b\r\n', 'utf16le', 'windows-1251'],
    ['é;b\r\n', 'latin1', 'iso-8859-1'],
  ]) {
    must(csv, 'LoadFile2', dir('in.csv', Buffer.from(text, encoding)), charset);
    assert.deepEqual([csv.Delimiter, cells(csv)], [';', [['é', 'b']]]);
    must(csv, 'SaveFile', dir('out.csv'));
    assert.equal(fs.readFileSync(dir('out.csv'), encoding), text);
  }
  // What nobody has changed comes back, also from a file in another charset than the one that it is read in.
  for (const [bytes, charset] of [
    ['8e4d2c418141', 'ANSI'], // Shift_JIS
    ['93fa812c41', 'shift_jis'], // a letter that was cut
    ['8fa2af2c41', 'euc-jp'],
    ['94ee2c41', 'euc-kr'],
    ['e92c41', 'us-ascii'],
  ]) {
    must(csv, 'LoadFile2', dir('in.csv', Buffer.from(bytes, 'hex')), charset);
    must(csv, 'SetCell', 1, 0, 'b');
    must(csv, 'SaveFile', dir('out.csv'));
    assert.equal(fs.readFileSync(dir('out.csv'), 'hex'), `${bytes}0d0a620d0a`);
  }
  must(csv, 'LoadFile2', dir('in.csv', Buffer.from('93fa812c41', 'hex')), 'shift_jis');
  assert.equal(csv.SaveFile2(dir('out.csv'), 'gbk'), false);
  must(csv, 'SaveFile2', dir('out.csv'), 'utf-8');
  assert.equal(fs.readFileSync(dir('out.csv'), 'utf8'), '日\uFFFD,A\r\n');

  must(csv, 'LoadFile2', dir('in.csv', Buffer.from('é;b', 'latin1')), 'iso-8859-1');
  must(csv, 'SetCell', 0, 1, '王'); // which Latin-1 lacks
  must(csv, 'SaveFile', dir('out.csv'));
  assert.equal(fs.readFileSync(dir('out.csv'), 'utf8'), '\uFEFFé;王\r\n');

  const tie = load('a,"b;c"\n1,2');
  assert.deepEqual([tie.Delimiter, cells(tie)], [',', [['a', 'b;c'], ['1', '2']]]);
  must(csv, 'SaveFile2', dir('out.csv'), 'utf-8');
  assert.equal(fs.readFileSync(dir('out.csv'), 'utf8'), 'é;王\r\n');
  assert.deepEqual([csv.LoadFile2(dir('in.csv'), 'no such charset'), csv.NumRows], [false, 0]);
  assert.equal(csv.LoadFile(dir('missing')), false);
});
