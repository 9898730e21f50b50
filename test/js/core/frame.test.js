'use strict';
// What every class gets from the binding: how values cross, what is refused, and when memory is given back.
const test = require('node:test');
const assert = require('node:assert');
const path = require('node:path');
const vm = require('node:vm');
const { tolvane: m, run } = require('../../support');

const { BinData, JsonObject, StringArray, StringBuilder, Task } = m;

test('values are converted as JavaScript converts them', () => {
  const sb = new StringBuilder();
  const roundTrip = (value) => (sb.SetString(value), sb.GetAsString());
  for (const text of ['', 'x', 'Grüße 😀', 'é'.repeat(3000), '漢字'.repeat(900) + 'x', '😀'.repeat(700), 'a'.repeat(1e5)]) {
    assert.strictEqual(roundTrip(text), text);
  }
  for (const [value, text] of [[null, 'null'], [undefined, 'undefined'], [1.5, '1.5'], [{ toString: () => 'mine' }, 'mine'],
    ['\uFEFFmark', '\uFEFFmark'], ['whole\0text', 'whole\0text'], ['lone \uD800 half', 'lone \uFFFD half']]) {
    assert.strictEqual(roundTrip(value), text);
  }
  for (const [value, number] of [[3.9, 3], ['7', 7], ['abc', 0], [NaN, 0], [2 ** 31, 2 ** 31 - 1], [-Infinity, -(2 ** 31)]]) {
    assert.strictEqual(Object.assign(new JsonObject(), { I: value }).I, number);
  }
  sb.Clear();
  sb.AppendInt64(2 ** 40);
  assert.strictEqual(sb.GetAsString(), '1099511627776');
});

test('bad use gives a TypeError, never a crash', () => {
  const sb = new StringBuilder();
  const refused = (work, message) => {
    sb.LastMethodSuccess = true;
    assert.throws(work, { name: 'TypeError', message });
    assert.strictEqual(sb.LastMethodSuccess, false);
  };
  refused(() => sb.Append(), 'Wrong number of arguments: StringBuilder.Append takes 1, not 0');
  refused(() => sb.Append('a', 'b'), /^Wrong number of arguments/);
  for (const other of [{}, null, undefined, 1, 'x', new StringArray(), Object.create(StringBuilder.prototype), new Proxy(sb, {})]) {
    refused(() => sb.AppendSb(other), 'Null object argument: argument 1 of StringBuilder.AppendSb has to be of the class StringBuilder');
  }
  for (const other of ['text', [1, 2], {}, null, new ArrayBuffer(3)]) {
    refused(() => sb.AppendEncoded(other, 'hex'), 'Argument is not a Buffer: argument 1 of StringBuilder.AppendEncoded');
  }
  refused(() => sb.Append(Symbol('x')), /Symbol/);
  refused(() => sb.AppendInt(1n), /BigInt/);
  for (const number of [2 ** 32, 2 ** 32 + 1, -(2 ** 31) - 1, '1e10', Infinity]) {
    refused(() => sb.LastNLines(number, true), 'Argument is beyond 32 bits: argument 1 of StringBuilder.LastNLines');
  }
  assert.throws(() => sb.Append({ toString() { throw new RangeError('mine'); } }), RangeError);
  for (const receiver of [{}, new StringArray(), Object.create(sb), new Proxy(sb, {})]) {
    assert.throws(() => sb.Append.call(receiver, 'x'), TypeError);
  }
  assert.strictEqual(sb.Length, 0);
});

test('a conversion can change what other arguments hold', () => {
  const bytes = new Uint8Array([1, 2, 3]);
  const sb = new StringBuilder();
  const detach = { toString: () => (structuredClone(bytes.buffer, { transfer: [bytes.buffer] }), 'hex') };
  assert.strictEqual(sb.AppendEncoded(bytes, detach), true);
  assert.strictEqual(sb.GetAsString(), '');
  const shared = new Uint8Array(new SharedArrayBuffer(2)).fill(255);
  assert.ok(sb.AppendEncoded(new Uint16Array([0x201]), 'hex') && sb.AppendEncoded(shared, 'hex'));
  assert.strictEqual(sb.GetAsString(), '0102FFFF');
});

test('classes behave like JavaScript classes', () => {
  class Named extends StringBuilder {
    constructor(name) {
      super(name);
      this.name = name;
    }
  }
  const named = new Named('n');
  assert.ok(named.Append('text') && new StringBuilder().AppendSb(named));
  assert.ok(StringBuilder() instanceof StringBuilder);
  assert.strictEqual(StringBuilder.name + StringBuilder.prototype.Append.name, 'StringBuilderAppend');
  const read = 'const s = new StringBuilder(42); s.Append("other context"); s.GetAsString()';
  assert.strictEqual(vm.runInContext(read, vm.createContext({ StringBuilder })), 'other context');
  assert.deepStrictEqual(Object.keys(m), Object.keys(m).sort());
  assert.strictEqual(new Task().Run(), false);
});

const skip = process.env.TOLVANE_PRESET === 'tsan' && 'the thread sanitizer multiplies the memory that a process uses';
test('the memory behind small objects counts for the garbage collector', { skip }, () => {
  const script = `
    const { BinData } = require(${JSON.stringify(path.join(__dirname, '../../..'))});
    const bytes = Buffer.alloc(10e6, 1);
    for (let i = 0; i < 300; i++) new BinData().AppendBinary(bytes);
    process.stdout.write(String(process.resourceUsage().maxRSS));`;
  const kilobytes = Number(run(process.execPath, ['-e', script]));
  assert.ok(kilobytes < 1e6, `${kilobytes} kB for 300 objects of 10 MB`);
  assert.ok(new BinData().GetBinary().length === 0);
});
