'use strict';
const test = require('node:test');
const assert = require('node:assert');

test('the module loads, also a second time', () => {
  const first = require('../../..');
  const path = require.resolve('../../..');
  for (const key of Object.keys(require.cache)) if (key === path || key.endsWith('.node')) delete require.cache[key];
  assert.deepStrictEqual(Object.keys(require('../../..')), Object.keys(first));
});
