'use strict';
// The class Dkim as a script sees it. Its signatures are exchanged with other programs in test/peers/mail/.
const assert = require('node:assert');
const crypto = require('node:crypto');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const dir = scratch();
const message = 'From: a@a.test\r\nSubject: a\r\n\r\nbody\r\n';
function binData(text) {
  const data = new tolvane.BinData();
  must(data, 'AppendBinary', Buffer.from(text));
  return data;
}
function privateKey(type, options) {
  const key = new tolvane.PrivateKey();
  must(key, 'LoadPem', crypto.generateKeyPairSync(type, options).privateKey.export({ type: 'pkcs8', format: 'pem' }));
  return key;
}
const rsaKey = privateKey('rsa', { modulusLength: 1024 });
const publicPem = must(rsaKey, 'GetPublicKey').GetPem(false);

function refuses(object, method, args, why) {
  assert.strictEqual(object[method](...args), false);
  assert.match(object.LastErrorText, why);
}

test('settings', () => {
  const dkim = new tolvane.Dkim();
  const list = 'mime-version:date:message-id:subject:from:to:content-type';
  const defaults = { DkimAlg: 'rsa-sha256', DkimBodyLengthCount: 0, DkimCanon: 'relaxed', DkimDomain: '', DkimHeaders: list, DomainKeyAlg: 'rsa-sha1', DomainKeyCanon: 'nofws', DomainKeyHeaders: list, VerifyInfo: '' };
  for (const [name, value] of Object.entries(defaults)) assert.strictEqual(dkim[name], value, name);
  for (const [name, value, kept] of [['DkimCanon', ' SIMPLE ', 'simple'], ['DkimCanon', 'nofws', 'relaxed'], ['DomainKeyAlg', 'rsa-sha256', 'rsa-sha1']]) {
    dkim[name] = value;
    assert.strictEqual(dkim[name], kept);
  }
});

test('what cannot be signed stays as it is', () => {
  const dkim = Object.assign(new tolvane.Dkim(), { DkimDomain: 'a.test', DkimSelector: 'k' });
  const data = binData(message);
  refuses(dkim, 'DkimSign', [data], /No private key has been set\./);
  must(dkim, 'SetDkimPrivateKey', privateKey('ec', { namedCurve: 'prime256v1' }));
  refuses(dkim, 'DkimSign', [data], /Not an RSA key\./);
  must(dkim, 'SetDkimPrivateKey', rsaKey);
  refuses(dkim, 'DkimSign', [binData(message.replaceAll('\r', ''))], /Failed to find end of MIME header/);
  for (const settings of [{ DkimDomain: 'a.test\r\nBcc: x@evil.test' }, { DkimDomain: 'a.test', DkimSelector: 'k; l=1' }, { DkimSelector: 'k', DkimHeaders: 'from;to' }]) {
    Object.assign(dkim, settings);
    refuses(dkim, 'DkimSign', [data], /cannot hold this value/);
  }
  assert.strictEqual(data.GetBinary().toString(), message);
});

test('several signatures, each verified for itself', () => {
  const dkim = Object.assign(new tolvane.Dkim(), { DkimSelector: 'k' });
  must(dkim, 'SetDkimPrivateKey', rsaKey);
  const data = binData(message);
  refuses(dkim, 'DkimVerify', [0, data], /No DKIM-Signature header fields are present\./);
  for (const domain of ['c.test', 'b.test', 'a.test']) {
    dkim.DkimDomain = domain;
    must(dkim, 'DkimSign', data);
  }
  assert.deepStrictEqual([dkim.NumDkimSigs(data), dkim.NumDomainKeySigs(data)], [3, 0]);
  refuses(dkim, 'LoadPublicKey', ['k', 'a.test', 'no key'], /Invalid public key/);
  must(dkim, 'LoadPublicKey', ' k ', 'a.test', publicPem);
  must(dkim, 'LoadPublicKeyFile', 'k', 'b.test', dir('key.pem', publicPem));
  must(dkim, 'LoadPublicKey', 'k', 'c.test', must(privateKey('rsa', { modulusLength: 1024 }), 'GetPublicKey').GetPem(false));
  for (const [index, domain, verified] of [[0, 'a.test', 'yes'], [1, 'b.test', 'yes'], [2, 'c.test', 'no']]) {
    assert.strictEqual(dkim.DkimVerify(index, data), verified === 'yes');
    const info = JSON.parse(dkim.VerifyInfo);
    assert.deepStrictEqual([info.domain, info.verified], [domain, verified]);
  }
  for (const index of [3, -1]) refuses(dkim, 'DkimVerify', [index, data], /Index out of range\./);
  assert.strictEqual(dkim.VerifyInfo, '');
});

test('a signature counts only for what readers see', () => {
  const dkim = Object.assign(new tolvane.Dkim(), { DkimSelector: 'k', DkimDomain: 'a.test' });
  const signWith = (key) => {
    const data = binData(message);
    must(dkim, 'SetDkimPrivateKey', key);
    must(dkim, 'LoadPublicKey', 'k', 'a.test', must(key, 'GetPublicKey').GetPem(false));
    must(dkim, 'DkimSign', data);
    return data.GetBinary().toString();
  };
  refuses(dkim, 'DkimVerify', [0, binData(signWith(privateKey('rsa', { modulusLength: 512 })))], /too short/);
  const signed = signWith(rsaKey);
  must(dkim, 'DkimVerify', 0, binData(`Received: here\r\n${signed}`));
  for (const added of ['X: \rFrom: b@a.test\r\n', 'X: \rFrom: b@a.test\n\nanother body\r\n', 'X: \0\r\n', '\r\nanother body\r\n', 'Subject: b\r\n', 'FROM : b@a.test\r\n'])
    refuses(dkim, 'DkimVerify', [0, binData(added + signed)], /line ends|a signed field twice/);

  dkim.DkimBodyLengthCount = 4;
  must(dkim, 'DkimVerify', 0, binData(signWith(rsaKey) + 'more'));
  assert.strictEqual(JSON.parse(dkim.VerifyInfo).unsignedBodyBytes, '10');
});
