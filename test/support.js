'use strict';
// What the tests in js/ and peers/ share: the module, scratch folders, other programs, and calls that must succeed.
// Servers and other peers, real and scripted: see servers.js.
const assert = require('node:assert');
const crypto = require('node:crypto');
const { spawnSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

const tolvane = require('..');
const servers = require('./servers');

// A folder that goes when the process ends. `dir('a.txt')` is a path in it; `dir('a.txt', content)` also writes the file.
function scratch() {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-test-'));
  process.on('exit', () => fs.rmSync(folder, { recursive: true, force: true }));
  return (name = '', content) => {
    const file = path.join(folder, name);
    if (content !== undefined) {
      fs.mkdirSync(path.dirname(file), { recursive: true });
      fs.writeFileSync(file, content);
    }
    return file;
  };
}

// Runs a program and gives its output as bytes. It throws, with the program's complaint, unless the program succeeds.
// The option `from` names a server whose unpacked packages have the program (servers.js).
function run(program, args, options = {}) {
  const env = servers.environmentFor(program, options.env);
  if (program === process.execPath) args = [...process.execArgv, ...args];
  // Node frees nothing when a script ends the process, which is no leak.
  if (env.ASAN_OPTIONS && args.some((arg) => `${arg}`.includes('process.exit'))) env.ASAN_OPTIONS += ':detect_leaks=0';
  const [command, ...words] = servers.inside([program, ...args], options);
  const result = spawnSync(command, words, { maxBuffer: 1 << 30, timeout: 120e3, ...options, env });
  if (result.error && result.error.code !== 'EPIPE') throw result.error;
  assert.strictEqual(result.status, 0, `${program} ${args.join(' ')}: ${result.stderr}`);
  return result.stdout;
}

// Calls a method that must succeed and gives its result; a failure shows the object's log.
function must(object, method, ...args) {
  const result = object[method](...args);
  if (!object.LastMethodSuccess) assert.fail(`${method} failed\n${object.LastErrorText}`);
  return result;
}

// A new private key of Node.js, from PEM: one that Node.js 20 has just generated can't safely be written as JWK. Its
// garbage collector may then wait for a lock that the writing holds, for ever.
const newKey = (type, options) =>
  crypto.createPrivateKey(crypto.generateKeyPairSync(type, options).privateKey.export({ type: 'pkcs8', format: 'pem' }));

const dataFile = (name) => path.join(__dirname, 'data', name);

const { freePort, serve, lacks, playServer, playClient, breakOff } = servers;

// A StringBuilder with a text, and a BinData with bytes.
const builder = (text) => {
  const sb = new tolvane.StringBuilder();
  sb.Append(text);
  return sb;
};
const bytes = (data) => {
  const bd = new tolvane.BinData();
  bd.AppendBinary(Buffer.from(data));
  return bd;
};

// Until the calls of these tasks, which run, wait for their peers. On a busy machine a fixed time alone is too short.
async function untilWaiting(...tasks) {
  const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
  for (const task of tasks) while (task.Inert) await pause(1);
  await pause(100);
}

module.exports = { builder, bytes, tolvane, scratch, run, must, newKey, dataFile, freePort, serve, lacks, playServer, playClient, breakOff, untilWaiting };
