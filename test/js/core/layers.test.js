'use strict';
// Who includes whom. Headers keep to the layers of docs/architecture.md without exception; a source may reach above its
// own level only where this list says so.
const assert = require('node:assert');
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');

const layers = [
  ['platform', 'core'], ['text', 'io'], ['xml', 'docs', 'compress', 'pki/asn1'], ['crypto'], ['pki'],
  ['xml/signature', 'xml/xmp', 'archive', 'net'], ['mail/mime'], ['http'], ['ssh', 'ftp', 'mail'], ['binding'],
];
const rooms = ['object', 'bytes', 'string', 'lists', 'log', 'call', 'classes']; // of core
const reachAbove = new Set(['core > text', 'core > io', 'core > crypto', 'core > docs', 'text > docs',
  'xml > crypto', 'pki/asn1 > crypto', 'crypto > pki', 'http > ssh']);

const folders = layers.flatMap((names, level) => names.map((name) => ({ name, level }))).sort((a, b) => b.name.length - a.name.length);
const folderOf = (file) => folders.find(({ name }) => file.startsWith(`${name}/`));
const roomOf = (file) => (file.startsWith('core/') ? rooms.indexOf(file.split('/')[1]) : -1);

test('no header includes what stands above it, and no source but the known ones', () => {
  const src = path.join(__dirname, '../../../src');
  const wrong = [], used = new Set();
  for (const file of fs.readdirSync(src, { recursive: true }).filter((name) => /\.(h|cpp)$/.test(name))) {
    const own = folderOf(file);
    assert.ok(own, `${file}: its folder stands in no layer`);
    for (const [, included] of fs.readFileSync(path.join(src, file), 'utf8').matchAll(/^#include "([^"]+)"/gm)) {
      const other = folderOf(included), pair = `${own.name} > ${other?.name}`;
      const isHigher = other && other.level > own.level;
      if (isHigher) used.add(pair);
      const isHigherRoom = file.endsWith('.h') && roomOf(included) > roomOf(file) && roomOf(file) >= 0;
      if (isHigherRoom || (isHigher && (file.endsWith('.h') || !reachAbove.has(pair)))) wrong.push(`${file} includes ${included}`);
    }
  }
  assert.deepStrictEqual(wrong, []);
  assert.deepStrictEqual([...reachAbove].filter((pair) => !used.has(pair)), [], 'exceptions that nobody needs any more');
});
