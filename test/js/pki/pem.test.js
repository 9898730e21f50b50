'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const test = require('node:test');
const { tolvane, scratch, must } = require('../../support');
const { certFile, pemOf, derOf, certOf, serverWithKey } = require('./certs');

const keyPem = fs.readFileSync(certFile('server', 'key'), 'utf8');
const block = (label, body) => `-----BEGIN ${label}-----\n${body}\n-----END ${label}-----\n`;
const labels = (text) => [...text.matchAll(/^-----BEGIN (.*)-----\r$/gm)].map((match) => match[1]);
const counts = (pem) => [pem.NumPrivateKeys, pem.NumPublicKeys, pem.NumCerts, pem.NumCsrs, pem.NumCrls];
function loaded(text) {
  const pem = new tolvane.Pem();
  must(pem, 'LoadPem', text, '');
  return pem;
}

test('what a text gives', () => {
  const key = crypto.createPrivateKey(keyPem);
  const spki = crypto.createPublicKey(key).export({ type: 'spki', format: 'der' }).toString('base64');
  for (const [text, ok, expected] of [
    [pemOf('sub') + block('x509 crl', 'AQ==') + keyPem + block('PUBLIC KEY', spki) + block('CERTIFICATE REQUEST', 'Ag=='), true, [1, 1, 1, 1, 1]],
    [pemOf('sub').replace(/-----(.*)-----/g, '---- $1 ----'), true, [0, 0, 1, 0, 0]],
    [block('NEW CERTIFICATE REQUEST', 'AQ==') + block('DH PARAMETERS', 'AQ=='), true, [0, 0, 0, 1, 0]],
    [pemOf('sub') + pemOf('root').slice(0, 99), true, [0, 0, 1, 0, 0]],
    [block('CERTIFICATE', 'AQ==') + pemOf('sub'), false, [0, 0, 1, 0, 0]],
    [block('PRIVATE KEY', spki), false, [0, 0, 0, 0, 0]],
    [key.export({ type: 'sec1', format: 'der' }).toString('base64'), true, [1, 0, 0, 0, 0]],
    [spki, true, [0, 1, 0, 0, 0]],
    ['', false, [0, 0, 0, 0, 0]],
  ]) {
    const pem = loaded(pemOf('root'));
    assert.deepStrictEqual([pem.LoadPem(text, ''), counts(pem)], [ok, expected], text);
  }
  assert.match(loaded(pemOf('root').slice(0, 99)).LastErrorText, /No -----END found/);
});

test('items are added, read and removed', () => {
  const pem = loaded(keyPem + block('CERTIFICATE REQUEST', 'AQID\nBA=='));
  pem.AppendMode = true;
  must(pem, 'LoadPemFile', scratch()('a.pem', pemOf('client')), '');
  must(pem, 'AddCert', certOf('root', 'sub', 'server'), true);
  must(pem, 'AddItem', 'Certificate', 'hex', derOf('v1').toString('hex'));
  must(pem, 'AddItem', 'CRL', 'hex', '0102');
  must(pem, 'AddPublicKey', pem.GetPrivateKey(0).GetPublicKey());
  must(pem, 'RemoveCert', 0);
  assert.deepStrictEqual([0, 1, 2, 3].map((i) => pem.GetCert(i).ExportCertDer()), ['server', 'sub', 'root', 'v1'].map(derOf));

  const key = crypto.createPrivateKey(keyPem);
  for (const [type, subType, encoding, expected] of [
    ['csr', '', 'base64', 'AQID\nBA=='],
    ['csr', '', 'hex', '01020304'],
    ['crl', '', 'base64', 'AQI='],
    ['publicKey', '', 'base64', crypto.createPublicKey(key).export({ type: 'spki', format: 'der' }).toString('base64')],
    ['other', '', 'hex', null],
  ])
    assert.strictEqual(pem.GetEncodedItem(type, subType, encoding, 0), expected);
  const pkcs8 = Buffer.from(pem.GetEncodedItem('privateKey', 'PKCS8', 'hex', 0), 'hex');
  assert.ok(crypto.createPrivateKey({ key: pkcs8, type: 'pkcs8', format: 'der' }).equals(key));

  assert.deepStrictEqual([pem.GetCert(4), pem.GetPrivateKey(-1), pem.GetPublicKey(1)], [null, null, null]);
  assert.deepStrictEqual([pem.RemovePrivateKey(1), pem.AddItem('other', 'hex', '00'), pem.AddItem('cert', 'hex', '00')], [false, false, false]);
  must(pem, 'Clear');
  assert.deepStrictEqual(counts(pem), [0, 0, 0, 0, 0]);
});

test('what is written, and in which order', () => {
  const pem = loaded(pemOf('server') + pemOf('root') + block('X509 CRL', 'AQ==') + keyPem);
  assert.deepStrictEqual(labels(pem.ToPem()), ['PRIVATE KEY', 'X509 CRL', 'CERTIFICATE', 'CERTIFICATE']);
  assert.deepStrictEqual(labels(pem.ToPemEx(false, true, true, false, '', '')), ['X509 CRL']);
  pem.PrivateKeyFormat = ' PKCS1 ';
  assert.deepStrictEqual(labels(pem.ToPemEx(false, false, false, true, '', '')), ['EC PRIVATE KEY', 'X509 CRL', 'CERTIFICATE']);
  const rootFirst = loaded(pemOf('root'));
  must(rootFirst, 'AddCert', serverWithKey(), false);
  assert.strictEqual(rootFirst.ToPemEx(false, true, false, true, '', ''), certOf('root').ExportCertPem());

  must(pem, 'AddItem', 'publicKey', 'hex', pem.GetEncodedItem('private', '', 'hex', 0));
  assert.deepStrictEqual(labels(pem.ToPemEx(false, false, true, false, 'aes128', 'pw')), ['ENCRYPTED PRIVATE KEY', 'ENCRYPTED PRIVATE KEY', 'X509 CRL']);
});

test('attributes stay with their block', () => {
  const attributes = 'Bag Attributes\r\n    localKeyID: 01 0A\r\n    friendlyName: k1\r\n';
  const text = loaded(attributes + keyPem + attributes + pemOf('server') + pemOf('root')).ToPemEx(true, false, false, false, '', '');
  const between = text.split(/-----BEGIN[^]*?-----END.*\r\n/).map((lines) => lines.replace(/=\/.*/g, ''));
  assert.deepStrictEqual(between, [attributes, `${attributes}subject\r\nissuer\r\n`, 'subject\r\n', '']);
  const oddName = loaded(attributes.replace('k1', 'a --- its key attributes') + keyPem);
  assert.match(oddName.ToPemEx(true, false, false, false, '', ''), /friendlyName: a -+ its key attributes\r/);
});

test('a load runs as a task, and can be stopped', async () => {
  const pem = new tolvane.Pem();
  const task = pem.LoadPemAsync(pemOf('root'), '');
  await new Promise((resolve) => task.Run(resolve));
  assert.deepStrictEqual([task.GetResultBool(), pem.NumCerts], [true, 1]);
  pem.HeartbeatMs = 1;
  pem.AbortCheck = () => true;
  assert.strictEqual(pem.LoadPem(keyPem.repeat(5000), ''), false);
  assert.match(pem.LastErrorText, /Aborted by application/);
  assert.ok(pem.NumPrivateKeys > 0 && pem.NumPrivateKeys < 5000);
});

test('no part of a private key reaches a log', () => {
  const base64 = keyPem.replace(/-----.*|\n/g, '');
  const secret = Buffer.from(crypto.createPrivateKey(keyPem).export({ format: 'jwk' }).d, 'base64url');
  const damaged = [keyPem.replace('KEY-----\n', 'KEY-----\nComment: a\n\n'), keyPem.replace('KEY-----\n', 'KEY\n') + keyPem, base64];
  const calls = [keyPem, ...damaged].flatMap((text) => [
    ['Pem', ['LoadPem', text, ''], ['ToPemEx', true, false, false, false, 'aes256', 'pw']],
    ['PrivateKey', ['LoadPem', text]],
    ['Csr', ['LoadCsrPem', text]],
    ['CertStore', ['LoadPemStr', text]],
    ['XmlCertVault', ['AddPemFile', text, ''], ['AddPemFile', text + pemOf('server'), ''], ['AddCertString', text]],
  ]);
  for (const [name, ...steps] of [...calls, ['Asn', ['LoadEncoded', base64, 'base64'], ['AsnToXml']]]) {
    const object = new tolvane[name]();
    object.VerboseLogging = true;
    for (const [method, ...args] of steps) {
      object[method](...args);
      for (const part of [base64.slice(48, 60), secret.toString('hex', 4, 12), secret.toString('base64', 0, 9)])
        assert.ok(!object.LastErrorText.toLowerCase().includes(part.toLowerCase()), `${name}.${method}\n${object.LastErrorText}`);
    }
  }
});
