'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run } = require('../../support');

const dir = scratch();

function walk(properties) {
  const tree = Object.assign(new tolvane.DirTree(), properties);
  const entries = [];
  for (tree.BeginIterate(); !tree.DoneIterating; tree.AdvancePosition()) {
    assert.strictEqual(tree.FullPath, dir(`src/${tree.RelativePath}`));
    entries.push(tree.RelativePath + (tree.IsDirectory ? '/' : ` ${tree.FileSize64} ${tree.FileSize32}`));
  }
  assert.deepStrictEqual([tree.FullPath, tree.AdvancePosition()], ['', false]);
  return entries;
}

test('a walk is breadth-first, sorted, and ends in spite of links', () => {
  for (const name of ['src/a\\b', 'src/Z', 'src/lib/src/x.c', 'other/o']) dir(name, 'abc');
  fs.truncateSync(dir('src/Z'), 5e9);
  run('mkfifo', [dir('src/pipe')]);
  const links = { 'src/broken': 'none', 'src/lib/up': '..', 'src/root': '/', 'src/out': '../other', 'other/in': '../src' };
  for (const [link, target] of Object.entries(links)) fs.symlinkSync(target, dir(link));
  const top = ['Z 5000000000 0', 'a\\b 3 3', 'lib/', 'out/', 'root/'];
  assert.deepStrictEqual(walk({ BaseDir: dir('src/'), Recurse: false }), top);
  assert.deepStrictEqual(walk({ BaseDir: dir('src') }), [...top, 'lib/src/', 'lib/up/', 'out/in/', 'out/o 3 3', 'lib/src/x.c 3 3']);
});

test('a walk that cannot begin says why', () => {
  for (const [BaseDir, reason] of [[dir('missing'), /No such file/], [dir('file', ''), /Not a directory/]]) {
    const tree = Object.assign(new tolvane.DirTree(), { BaseDir });
    assert.deepStrictEqual([tree.BeginIterate(), tree.DoneIterating], [false, true]);
    assert.match(tree.LastErrorText, reason);
  }
});
