'use strict';
// Runs bench/in_node/unicode.cpp as it is, and as on a processor without AVX-512.
const { spawnSync } = require('node:child_process');
const path = require('node:path');

const file = path.join(__dirname, '../build/default/bench_unicode.node');
for (const [kind, env] of [['all instructions', {}], ['AVX2 only', { SIMDUTF_FORCE_IMPLEMENTATION: 'haswell' }]]) {
  console.log(`with ${kind}`);
  const load = `process.dlopen({ exports: {} }, ${JSON.stringify(file)})`;
  spawnSync(process.execPath, ['-e', load], { env: { ...process.env, ...env }, stdio: 'inherit' });
}
