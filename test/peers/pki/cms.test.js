'use strict';
// Signed and enveloped messages, to and from `openssl cms` and `openssl smime`.
const assert = require('node:assert');
const { randomBytes } = require('node:crypto');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');
const { certFile, keyFile, certOf, crypt, signer, sender, recipient, signerNames } = require('../../js/pki/signers');

const dir = scratch();
const data = randomBytes(10000);
const dataPath = dir('data', data);
const words = (text) => text.split(' ').filter(Boolean);
const legacy = words('-provider legacy -provider default');
const openssl = (tool, args, input) => run('openssl', [tool, ...legacy, '-binary', ...args], { input });
const verify = (message, ...args) =>
  openssl('cms', [...words('-verify -inform DER -no_check_time -CAfile'), certFile('root'), ...args], message);
const decrypt = (message, name) =>
  openssl('cms', [...words('-decrypt -inform DER -recip'), certFile(name), '-inkey', keyFile(name)], message);
const label = (...parts) => JSON.stringify(parts);

function theirSignature(tool, names, options) {
  const signers = names.flatMap((name) => ['-signer', certFile(name), '-inkey', keyFile(name)]);
  return openssl(tool, ['-sign', '-in', dataPath, '-outform', 'DER', ...signers, ...words(options)]);
}

function theirEnvelope(tool, names, options) {
  const recipients = names.flatMap((name) => (tool === 'cms' ? ['-recip', certFile(name)] : [certFile(name)]));
  const args = tool === 'cms' ? [...recipients, ...words(options)] : [...words(options), ...recipients];
  return openssl(tool, ['-encrypt', '-in', dataPath, '-outform', 'DER', ...args]);
}

test('OpenSSL verifies our signatures', () => {
  const policy = { CadesSigPolicyId: '1.2.3.4', CadesSigPolicyHash: randomBytes(32).toString('base64') };
  const everything = '{"signingTime":1,"signingCertificateV2":1,"sMIMECapabilities":1,"microsoftRecipientInfo":1,"encrypKeyPref":1}';
  for (const [name, settings, ...args] of [
    ['rsa', {}],
    ['rsa', { HashAlgorithm: 'sha1' }],
    ['rsa', { HashAlgorithm: 'md5', SigningAttributes: '{}' }],
    ['rsa', { HashAlgorithm: 'sha512', SigningAlg: 'pss' }],
    ['rsa', { SigningAlg: 'pss', SigningAttributes: '{}' }],
    ['rsa', { CadesEnabled: true }, '-cades'],
    ['rsa', { SigningAttributes: everything }, '-cades'],
    ['ec', { CadesEnabled: true, ...policy, CadesSigPolicyUri: 'http://icpbrasil.example/p' }, '-cades'],
    ['ec', { HashAlgorithm: 'sha384', SigningAttributes: '{}' }],
    ['ec', { HashAlgorithm: 'sha1', SigningAttributes: '{"signingTime":2}' }],
    ['dsa', {}],
  ]) {
    const ours = signer(name, settings);
    assert.ok(verify(must(ours, 'SignBytes', data), '-content', dataPath, ...args).equals(data), label(name, settings));
    assert.ok(verify(must(ours, 'OpaqueSignBytes', data), ...args).equals(data), label(name, settings));
  }
});

test('what we write is DER: OpenSSL, which sorts attributes, encodes it the same', () => {
  const SigningAttributes = '{"sMIMECapabilities":1,"signingTime":1,"signingCertificateV2":1}';
  const message = must(signer('rsa', { SigningAttributes, IncludeCertChain: false }), 'OpaqueSignBytes', data);
  assert.ok(openssl('cms', words('-cmsout -inform DER -outform DER'), message).equals(message));
});

test('we verify the signatures of OpenSSL, and not over other data', () => {
  const other = Buffer.concat([data, Buffer.from('x')]);
  for (const [tool, names, options] of [
    ['cms', ['rsa'], ''],
    ['cms', ['rsa'], '-md sha1 -keyopt rsa_padding_mode:pss'],
    ['cms', ['rsa'], '-md sha384 -keyopt rsa_padding_mode:pss -noattr'],
    ['cms', ['rsa'], '-md sha256 -keyopt rsa_padding_mode:pss -keyopt rsa_mgf1_md:sha1'],
    ['cms', ['rsa'], '-md sha512 -noattr'],
    ['cms', ['ec'], '-noattr'],
    ['cms', ['ec'], '-cades -econtent_type 1.2.3.4'],
    ['cms', ['dsa'], ''],
    ['cms', ['ec', 'rsa'], '-keyid'],
    ['smime', ['rsa', 'ec', 'dsa'], '-md sha1'],
  ]) {
    const what = label(tool, names, options);
    const ours = crypt();
    const detached = theirSignature(tool, names, options);
    assert.ok(ours.VerifyBytes(data, detached), what + ours.LastErrorText);
    assert.deepStrictEqual(signerNames(ours).sort(), [...names].sort(), what);
    assert.ok(!ours.VerifyBytes(other, detached), what);
    const stream = options.includes('pss') ? '' : '-stream'; // OpenSSL cannot do both
    assert.ok(must(crypt(), 'OpaqueVerifyBytes', theirSignature(tool, names, `${options} -nodetach ${stream}`)).equals(data), what);
  }
});

test('PEM of either label is verified and opened', () => {
  for (const tool of ['cms', 'smime']) {
    const opaque = theirSignature(tool, ['ec'], '-nodetach -outform PEM');
    assert.ok(must(crypt(), 'OpaqueVerifyBytes', opaque).equals(data));
    assert.ok(must(crypt(), 'OpaqueVerifyBytesENC', opaque.toString()).equals(data));
    const detached = theirSignature(tool, ['ec'], '-outform PEM');
    assert.ok(crypt().VerifyP7S(dataPath, dir('p7s', detached)));
    assert.ok(crypt().VerifyDetachedSignature(dataPath, dir('p7s')));
    assert.ok(crypt().VerifyBytes(data, detached));
    assert.ok(crypt().VerifyBytesENC(data, detached.toString()));
    const envelope = theirEnvelope(tool, ['rsa'], '-aes128 -outform PEM');
    assert.ok(must(recipient('rsa'), 'DecryptBytes', envelope).equals(data));
    assert.ok(must(recipient('rsa'), 'DecryptBytesENC', envelope.toString()).equals(data));
  }
});

test('a signer whose certificate is not in the message must be known', () => {
  for (const options of ['-nocerts', '-nocerts -keyid']) {
    const signature = theirSignature('cms', ['ec'], options);
    const ours = crypt();
    assert.ok(!ours.VerifyBytes(data, signature));
    assert.match(ours.LastErrorText, /Cannot find the signing certificate/);
    must(ours, 'SetVerifyCert', certOf('ec'));
    assert.ok(ours.VerifyBytes(data, signature));
  }
});

test('OpenSSL opens our envelopes', () => {
  for (const settings of [
    {},
    { KeyLength: 128, OaepPadding: true },
    { KeyLength: 192, OaepPadding: true, OaepHash: 'sha1', OaepMgfHash: 'sha512' },
    { Pkcs7CryptAlg: '3des' },
    { Pkcs7CryptAlg: 'des', KeyLength: 40 },
    { Pkcs7CryptAlg: 'rc2', KeyLength: 40 },
    { Pkcs7CryptAlg: 'rc2', KeyLength: 128 },
  ]) {
    const message = must(sender(['rsa', 'rsa2'], settings), 'EncryptBytes', data);
    for (const name of ['rsa', 'rsa2']) assert.ok(decrypt(message, name).equals(data), label(name, settings));
  }
});

test('we open the envelopes of OpenSSL, with a chosen key and with one that is sought', () => {
  const oaep = '-keyopt rsa_padding_mode:oaep';
  const seeker = crypt({ CryptAlgorithm: 'pki' });
  const pfx = run('openssl', [...words('pkcs12 -export -passout pass:pw -in'), certFile('rsa'), '-inkey', keyFile('rsa')]);
  must(seeker, 'AddPfxSourceData', pfx, 'pw');
  for (const [tool, names, options] of [
    ['cms', ['rsa'], '-aes128 -stream'],
    ['cms', ['rsa'], `-aes192 ${oaep}`],
    ['cms', ['rsa'], `-aes256 ${oaep} -keyopt rsa_oaep_md:sha384 -keyopt rsa_mgf1_md:sha1 -keyopt rsa_oaep_label:0102`],
    ['cms', ['rsa', 'rsa2', 'ec'], '-aes256'],
    ['cms', ['rsa2', 'rsa'], '-des3 -keyid'],
    ['smime', ['rsa', 'rsa2'], '-des3 -stream'],
    ['smime', ['rsa'], '-des'],
    ['cms', ['rsa'], '-rc4'],
    ['smime', ['rsa'], '-rc2-64-cbc'],
  ]) {
    const message = theirEnvelope(tool, names, options);
    for (const ours of [seeker, ...names.filter((name) => name !== 'ec').map(recipient)])
      assert.ok(must(ours, 'DecryptBytes', message).equals(data), label(tool, names, options));
    assert.strictEqual(seeker.GetDecryptCert().SubjectCN, 'rsa');
  }
});

test('messages that cannot be opened are refused with the reason', () => {
  for (const [message, reason] of [
    [theirEnvelope('cms', ['ec'], '-aes256'), /does not use key transport/],
    [theirEnvelope('cms', ['rsa'], '-aes-256-gcm'), /UnexpectedOid: 1.2.840.113549.1.9.16.1.23/],
    [theirEnvelope('cms', ['rsa'], '-camellia-128-cbc'), /Unrecognized OID for symmetric/],
    [openssl('cms', words('-digest_create -outform DER'), data), /PKCS7_DIGESTED_DATA/],
    [theirSignature('cms', ['ec'], '-nodetach'), /not a PKCS7 EnvelopedData/],
  ]) {
    const ours = recipient('rsa');
    assert.strictEqual(ours.DecryptBytes(message).length, 0);
    assert.match(ours.LastErrorText, reason);
  }
});

test('OpenSSL reads content in pieces, and empty content', (t) => {
  const global = new tolvane.Global();
  t.after(() => (global.UsePkcsConstructedEncoding = false));
  for (const inPieces of [true, false]) {
    global.UsePkcsConstructedEncoding = inPieces;
    for (const content of [data.subarray(0, 2500), data.subarray(0, 0)]) {
      const signed = must(signer('ec'), 'OpaqueSignBytes', content);
      const enveloped = must(sender(['rsa']), 'EncryptBytes', content);
      assert.strictEqual(signed.includes(content), !inPieces || content.length === 0);
      for (const result of [verify(signed), decrypt(enveloped, 'rsa'), must(crypt(), 'OpaqueVerifyBytes', signed), must(recipient('rsa'), 'DecryptBytes', enveloped)])
        assert.ok(result.equals(content), label(inPieces, content.length));
    }
  }
});

test('a certificate whose key allows only PSS signs so, also with the key from a file that does not say it, and gets no mail', () => {
  const key = dir('pss.key', run('openssl', words('genpkey -algorithm RSA-PSS -pkeyopt rsa_keygen_bits:2048')));
  const file = dir('pss.pem', run('openssl', words(`req -x509 -key ${key} -subj /CN=pss`)));
  const traditional = run('openssl', words(`rsa -in ${key} -traditional`));
  const cert = new tolvane.Cert();
  must(cert, 'LoadFromFile', file);
  must(cert, 'SetPrivateKeyPem', String(traditional));
  const ours = crypt();
  must(ours, 'SetSigningCert', cert);
  const signature = must(ours, 'SignBytes', data);
  assert.ok(openssl('cms', [...words('-verify -inform DER -purpose any -CAfile'), file, '-content', dataPath], signature).equals(data));
  const theirs = openssl('cms', ['-sign', '-in', dataPath, '-outform', 'DER', '-signer', file, '-inkey', key, ...words('-md sha384')]);
  must(ours, 'VerifyBytes', data, theirs);

  ours.CryptAlgorithm = 'pki';
  must(ours, 'SetEncryptCert', cert);
  ours.EncryptBytes(data);
  assert.match(ours.LastErrorText, /may only sign[^]*Failed/);
});
