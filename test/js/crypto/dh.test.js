'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const { test } = require('node:test');
const { tolvane, must } = require('../../support');

// Numbers travel with their bit count in front.
const valueOf = (text) => BigInt('0x' + text.slice(4));
function textOf(value) {
  const bits = value.toString(2).length;
  return bits.toString(16).padStart(4, '0') + value.toString(16).padStart(2 * Math.ceil(bits / 8), '0');
}

test('the known groups and their secrets are those of Node.js', () => {
  for (const [i, group] of [1, 2, 5, 14, 15, 16, 17, 18].entries()) {
    const ours = new tolvane.Dh();
    const theirs = crypto.getDiffieHellman('modp' + group);
    ours.UseKnownPrime(i + 1);
    assert.strictEqual(ours.P, textOf(BigInt('0x' + theirs.getPrime('hex'))).toUpperCase());
    assert.strictEqual(ours.G, 2);
    if (group > 14) continue;
    const theirE = textOf(BigInt('0x' + theirs.generateKeys('hex')));
    for (const bits of [1, 256, 1022, 1023, 1024, 60000]) {
      const secret = theirs.computeSecret(must(ours, 'CreateE', bits).slice(4), 'hex', 'hex');
      assert.strictEqual(valueOf(must(ours, 'FindK', theirE)), BigInt('0x' + secret));
    }
  }
});

test('new groups have safe primes of the length asked for', () => {
  const dh = new tolvane.Dh();
  for (const [bits, asked, g, modulus, rest] of [[8, 2, 2, 24n, 11n], [9, 5, 5, 10n, 3n], [65, 3, 2, 24n, 11n],
    [256, 5, 5, 10n, 3n], [512, 2, 2, 24n, 11n]]) {
    must(dh, 'GenPG', bits, asked);
    const p = valueOf(dh.P);
    assert.deepStrictEqual([p.toString(2).length, dh.G, p % modulus], [bits, g, rest]);
    assert.ok(crypto.checkPrimeSync(p) && crypto.checkPrimeSync(p / 2n));
    const other = new tolvane.Dh();
    must(other, 'SetPG', dh.P, dh.G);
    const [e1, e2] = [dh, other].map((side) => must(side, 'CreateE', 256));
    assert.strictEqual(must(dh, 'FindK', e2), must(other, 'FindK', e1));
  }
  for (const [bits, g] of [[7, 2], [32001, 2], [8, 5]]) assert.strictEqual(dh.GenPG(bits, g), false);
});

test('what cannot give a secret is refused', () => {
  const dh = new tolvane.Dh();
  assert.strictEqual(dh.P, '');
  assert.strictEqual(dh.CreateE(256), null);
  dh.UseKnownPrime(9);
  const p = valueOf(dh.P);
  assert.strictEqual(p.toString(2).length, 1024);
  assert.strictEqual(dh.FindK(textOf(5n)), null);
  for (const bits of [0, 60001]) assert.strictEqual(dh.CreateE(bits), null);
  must(dh, 'CreateE', 256);
  for (const [method, args, error] of [
    ...[0n, 1n, p - 1n, p, p + 2n].map((e) => ['FindK', [textOf(e)], 'Failed to find K.']),
    ['FindK', [''], 'Input is not a bignum.'],
    ['FindK', ['0400FF'], 'Input is not a bignum.'],
    ['SetPG', ['no hex', 2], 'Invalid hex input.'],
    ['SetPG', ['0400FF', 2], 'Invalid P.'],
    ['SetPG', [textOf((1n << 16384n) + 1n), 2], 'Invalid P.'],
    ['SetPG', [dh.P, 0], 'Invalid G.'],
  ]) {
    assert.ok(!dh[method](...args) && dh.LastErrorText.includes(error), `${method}: ${dh.LastErrorText}`);
  }
});
