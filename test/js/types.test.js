'use strict';
// The compiler takes index.d.ts, and the examples by it: a misspelt member or a wrong argument in one fails here.
const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');

test('the examples use the classes as index.d.ts describes them', () => {
  const cwd = path.join(__dirname, '../..');
  const examples = fs.readdirSync(path.join(cwd, 'examples')).map((name) => `examples/${name}`);
  const compiler = [require.resolve('typescript/package.json').replace('package.json', 'bin/tsc'), '--noEmit', '--allowJs', '--checkJs',
    '--strict', 'false', '--module', 'nodenext', '--target', 'es2022', '--types', 'node'];
  const { status, stdout, stderr } = spawnSync(process.execPath, [...compiler, ...examples], { cwd, encoding: 'utf8' });
  assert.strictEqual(`${stdout}${stderr}`, '');
  assert.strictEqual(status, 0);
});
