'use strict';
// Compares the module with test/data/classes.json: names, numbers of arguments, kinds of results, the success flag, the
// Async twins and what their tasks give. Each method is also called with empty arguments, which finds crashes. Every
// class has a process of its own; `node test/js/surface.test.js Zip` runs one.
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { execFile } = require('node:child_process');
const api = require('../data/classes.json');
const m = require('../..');

// What is still to come: "Class.Member", or "Class.*" for a class of which anything may be missing.
const pending = new Set(fs.readFileSync(path.join(__dirname, '../data/pending.txt'), 'utf8').match(/^[^#\s].*$/gm));
const isUnfinished = (c) => pending.has(`${c.name}.*`);

// Calls that wait for something, or that a faulty build would take for "everything".
const notCalled = new Set(['TreeDelete', 'DirDelete', 'FileDelete', 'DeleteAll']);

// A stream without ends would let each call wait for them.
const impatient = (o) => (o instanceof m.Stream ? Object.assign(o, { ReadTimeoutMs: 10, SinkFile: 'sink' }) : o);

const typeOf = { bool: 'boolean', string: 'string', int: 'number', int64: 'number', double: 'number', function: 'undefined' };
const plain = { string: '', bool: false, int: 0, int64: 0, double: 0, Buffer: Buffer.alloc(0), Date: new Date(0) };
const argument = (kind) => (kind in plain ? plain[kind] : impatient(new m[kind === 'object' ? 'BinData' : kind]()));
const canMake = (kind) => kind in plain || kind === 'object' || kind in m;

function isOfKind(value, kind) {
  if (kind === 'none') return value === undefined;
  if (kind === 'Buffer') return Buffer.isBuffer(value);
  if (kind in typeOf) return typeof value === typeOf[kind] || (kind === 'string' && value === null);
  return value === null || value instanceof (kind === 'Date' ? Date : m[kind]);
}

function expectedFlag(method, result) {
  if (method.lms === 'always-true') return true;
  if (method.lms === 'cleared') return false;
  if (method.lms === 'not-negative') return result >= 0;
  if (method.result === 'Buffer' || method.lms === 'told') return undefined; // either
  if (result instanceof m.HttpResponse && !result.StatusCode) return false; // nobody answered
  return method.result === 'bool' ? result : result !== null;
}

// A difference shows the names, and where the expected ones stand.
const compare = (names, expected) =>
  assert.deepStrictEqual({ 'test/data/classes.json': names.sort() }, { 'test/data/classes.json': expected.sort() });

function checkClass(c) {
  const C = m[c.name];
  const wrong = [];
  const check = (ok, ...what) => ok || wrong.push(what.join(' '));
  const members = [C.prototype, new C()].flatMap(Object.getOwnPropertyNames).filter((name) => name !== 'constructor');
  const isHere = (x) => (isUnfinished(c) ? members.includes(x.name) : !pending.has(`${c.name}.${x.name}`));
  const methods = c.methods.filter(isHere);
  const properties = c.properties.filter(isHere);
  compare(members, [...methods, ...properties].flatMap((x) => (x.async ? [x.name, x.name + 'Async'] : [x.name])));
  const isComplete = methods.length + properties.length === c.methods.length + c.properties.length;
  assert.ok(!isComplete || !isUnfinished(c), `${c.name} is complete: delete "${c.name}.*" in test/data/pending.txt`);

  for (const p of properties) {
    const o = new C();
    const value = o[p.name];
    check(p.type === 'Buffer' ? Buffer.isBuffer(value) : typeof value === typeOf[p.type], 'type of', p.name, typeof value);
    if (p.access === 'r' && p.type === 'bool') {
      o[p.name] = !value;
      check(o[p.name] === value, 'writable', p.name);
    }
  }

  for (const x of methods.filter((x) => x.lms !== 'unchanged' && !notCalled.has(x.name))) {
    for (const name of x.async ? [x.name, x.name + 'Async'] : [x.name]) {
      const o = impatient(new C());
      for (let n = 0; n < 10; n++) {
        if (n === x.args.length) continue;
        assert.throws(() => o[name](...Array(n).fill('')), { name: 'TypeError', message: /^Wrong number of arguments: / },
          `${name} takes ${n} arguments, not ${x.args.length}`);
        check(o.LastMethodSuccess === false, 'flag after a wrong number of arguments to', name);
      }
      if (!x.args.every(canMake)) continue;
      const result = o[name](...x.args.map(argument));
      if (name === x.name) {
        check(isOfKind(result, x.result), x.name, 'gives', result);
        const flag = expectedFlag(x, result);
        check(flag === undefined || o.LastMethodSuccess === flag, 'flag after', name, result, o.LastMethodSuccess);
      } else {
        check(result instanceof m.Task && o.LastMethodSuccess === false, 'no task from', name);
        const kind = x.task || { Buffer: 'bytes' }[x.result] || (x.result in typeOf ? x.result : 'object');
        if (result.Run() && kind !== 'object') check(result.ResultType === kind, name, 'gives', result.ResultType);
      }
    }
  }
  assert.deepStrictEqual(wrong, []);
}

if (process.argv[2]) {
  const cwd = fs.mkdtempSync(path.join(os.tmpdir(), 'surface-'));
  process.chdir(cwd);
  process.on('exit', () => fs.rmSync(cwd, { recursive: true, force: true }));
  for (const name of process.argv.slice(2)) checkClass(api.find((c) => c.name === name));
} else {
  const test = require('node:test');
  test('surface', { concurrency: Math.max(2, os.cpus().length >> 1) }, async (t) => {
    const there = api.filter((c) => c.name in m || !isUnfinished(c));
    compare(Object.keys(m), there.map((c) => c.name));
    const coming = Object.fromEntries(api.map((c) => [c.name, undefined]));
    const reference = fs.readFileSync(path.join(__dirname, '../../index.d.ts'), 'utf8');
    assert.ok(reference === require('../../tools/types')(), 'index.d.ts is out of date: run tools/types');
    assert.deepStrictEqual({ ...(await import('../../index.mjs')) }, { ...coming, ...m, default: m }, 'index.mjs names every class');
    await Promise.all(there.map((c) => t.test(c.name, () => new Promise((resolve, reject) => {
      execFile(process.execPath, [...process.execArgv, __filename, c.name], { timeout: 120e3 }, (error, stdout, stderr) => {
        error ? reject(new Error(`${error.signal || ''}${stdout}${stderr}`)) : resolve();
      });
    }))));
  });
}
