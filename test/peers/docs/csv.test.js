'use strict';
// Tables go to the csv module of Python and come from it.
const assert = require('node:assert/strict');
const { test } = require('node:test');
const { tolvane, must, run, scratch } = require('../../support');

const file = scratch()('table.csv');
const python = (code, delimiter, input) => run('python3', ['-c', `import csv, json, sys\n${code}`, file, delimiter], { input });
const upTo = (length, make) => Array.from({ length }, (_, i) => make(i));

const pieces = ['', 'a', '"', '""', ',', ';', '\t', '|', '\r\n', '\n', '\r', ' ', '\\', 'é東😀', 'a text of more than one vector'];
const table = upTo(pieces.length ** 3, (i) =>
  [String(i), ...upTo(i % 5, (c) => [0, 1, 2].map((d) => pieces[(Math.floor(i / pieces.length ** d) + c) % pieces.length]).join(''))]);

for (const Delimiter of [',', ';', '\t', '|']) {
  test(`delimiter ${JSON.stringify(Delimiter)}, both directions`, () => {
    const csv = Object.assign(new tolvane.Csv(), { Delimiter });
    table.forEach((cells, row) => cells.forEach((cell, column) => must(csv, 'SetCell', row, column, cell)));
    must(csv, 'SaveFile', file);
    const reader = "json.dump(list(csv.reader(open(sys.argv[1], newline='', encoding='utf-8'), delimiter=sys.argv[2])), sys.stdout)";
    assert.deepEqual(JSON.parse(python(reader, Delimiter)), table);

    const writer = "with open(sys.argv[1], 'w', newline='', encoding='utf-8') as f: csv.writer(f, delimiter=sys.argv[2]).writerows(json.load(sys.stdin.buffer))";
    python(writer, Delimiter, JSON.stringify(table));
    must(csv, 'LoadFile', file);
    must(csv, 'DeleteColumn', 1);
    assert.deepEqual(upTo(csv.NumRows, (row) => upTo(csv.GetNumCols(row), (column) => csv.GetCell(row, column))),
      table.map((cells) => cells.toSpliced(1, 1)));
  });
}
