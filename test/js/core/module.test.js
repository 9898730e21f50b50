'use strict';
const test = require('node:test');
const assert = require('node:assert');
const { run } = require('../../support');

test('the module loads, also a second time', () => {
  const first = require('../../..');
  const path = require.resolve('../../..');
  for (const key of Object.keys(require.cache)) if (key === path || key.endsWith('.node')) delete require.cache[key];
  assert.deepStrictEqual(Object.keys(require('../../..')), Object.keys(first));
});

// The loader would notice a function that is declared and never defined only when a script reaches it.
test('the module lacks none of its own functions, and links no codec of others', () => {
  const file = Object.keys(require.cache).find((key) => /tolvane-\d+\.node$/.test(key));
  assert.doesNotMatch(run('nm', ['-DC', '--undefined-only', file]).toString(), /tolvane/);
  if (file.includes('default')) // what it shows to others, Node.js could take for its own, and the other way round
    assert.match(run('nm', ['-D', '--defined-only', file]).toString(), /^\w+ T node_register_module_v\d+\n$/);
  const libraries = run('readelf', ['-d', file]).toString().match(/(?<=Shared library: \[)[\w+-]+/g);
  assert.deepStrictEqual(libraries.filter((name) => !/^(ld-linux.*|lib(c|m|resolv|stdc\+\+|gcc_s|[at]san|ubsan))$/.test(name)), []);
});
