'use strict';
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const { tolvane, must } = require('../../support.js');
const { AuthAws, AuthAzureSAS, AuthUtil } = tolvane;

const key = Buffer.from('0123456789abcdef').toString('base64');
const sign = (secret, text) => encodeURIComponent(crypto.createHmac('sha256', secret).update(text).digest('base64'));

function sas(template, params, accessKey = key) {
  const auth = Object.assign(new AuthAzureSAS(), { AccessKey: accessKey, StringToSign: template });
  for (const [name, value, field] of params) {
    if (field) must(auth, 'SetTokenParam', name, field, value);
    else must(auth, 'SetNonTokenParam', name, value);
  }
  return auth;
}

test('shared access signatures', () => {
  const params = [['signedpermissions', 'rw', 'sp'], ['signedexpiry', '2030-01-01T00:00:00Z', 'se'], ['resource', '/blob/a/{signedexpiry}']];
  for (const [template, signed] of [
    ['signedpermissions,signedexpiry,resource,', 'rw\n2030-01-01T00:00:00Z\n/blob/a/{signedexpiry}\n'],
    [' resource, never ,signedexpiry', '/blob/a/{signedexpiry}\n\n2030-01-01T00:00:00Z'],
    ['signedpermissions,signedpermissions , ,', 'rw\n\n\n'],
  ]) {
    assert.strictEqual(must(sas(template, params), 'GenerateToken'),
      `sp=rw&se=2030-01-01T00%3A00%3A00Z&sig=${sign(Buffer.from(key, 'base64'), signed)}`);
  }
  const auth = sas('resourceURI,x', [['resourceURI', 'https%3A%2F%2Fa.ServiceBus.windows.net', 'sr'], ['x', 'a%3a', 'x']]);
  const token = must(auth, 'GenerateToken');
  assert.strictEqual(token, `sr=https%3A%2F%2Fa.ServiceBus.windows.net&x=a%253a&sig=${sign(key, 'https%3A%2F%2Fa.ServiceBus.windows.net\na%3a')}`);
  must(auth, 'SetNonTokenParam', 'x', 'a%3a'); // from now on
  assert.strictEqual(must(auth, 'GenerateToken'), token.replace('&x=a%253a', ''));
  auth.Clear();
  assert.strictEqual(must(auth, 'GenerateToken'), 'sig=' + sign(Buffer.from(key, 'base64'), '\n'));
});

test('settings for Amazon', () => {
  const auth = new AuthAws();
  assert.deepStrictEqual([auth.Region, auth.ServiceName, auth.SignatureVersion], ['us-east-1', '', 4]);
  for (const [set, kept] of [[3, 4], [0, 2], [2, 2]]) {
    auth.SignatureVersion = set;
    assert.strictEqual(auth.SignatureVersion, kept);
  }
});

test('the signature of a marketplace request', () => {
  const pair = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 });
  const auth = new AuthUtil();
  const pem = pair.privateKey.export({ type: 'pkcs8', format: 'pem' });
  const text = must(auth, 'WalmartSignature', ' https://a.test/v3/feeds\n', 'id', pem, 'GET');
  const { signature, timestamp, correlation_id: id } = JSON.parse(text);
  assert.strictEqual(text, `{ "signature": "${signature}", "timestamp": "${timestamp}", "correlation_id": "${id}" }`);
  assert.match(id, /^[0-9A-F]{16}$/);
  assert.ok(timestamp.endsWith('000') && Math.abs(timestamp - Date.now()) < 5000);
  assert.ok(crypto.verify('sha256', `id\nhttps://a.test/v3/feeds\nGET\n${timestamp}\n`, pair.publicKey, Buffer.from(signature, 'base64')));
  assert.strictEqual(auth.WalmartSignature('u', 'id', 'no key', 'GET'), null);
  assert.ok(auth.LastErrorText.includes('Invalid private key.'));
});
