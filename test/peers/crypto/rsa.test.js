'use strict';
// The class Rsa against Node's crypto, which is OpenSSL.
const assert = require('node:assert');
const crypto = require('node:crypto');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');

const { RSA_PKCS1_PADDING, RSA_PKCS1_PSS_PADDING, RSA_NO_PADDING } = crypto.constants;
const data = Buffer.from('Grüße');

for (const bits of [1032, 2048]) {
  const { privateKey, publicKey } = crypto.generateKeyPairSync('rsa', { modulusLength: bits });
  const pem = privateKey.export({ type: 'pkcs1', format: 'pem' });
  const ours = () => {
    const rsa = new tolvane.Rsa();
    must(rsa, 'ImportPrivateKey', pem);
    return rsa;
  };

  test(`signatures with ${bits} bits`, () => {
    const rsa = ours();
    assert.strictEqual(rsa.NumBits, bits);
    must(rsa, 'VerifyPrivateKey', pem);
    for (const hash of ['md5', 'sha1', 'sha256', 'sha384', 'sha512']) {
      const theirs = crypto.sign(hash, data, privateKey);
      const digest = crypto.createHash(hash).update(data).digest();
      assert.deepStrictEqual(rsa.SignBytes(data, hash), theirs);
      assert.deepStrictEqual(rsa.SignHash(digest, hash), theirs);
      assert.ok(rsa.VerifyBytes(data, 'sha1', theirs), 'the hash is found');
      assert.ok(rsa.VerifyHash(digest, hash, theirs));
      assert.ok(!rsa.VerifyBytes(Buffer.from('other'), hash, theirs));
    }
    const pss = { padding: RSA_PKCS1_PSS_PADDING };
    assert.ok(rsa.VerifyBytes(data, 'sha256', crypto.sign('sha256', data, { key: privateKey, ...pss })));
    rsa.OaepPadding = true;
    assert.ok(crypto.verify('sha256', data, { key: publicKey, ...pss }, rsa.SignBytes(data, 'sha256')));

    const raw = crypto.privateEncrypt(privateKey, data);
    assert.deepStrictEqual(rsa.OpenSslSignBytes(data), raw);
    assert.deepStrictEqual(rsa.OpenSslVerifyBytes(raw), data);
  });

  test(`encryption with ${bits} bits`, () => {
    const rsa = ours();
    const theirs = crypto.publicEncrypt({ key: publicKey, padding: RSA_PKCS1_PADDING }, data);
    assert.deepStrictEqual(rsa.DecryptBytes(theirs, true), data);
    const block = crypto.privateDecrypt({ key: privateKey, padding: RSA_NO_PADDING }, rsa.EncryptBytes(data, false));
    assert.deepStrictEqual([block[0], block[1], block.subarray(block.indexOf(0, 2) + 1)], [0, 2, data]);
    rsa.OaepPadding = true;
    for (const oaepHash of ['sha1', 'sha256']) {
      rsa.OaepHash = rsa.OaepMgfHash = oaepHash;
      assert.deepStrictEqual(crypto.privateDecrypt({ key: privateKey, oaepHash }, rsa.EncryptBytes(data, false)), data);
      assert.deepStrictEqual(rsa.DecryptBytes(crypto.publicEncrypt({ key: publicKey, oaepHash }, data), true), data);
    }
  });
}

test('OpenSSL accepts a generated key, and its key blob comes back as XML', () => {
  const rsa = new tolvane.Rsa();
  must(rsa, 'GenerateKey', 1024);
  const pem = rsa.ExportPrivateKeyObj().GetPkcs8Pem();
  assert.match(run('openssl', ['pkey', '-check', '-noout'], { input: pem }).toString(), /Key is valid/);
  const snk = scratch()('key.snk', run('openssl', ['rsa', '-outform', 'MSBLOB'], { input: pem }));
  const again = new tolvane.Rsa();
  must(again, 'ImportPrivateKey', must(rsa, 'SnkToXml', snk));
  assert.strictEqual(again.ExportPrivateKey(), rsa.ExportPrivateKey());
});

test('the keys of a certificate', () => {
  const keyFile = scratch()('key.pem');
  const cert = new tolvane.Cert();
  const pem = run('openssl', ['req', '-x509', '-newkey', 'rsa:1024', '-nodes', '-keyout', keyFile, '-subj', '/CN=a']);
  must(cert, 'LoadPem', pem.toString());
  const [signer, checker] = [new tolvane.Rsa(), new tolvane.Rsa()];
  must(checker, 'SetX509Cert', cert, false);
  assert.strictEqual(signer.SetX509Cert(cert, true), false);
  must(cert, 'SetPrivateKeyPem', require('node:fs').readFileSync(keyFile, 'utf8'));
  must(signer, 'SetX509Cert', cert, true);
  const signature = must(signer, 'SignBytes', data, 'sha256');
  assert.ok(crypto.verify('sha256', data, pem, signature) && checker.VerifyBytes(data, 'sha256', signature));
});

test('a key that allows only PSS signs so, wherever it has been', () => {
  const { privateKey, publicKey } = crypto.generateKeyPairSync('rsa-pss', { modulusLength: 2048 });
  const pem = privateKey.export({ type: 'pkcs8', format: 'pem' });
  const key = new tolvane.PrivateKey();
  must(key, 'LoadPem', pem);
  const [direct, passed] = [new tolvane.Rsa(), new tolvane.Rsa()];
  must(direct, 'ImportPrivateKey', must(key, 'GetPkcs8Pem'));
  must(passed, 'ImportPrivateKeyObj', direct.ExportPrivateKeyObj());
  for (const rsa of [direct, passed]) assert.ok(crypto.verify('sha256', data, publicKey, must(rsa, 'SignBytes', data, 'sha256')));
  assert.strictEqual(direct.OpenSslSignBytes(data).length, 0);
});
