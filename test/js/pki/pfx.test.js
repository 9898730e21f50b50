'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, must, dataFile } = require('../../support');
const { certOf, pemOf, serverWithKey, subjectsOf } = require('./certs');

const dir = scratch();
const CHAIN = subjectsOf(must(serverWithKey(), 'GetCertChain'));
const file = must(serverWithKey(), 'ExportToPfxData', 'secret', true);

function load(bytes, password) {
  const pfx = new tolvane.Pfx();
  must(pfx, 'LoadPfxBytes', bytes, password);
  return pfx;
}

test('a certificate comes back from a PFX with its key and its issuers', () => {
  const original = serverWithKey();
  const bd = new tolvane.BinData();
  bd.AppendString('old', 'utf-8');
  must(original, 'ExportToPfxBd', 'pässwörd', true, bd);
  must(original, 'ExportToPfxFile', dir('alone.pfx'), '', false);
  assert.strictEqual(fs.statSync(dir('alone.pfx')).mode & 0o777, 0o600);
  for (const [method, source, password, chain] of [
    ['LoadPfxData', file, 'secret', CHAIN],
    ['LoadPfxBd', bd, 'pässwörd', CHAIN],
    ['LoadPfxFile', dir('alone.pfx'), '', CHAIN.slice(0, 1)],
  ]) {
    const cert = new tolvane.Cert();
    must(cert, method, source, password);
    assert.deepStrictEqual(subjectsOf(cert.GetCertChain()), chain, method);
    assert.strictEqual(cert.GetPrivateKeyPem(), original.GetPrivateKeyPem());
    assert.strictEqual(cert[method](source, 'wrong'), false);
    assert.match(cert.LastErrorText, /integrity verification failed[^]*No primary certificate found/);
    assert.strictEqual(cert.SubjectDN, '');
  }
});

test('each key is encrypted by itself: in contents that are encrypted as a whole GnuPG expects certificates only', () => {
  const [pfx, safe] = [new tolvane.Asn(), new tolvane.Asn()];
  must(pfx, 'LoadBinary', must(serverWithKey(), 'ExportToPfxData', 'pw', true));
  must(safe, 'LoadEncoded', pfx.GetSubItem(1).GetSubItem(1).GetSubItem(0).GetEncodedContent('hex'), 'hex');
  const types = Array.from({ length: safe.NumSubItems }, (_, i) => safe.GetSubItem(i).GetSubItem(0).ContentStr);
  assert.deepStrictEqual(types, Array(2).fill('1.2.840.113549.1.7.1'));
});

test('a key is added once, and only the PFX gives it to its certificate', () => {
  const key = serverWithKey().ExportPrivateKey();
  const bare = certOf('root', 'sub', 'server');
  const pfx = new tolvane.Pfx();
  for (let i = 0; i < 2; i++) must(pfx, 'AddPrivateKey', key, bare.GetCertChain());
  assert.strictEqual(pfx.NumPrivateKeys, 1);
  assert.strictEqual(pfx.GetPrivateKey(0).GetJwk(), key.GetJwk());
  assert.deepStrictEqual([pfx.GetCert(0).HasPrivateKey(), bare.HasPrivateKey()], [true, false]);

  const again = new tolvane.Pfx();
  must(again, 'LoadPfxEncoded', must(pfx, 'ToEncodedString', 'x', 'hex'), 'hex', 'x');
  assert.deepStrictEqual(subjectsOf(again), subjectsOf(pfx).reverse());
});

test('a store with several keys belongs to the same person after each save', () => {
  let pfx = new tolvane.Pfx();
  for (const name of ['rsa', 'ec']) {
    const cert = new tolvane.Cert();
    must(cert, 'LoadFromFile', dataFile(`pki/signers/${name}.pem`));
    must(cert, 'SetPrivateKeyPem', fs.readFileSync(dataFile(`pki/signers/${name}.key`), 'utf8'));
    must(pfx, 'AddCert', cert, false);
  }
  const [owner] = subjectsOf(pfx);
  for (let i = 0; i < 2; i++) {
    const cert = new tolvane.Cert();
    must(cert, 'LoadPfxData', must(pfx, 'ToBinary', 'x'), 'x');
    assert.strictEqual(cert.SubjectDN, owner);
    pfx = load(pfx.ToBinary('x'), 'x');
    assert.strictEqual(pfx.GetPrivateKey(0).GetJwk(), pfx.GetCert(0).ExportPrivateKey().GetJwk());
  }
});

test('a key is not taken together with the certificate of another one', () => {
  const key = serverWithKey().ExportPrivateKey();
  const chain = certOf('client').GetCertChain();
  for (const [object, method, ...args] of [
    [new tolvane.Pfx(), 'AddPrivateKey', key, chain],
    [new tolvane.Pem(), 'AddPrivateKey2', key, chain],
    [certOf('client'), 'SetPrivateKey', key],
    [certOf('client'), 'SetPrivateKeyPem', key.GetPkcs8Pem()],
    [new tolvane.Crypt2(), 'SetSigningCert2', certOf('client'), key],
  ]) {
    assert.strictEqual(object[method](...args), false, method);
    assert.match(object.LastErrorText, /does not belong|not the private key/);
    assert.ok(!object.NumPrivateKeys && !object.HasPrivateKey?.());
  }
});

test('what cannot be added, read or written fails with its reason', () => {
  const pfx = new tolvane.Pfx();
  for (const [reason, method, ...args] of [
    [/Failed to export private key/, 'AddCert', certOf('server'), true],
    [/Certificate chain is empty/, 'AddPrivateKey', serverWithKey().ExportPrivateKey(), new tolvane.CertChain()],
    [/No private key/, 'AddPrivateKey', new tolvane.PrivateKey(), certOf('root').GetCertChain()],
    [/No certificates are contained/, 'ToFile', 'x', dir('never.pfx')],
    [/index: 0/, 'GetCert', 0],
    [/index: -1/, 'GetPrivateKey', -1],
    [/integrity verification failed/, 'LoadPfxBytes', Buffer.alloc(0), ''],
    [/Failed to get authenticated safe/, 'LoadPfxBytes', Buffer.from('3003020103', 'hex'), '{}'],
  ]) {
    assert.ok(!pfx[method](...args), method);
    assert.match(pfx.LastErrorText, reason);
  }
  assert.deepStrictEqual([pfx.NumCerts, pfx.NumPrivateKeys, fs.existsSync(dir('never.pfx'))], [0, 0, false]);
});

test('no altered byte of the content and no shortened file passes', () => {
  const pfx = new tolvane.Pfx();
  for (let at = 30; at < file.length; at += 37) {
    const altered = Buffer.from(file);
    altered[at] ^= 0x20;
    assert.strictEqual(pfx.LoadPfxBytes(altered, 'secret'), false, `byte ${at}`);
    assert.strictEqual(pfx.LoadPfxBytes(file.subarray(0, at), 'secret'), false, `length ${at}`);
  }
});

test('a password in JSON tells the MAC from the keys', () => {
  for (const [password, numKeys] of [
    [{ integrity: 'secret', privKeys: 'secret' }, 1],
    [{ privKeys: 'secret' }, 1],
    [{ integrity: 'wrong', privKeys: 'secret' }, null],
    [{ integrity: 'secret' }, null],
    [{ integrity: 'secret', skipPrivateKeys: true }, 0],
  ]) {
    const pfx = new tolvane.Pfx();
    const text = ` ${JSON.stringify(password)} `;
    assert.strictEqual(pfx.LoadPfxBytes(file, text) ? pfx.NumPrivateKeys : null, numKeys, text);
  }
  load(serverWithKey().ExportToPfxData('{not json}', false), '{not json}');
});

test('PEM text has what was asked for', () => {
  const pfx = load(file, 'secret');
  const labels = (text) => [...text.matchAll(/BEGIN (.*)-----/g)].map((match) => match[1]);
  assert.deepStrictEqual(labels(pfx.ToPem()), ['PRIVATE KEY', ...CHAIN.map(() => 'CERTIFICATE')]);
  assert.strictEqual(pfx.ToPemEx(false, true, false, true, '', ''), certOf('server').ExportCertPem());

  const keyOnly = pfx.ToPemEx(true, false, true, false, ' AES256 ', 'other');
  assert.match(keyOnly, /^Bag Attributes\r\n {4}localKeyID:( [0-9A-F]{2}){16}\r\n/);
  assert.deepStrictEqual(labels(keyOnly), ['ENCRYPTED PRIVATE KEY']);
  must(new tolvane.PrivateKey(), 'LoadEncryptedPem', keyOnly, 'other');

  const slashed = (dn) => `/${dn.replace(/, (?=[A-Z]+=)/g, '/')}`;
  const [server, sub, root] = CHAIN.map(slashed);
  assert.deepStrictEqual(pfx.ToPemEx(true, true, false, false, '', '').match(/^(subject|issuer)=.*/gm), [
    `subject=${root}`,
    `subject=${sub}`,
    `issuer=${root}`,
    `subject=${server}`,
    `issuer=${sub}`,
  ]);
});

test('PEM text gives its keys with their chains, and nothing else', () => {
  const pfx = load(file, 'secret');
  must(pfx, 'LoadPem', pemOf('client') + pfx.ToPemEx(true, false, false, false, '3des', 'other'), 'other');
  assert.deepStrictEqual([pfx.NumPrivateKeys, ...subjectsOf(pfx)], [1, ...CHAIN]);
  assert.strictEqual(pfx.LoadPem(pemOf('client'), ''), false);
  assert.match(pfx.LastErrorText, /At least one private key/);
});

test('a vault completes the chains of a PFX and of a Java key store', () => {
  const vault = new tolvane.XmlCertVault();
  must(vault, 'AddCertChain', certOf('root', 'sub').GetCertChain());
  const [pfx, store] = [new tolvane.Pfx(), new tolvane.JavaKeyStore()];
  for (const object of [pfx, store]) must(object, 'UseCertVault', vault);
  must(pfx, 'AddCert', serverWithKey([]), true);
  must(store, 'AddPrivateKey', serverWithKey([]), '', 'x');
  for (const certs of [pfx, store.GetCertChain(0)]) assert.deepStrictEqual(subjectsOf(certs), CHAIN);
});

test('neither password nor key reaches the log', () => {
  const pfx = new tolvane.Pfx();
  pfx.VerboseLogging = true;
  must(pfx, 'LoadPfxBytes', file, 'secret');
  let log = pfx.LastErrorText;
  must(pfx, 'ToBinary', 'secret');
  log += pfx.LastErrorText;
  const d = Buffer.from(JSON.parse(pfx.GetPrivateKey(0).GetJwk()).d, 'base64url').subarray(0, 12);
  for (const secret of ['secret', d.toString('hex'), d.toString('base64')])
    assert.ok(!log.toLowerCase().includes(secret.toLowerCase()), secret);
});

test('the rounds of all keys of a file count together', () => {
  const item = (tag, content) => `${tag}81${(content.length / 2).toString(16).padStart(2, '0')}${content}`;
  const typed = (arcs, value) => item('30', item('06', `2a864886f70d01${arcs}`) + item('a0', value));
  const scheme = (rounds) => item('30', `060a2a864886f70d010c0103${item('30', `040100${item('02', rounds)}`)}`);
  const bag = (rounds) => typed('0c0a0102', item('30', `${scheme(rounds)}0408${'00'.repeat(8)}`));
  const data = (content) => typed('0701', item('04', item('30', content)));
  const hostile = item('30', `020103${data(data(bag('01') + bag('05f5e100')))}`);
  const pfx = new tolvane.Pfx();
  assert.strictEqual(pfx.LoadPfxEncoded(hostile, 'hex', 'pw'), false);
  assert.match(pfx.LastErrorText, /iterationCount: 100000000/);
});
