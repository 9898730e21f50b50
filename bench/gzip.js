'use strict';
// The class Gzip beside Node's zlib, as a script sees them.
const fs = require('node:fs');
const path = require('node:path');
const zlib = require('node:zlib');
const { compare } = require('./bench');
const { Gzip } = require('..');

const headers = path.resolve(process.execPath, '../../include/node');
const names = fs.readdirSync(headers, { recursive: true }).filter((name) => name.endsWith('.h'));
const text = Buffer.concat(names.map((name) => fs.readFileSync(path.join(headers, name)))).subarray(0, 8 << 20);
const program = fs.readFileSync(process.execPath).subarray(16e6, 24e6);
const gzip = new Gzip();

for (const [name, data, calls] of [['text', text, 1], ['program', program, 1], ['10 KB', text.subarray(0, 1e4), 300], ['100 bytes', text.subarray(0, 100), 2000]]) {
  const packed = zlib.gzipSync(data);
  const options = { bytes: calls === 1 ? data.length : 0, calls };
  const repeated = (work) => () => { for (let i = 0; i < calls; i++) work(); };
  compare(`${name}, gzip, Node`, options, repeated(() => gzip.CompressMemory(data)), repeated(() => zlib.gzipSync(data)));
  compare(`${name}, gunzip, Node`, options, repeated(() => gzip.UncompressMemory(packed)), repeated(() => zlib.gunzipSync(packed)));
}
