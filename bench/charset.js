'use strict';
// The conversion of a file by Charset, beside iconv.
const fs = require('node:fs');
const { tolvane, scratch, run, must } = require('../test/support');
const { compare } = require('./bench');

const dir = scratch();
const file = dir('text.txt', 'いろはにほへと 漢字 and some ASCII\n'.repeat(1000000));
const charset = Object.assign(new tolvane.Charset(), { ToCharset: 'shift_jis' });
compare(
  'file to Shift_JIS / iconv',
  { bytes: fs.statSync(file).size, turns: 3 },
  () => must(charset, 'ConvertFile', file, dir('ours.txt')),
  () => run('iconv', ['-f', 'utf-8', '-t', 'shift_jis', '-o', dir('theirs.txt'), file]),
);
