'use strict';
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { createHash } = require('node:crypto');
const { SecureString, StringBuilder } = require('../../..');

const of = (text) => {
  const secret = new SecureString();
  assert.ok(secret.Append(text));
  return secret;
};

test('a secret grows, and is compared and read', () => {
  const secret = new SecureString();
  const sb = new StringBuilder();
  sb.Append('ö');
  assert.ok(secret.Access() === '' && secret.LastMethodSuccess);
  assert.ok(secret.Append('pä') && secret.AppendSb(sb) && secret.AppendSecure(secret) && secret.Append(''));
  assert.strictEqual(secret.Access(), 'päöpäö');
  assert.deepStrictEqual([secret.SecStrEquals(of('päöpäö')), secret.SecStrEquals(of('päöpä_'))], [true, false]);
  assert.strictEqual(sb.GetAsString(), 'ö');
});

test('its digest is kept up to date', (t) => {
  const secret = of('ab');
  assert.ok(!secret.VerifyHash('', 'hex') && secret.HashVal('hex') === '');
  secret.MaintainHash = ' sha256 ';
  secret.Append('c');
  const digest = (text) => createHash('sha256').update(text).digest('hex');
  assert.strictEqual(secret.HashVal('hexlower'), digest('abc'));
  assert.ok(secret.VerifyHash(digest('abc'), 'hex') && !secret.VerifyHash(digest('ab'), 'hex'));

  const file = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'secret-')), 'secret.txt');
  t.after(() => fs.rmSync(path.dirname(file), { recursive: true }));
  fs.writeFileSync(file, 'new');
  secret.ReadOnly = true;
  assert.ok(!secret.Append('x') && !secret.LastMethodSuccess && secret.Append(''));
  assert.ok(!secret.AppendSecure(of('x')) && secret.LastMethodSuccess);
  assert.ok(secret.LoadFile(file, 'utf-8') && secret.VerifyHash(digest('new'), 'hex'));
  secret.MaintainHash = ' ';
  assert.strictEqual(secret.HashVal('hex'), '');
  secret.MaintainHash = 'sha3-256';
  assert.strictEqual(secret.HashVal('hex'), null, 'no other hash under this name');
});
