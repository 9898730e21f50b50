'use strict';
// Csv beside the csv module of Python, on a file of a million rows. Python's times include its start, some 20 ms.
const { Csv } = require('..');
const { run, scratch } = require('../test/support');
const { compare } = require('./bench');

const rows = 1e6;
const line = (i) => `${i},"Name, number ${(i * 7919) % rows}",${i / 8},plain text of some length,"say ""${i % 100}""",2020-01-01\r\n`;
const text = 'id,name,amount,text,quoted,date\r\n' + Array.from({ length: rows }, (_, i) => line(i)).join('');
const dir = scratch();
const input = dir('in.csv', text);
const size = { bytes: text.length, turns: 2 };

const python = (work) => () =>
  run('python3', ['-c', `import csv, gc, sys\ngc.disable()\nrows = csv.reader(open(sys.argv[1], newline=''))\n${work}`, input, dir('theirs.csv')]);
const csv = new Csv();
csv.HasColumnNames = true;

compare('load / Python csv', size, () => csv.LoadFile(input), python('rows = list(rows)'));
compare('load, read a column / Python csv', size, () => {
  csv.LoadFile(input);
  for (let row = 0; row < rows; row++) csv.GetCell(row, 1);
}, python('for row in rows: row[1]'));
compare('load, read all cells / Python csv', size, () => {
  csv.LoadFile(input);
  for (let row = 0; row < rows; row++) for (let column = 0; column < 6; column++) csv.GetCell(row, column);
}, python('for row in rows:\n  for cell in row: pass'));
compare('load, sort, save / Python csv', size, () => {
  csv.LoadFile(input);
  csv.SortByColumn('name', true, true);
  csv.SaveFile(dir('ours.csv'));
}, python("csv.writer(open(sys.argv[2], 'w', newline='')).writerows(sorted(rows, key=lambda row: row[1]))"));
