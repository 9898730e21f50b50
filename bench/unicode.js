'use strict';
// Runs bench/in_node/unicode.cpp as it is, and as on a processor without AVX-512.
const { spawnSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

// A copy, since what the linker has just written may lie so in memory that each call takes some nanoseconds more.
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'bench-'));
const file = path.join(folder, 'unicode.node');
fs.copyFileSync(path.join(__dirname, '../build/default/bench_unicode.node'), file);
for (const [kind, env] of [['all instructions', {}], ['AVX2 only', { SIMDUTF_FORCE_IMPLEMENTATION: 'haswell' }]]) {
  console.log(`with ${kind}`);
  const load = `process.dlopen({ exports: {} }, ${JSON.stringify(file)})`;
  spawnSync(process.execPath, ['-e', load], { env: { ...process.env, ...env }, stdio: 'inherit' });
}
fs.rmSync(folder, { recursive: true });
