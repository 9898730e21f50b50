'use strict';
// Calls random members of all classes in random order, with odd values, until something breaks. For tools/random-calls:
//
//   node --expose-gc fuzz/calls.js SEED SECONDS [CLASS ...]   makes up the calls
//   node --expose-gc fuzz/calls.js <SCRIPT                    makes those of a script
//
// Each step is a line of JavaScript, which is printed before it runs. So what was printed is a script that does it all
// once more, and of which lines can be left out until only the fault remains. Lines that begin with a number in a comment
// are those of a worker thread.
const { fork } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const { isMainThread, Worker, workerData } = require('node:worker_threads');
const classes = require('../test/data/classes.json');
const tolvane = require('..');
const Values = require('./call_values');

// Such calls delete files and connect to anybody.
function isCaged() {
  const mounts = fs.readFileSync('/proc/self/mountinfo', 'utf8').trim().split('\n').map((line) => line.split(' '));
  const writable = mounts.filter(([, , , , place, options]) => !/^ro\b/.test(options) && !place.startsWith('/dev/'));
  return writable.every(([, , , , place]) => place === '/tmp') &&
    Object.values(os.networkInterfaces()).flat().every((network) => network.internal);
}

// Those that wait for somebody as long as it takes are left out.
for (const c of classes) c.methods = c.methods.filter((method) => !/^(Monitor|RunStream)$/.test(method.name));
const byName = Object.fromEntries(classes.map((c) => [c.name, c]));
const kindOf = (value) => (Buffer.isBuffer(value) ? 'Buffer' : typeof value === 'string' ? 'string' : value?.constructor?.name);

// --- What the lines use, besides the classes ---

const helpers = {
  ...tolvane,
  data: Values.data,
  text: (name) => Values.data(name).toString('latin1'),
  // An object that waits for nobody.
  quick(object) {
    for (const { name, access } of byName[kindOf(object)].properties) if (access !== 'r' && Values.isWait(name)) object[name] = 20;
    return object;
  },
  // One that is connected to the SSH server, and let in.
  logIn(object) {
    object.Connect('127.0.0.1', 22);
    object.AuthenticatePw('joe', 'Secret1');
    object.InitializeSftp?.();
    return object;
  },
  pause: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
  done() {},
  // A function that makes a call of its own, but not once more within that.
  busy(call, answer) {
    let left = 3;
    return () => {
      if (left-- > 0) try { call(); } catch { /* as if it had not been made */ }
      return answer;
    };
  },
  // A value whose conversion makes a call of its own.
  sly(call, value) {
    const convert = helpers.busy(call, value);
    return { toString: convert, valueOf: convert };
  },
};

// --- Running a line ---

const typeOf = { bool: 'boolean', string: 'string', int: 'number', int64: 'number', double: 'number' };

function isOfKind(value, kind) {
  if (kind === 'none') return value === undefined;
  if (kind === 'Buffer') return Buffer.isBuffer(value);
  if (kind in typeOf) return typeof value === typeOf[kind] || (kind === 'string' && value === null);
  return value === null || value instanceof (kind === 'Date' ? Date : tolvane[kind]);
}

function hasRightFlag(method, result, flag) {
  if (method.lms === 'unchanged' || method.result === 'Buffer') return true;
  if (method.lms === 'always-true') return true; // unless a text with a NUL was refused
  if (method.lms === 'cleared') return !flag;
  if (method.lms === 'not-negative') return flag === result >= 0;
  return flag === (method.result === 'bool' ? result : result !== null);
}

function fail(message) {
  fs.writeSync(2, `FAULT: ${message}\n`);
  process.exit();
}

const mark = isMainThread ? '' : `/*${workerData.number}*/ `;

const restless = '// with tasks and functions';

// In a calm script no task and no function of the script comes between a call and its flag.
async function run(line, isCalm) {
  fs.writeSync(1, `${mark}${line}\n`);
  let result;
  try {
    result = await (0, eval)(line);
  } catch (error) {
    if (!(error instanceof Error)) fail(`thrown: ${error}`);
    if (!/^(TypeError|ReferenceError|RangeError)$/.test(error.name)) fail(error.stack);
    return undefined;
  }
  const [, object, member] = /^(?:\w+ = )?(\w+)\.(\w+)\(/.exec(line) || [];
  const method = byName[kindOf(globalThis[object])]?.methods.find((m) => m.name === member);
  if (method && isCalm) {
    if (!isOfKind(result, method.result)) fail(`${member} gives ${result}`);
    const flag = globalThis[object].LastMethodSuccess;
    if (!hasRightFlag(method, result, flag)) fail(`${member} gives ${result}, but LastMethodSuccess is ${flag}`);
  }
  return result;
}

// --- Making up lines ---

const variables = (code) => code.replace(/'[^']*'/g, '').match(/\b[a-z]\w*\d+\b/g) || [];

class Caller {
  constructor(seed, names) {
    this.values = new Values(seed, this);
    this.isCalm = this.chance(0.5);
    this.pool = new Map(); // names of variables, with the kinds of their values
    this.count = 0;
    this.proven = {}; // arguments with which a method has succeeded
    // Few classes, so that their objects come far.
    this.classes = names.length ? names.map((name) => byName[name]) : Array.from({ length: 6 }, () => this.pick(classes));
    this.needed = this.classes.flatMap((c) => c.methods).flatMap((method) => method.args).filter((kind) => kind in byName);
  }

  pick(list) { return list[Math.floor(this.values.random() * list.length)]; }
  chance(share) { return this.values.random() < share; }

  // A variable of a kind, or undefined.
  known(kind) {
    return this.pick([...this.pool.keys()].filter((name) => kind === 'object' ? this.pool.get(name) in byName : this.pool.get(name) === kind));
  }

  keep(name, value) {
    const kind = kindOf(value);
    if (kind in byName || kind === 'string' || kind === 'Buffer') this.pool.set(name, kind);
    else this.pool.delete(name);
  }

  argumentsOf(c, method) {
    const proven = this.proven[`${c.name}.${method.name}`];
    if (proven && this.chance(0.3)) return this.pick(proven);
    return method.args.map((kind, i) => this.values.make(kind, [c.name, method.name, Values.nameOf(c, method.name, i), i])).join(', ');
  }

  call(name, methods = byName[this.pool.get(name)].methods) {
    const method = this.pick(methods);
    return { method, code: `${name}.${method.name}(${this.argumentsOf(byName[this.pool.get(name)], method)})` };
  }

  learn(line) {
    const [, object, method, args] = /^(?:\w+ = )?(\w+)\.(\w+)\((.+)\)$/.exec(line) || [];
    const live = globalThis[object];
    if (live?.LastMethodSuccess && !variables(args).length) (this.proven[`${kindOf(live)}.${method}`] ||= []).push(args);
  }

  // --- Each of these gives a line, and the variable that it sets ---

  next() {
    if (this.pool.size > 40) return this.forget();
    const isYoung = this.youth-- > 0 && this.pool.has(this.youngest);
    const name = isYoung ? this.youngest : this.known('object');
    if (!name || (!isYoung && this.chance(0.08))) return this.create();
    if (this.chance(0.2)) return this.property(name);
    if (!this.isCalm && this.chance(0.02)) return [`pause(${this.pick([0, 1, 10])})`];
    return this.method(name, isYoung);
  }

  newName(kind) { return kind[0].toLowerCase() + kind.slice(1) + ++this.count; }

  forget() {
    const name = this.pick([...this.pool.keys()]);
    this.pool.delete(name);
    return [`delete globalThis.${name}${this.chance(0.1) ? '; gc()' : ''}`];
  }

  create() {
    const c = this.needed.length && this.chance(0.4) ? byName[this.pick(this.needed)] : this.pick(this.classes);
    this.youngest = this.newName(c.name);
    this.youth = 3;
    const hasLogin = c.methods.some((method) => method.name === 'AuthenticatePw') && this.chance(0.7);
    return [`${this.youngest} = ${hasLogin ? Values.fresh(c).replace(/new \w+\(\)/, 'logIn($&)') : Values.fresh(c)}`, this.youngest];
  }

  property(name) {
    const c = byName[this.pool.get(name)];
    const p = this.pick(c.properties);
    if (this.chance(0.3) || (p.type === 'function' && this.isCalm)) return [`${name}.${p.name}`];
    return [`${name}.${p.name} = ${this.values.make(p.type, [c.name, p.name, p.name])}`];
  }

  method(name, isYoung) {
    const { methods } = byName[this.pool.get(name)];
    // At first an object gets something to work with.
    const givers = isYoung ? methods.filter((method) => /^(Load|From|Set|Add|Append|Connect|Authenticate|Initialize|Open|Gen|Use)/.test(method.name)) : [];
    const { method, code } = this.call(name, givers.length ? givers : methods);
    if (method.async && !this.isCalm && this.chance(0.4)) {
      const made = this.newName('Task');
      return [`${made} = ${code.replace('(', 'Async(')}${this.chance(0.8) ? `; ${made}.Run(done), ${made}` : ''}`, made];
    }
    if (/^(bool|none|int)/.test(method.result)) return [code];
    const made = this.newName({ string: 'Text', Buffer: 'Bytes' }[method.result] || method.result);
    return [`${made} = ${code}`, made];
  }
}

async function makeUp(seed, seconds, names) {
  const caller = new Caller(seed, names);
  if (!caller.isCalm) fs.writeSync(1, `${mark}${restless}\n`);
  for (const end = Date.now() + seconds * 1000; Date.now() < end;) {
    const [line, made] = caller.next();
    const value = await run(line, caller.isCalm);
    if (made) caller.keep(made, value);
    caller.learn(line);
  }
}

async function repeat(script) {
  const lines = script.split('\n').filter((line) => (mark ? line.startsWith(mark) : !line.startsWith('/*')));
  const isCalm = !lines.includes(mark + restless);
  for (const line of lines) await run(line.slice(mark.length), isCalm);
}

async function main() {
  if (!isCaged()) throw new Error('This runs only in the cage of tools/random-calls: it would destroy files.');
  Object.assign(globalThis, helpers);
  if (!isMainThread) return workerData.script ? repeat(workerData.script) : makeUp(workerData.seed, workerData.seconds, workerData.names);

  Values.writeFiles();
  const peers = fork(`${__dirname}/call_peers.js`, { execArgv: [], env: {} });
  await new Promise((resolve) => peers.once('message', resolve));
  const [seed, seconds, ...names] = process.argv.slice(2).map((value, i) => (i < 2 ? Number(value) : value));
  const script = seed ? '' : fs.readFileSync(0, 'utf8');
  for (const number of [1, 2]) {
    if (seed ? seed % 4 === 0 : script.includes(`/*${number}*/`)) {
      new Worker(__filename, { workerData: { number, script, seed: seed + number * 1e9, seconds, names } });
    }
  }
  await (seed ? makeUp(seed, seconds, names) : repeat(script));
  process.exit(); // also while tasks and workers are busy
}
main();
