'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const test = require('node:test');
const { tolvane, scratch, must } = require('../../support');
const { certFile, pemOf, derOf, certOf } = require('./certs');

const dir = scratch();

test('the properties of a server certificate', () => {
  const cert = certOf('server');
  const expected = {
    SubjectDN: 'C=US, ST=Ohio, L=Akron, O=Example, OU=One, OU=Two, CN=cn.example, E=Admin@example.com',
    SubjectC: 'US', SubjectS: 'Ohio', SubjectL: 'Akron', SubjectO: 'Example', SubjectOU: 'One',
    SubjectCN: 'cn.example', SubjectE: 'Admin@example.com',
    IssuerDN: 'C=US, CN=Test Sub', IssuerCN: 'Test Sub', IssuerC: 'US', IssuerO: '',
    SerialNumber: '00A3', SerialDecimal: '163', CertVersion: 3, IntendedKeyUsage: 0xa0,
    AuthorityKeyId: certOf('sub').SubjectKeyId, OcspUrl: 'http://ocsp.example/',
    Rfc822Name: 'a.example,*.w.example,*.example,f*.p.example,xn--bcher-kva.example',
    ForServerAuthentication: true, ForSecureEmail: true, ForClientAuthentication: false, ForCodeSigning: false,
    Expired: false, SelfSigned: false, IsRoot: false, Revoked: false, TrustedRoot: false,
  };
  assert.deepStrictEqual(Object.fromEntries(Object.keys(expected).map((name) => [name, cert[name]])), expected);
  assert.strictEqual(cert.GetValidToDt().GetAsRfc822(false), cert.ValidToStr);
  assert.strictEqual(cert.GetExtensionAsXml('2.5.29.37'), '<sequence><oid>1.3.6.1.5.5.7.3.1</oid></sequence>');
  for (const oid of ['2.5.29.99', '2.5.29.37|..', '']) assert.strictEqual(cert.GetExtensionAsXml(oid), null);
  assert.match(cert.ExportCertXml(), /^<sequence><sequence><contextSpecific tag="0" constructed="1"><int>02<\/int>/);
});

test('odd certificates', () => {
  for (const [name, property, value] of [
    ['root', 'SubjectDN', 'C=US, O="Example, Inc.", CN=Test Root'],
    ['root', 'IsRoot', true],
    ['bmp', 'SubjectCN', 'Grüße Ω'],
    ['t61', 'SubjectDN', 'CN=Grüße'],
    ['emoji', 'SubjectCN', 'Smile 😀'],
    ['v1', 'CertVersion', 0],
    ['v1', 'SubjectKeyId', ''],
    ['expired', 'Expired', true],
    ['client', 'Rfc822Name', 'client@example.com'],
  ]) assert.strictEqual(certOf(name)[property], value, `${name}.${property}`);

  const der = derOf('server');
  der.write('99', der.indexOf(Buffer.from([0x17, 13])) + 4); // the month in which it begins
  const cert = new tolvane.Cert();
  must(cert, 'LoadFromBinary', der);
  assert.deepStrictEqual([cert.ValidFromStr, cert.GetValidFromDt(), cert.Expired], ['', null, true]);
});

test('a name is shown whole, whatever its values hold', () => {
  const der = derOf('sub');
  const at = der.lastIndexOf('Test Sub') - 2; // the tag of the subject's common name
  for (const [tag, content, shown] of [
    [0x0c, 'a.b\0.c.d', 'a.b\\00.c.d'],
    [0x1e, '\0a\0\0\0b\0\0', 'a\\00b\\00'],
    [0x1e, '\xd8\x3d\xde\0\xd8\x3d\0a', '😀\ufffda'],
    [0x1c, '\0\x01\xf6\0\0\x11\0\0', '😀\ufffd'],
    [0x03, '\0abcdefg', '61626364656667'],
    [0x30, '\x0c\x06street', ''],
  ]) {
    der[at] = tag;
    der.write(content, at + 2, 'latin1');
    const cert = new tolvane.Cert();
    must(cert, 'LoadFromBinary', der);
    assert.deepStrictEqual([cert.SubjectCN, cert.SubjectDN], [shown, `C=US, CN=${shown}`]);
  }
});

test('every form is recognised, and a failed load leaves nothing', () => {
  const [pem, der] = [pemOf('sub'), derOf('sub')];
  const base64 = der.toString('base64');
  const twice = `-----BEGIN CERTIFICATE-----\n${btoa(pem)}\n-----END CERTIFICATE-----`;
  const cert = new tolvane.Cert();
  for (const [method, source] of [
    ['LoadFromBinary', der],
    ['LoadFromBinary', Buffer.concat([der, Buffer.from(pemOf('root'))])],
    ['LoadFromBinary', Buffer.from(`Some text\n${pem}${pemOf('root')}`)],
    ['LoadFromBinary', Buffer.from(`${base64}\r\n`)],
    ['LoadFromBinary', Buffer.from(`\ufeff${base64}`, 'utf16le')],
    ['LoadFromBinary', Buffer.from(`\ufeffGrüße aus Łódź\r\n${pem}`, 'utf16le')],
    ['LoadFromBase64', pem],
    ['LoadFromBase64', btoa(pem)],
    ['SetFromEncoded', base64],
    ['LoadPem', twice],
  ]) {
    must(cert, method, source);
    assert.deepStrictEqual(cert.ExportCertDer(), der);
  }
  const deep = Buffer.alloc(2e6, '3080', 'hex');
  for (const bytes of [Buffer.alloc(0), der.subarray(0, -1), Buffer.from('===='), deep, fs.readFileSync(certFile('server', 'key'))]) {
    must(cert, 'LoadPem', pem);
    assert.strictEqual(cert.LoadFromBinary(bytes), false);
    assert.strictEqual(cert.SubjectCN, '');
  }
});

test('exports', () => {
  const [cert, der, pem] = [certOf('sub'), derOf('sub'), pemOf('sub').replaceAll('\n', '\r\n')];
  assert.strictEqual(cert.ExportCertPem(), pem);
  assert.strictEqual(cert.GetEncoded(), pem.replace(/-----.*\r\n/g, ''));
  assert.deepStrictEqual(Buffer.from(cert.X509PKIPathv1(), 'base64').subarray(4), der);

  const bytes = new tolvane.BinData();
  must(cert, 'ExportCertDerBd', bytes);
  must(cert, 'ExportCertDerBd', bytes);
  must(cert, 'LoadFromBd', bytes);
  assert.strictEqual(bytes.NumBytes, 2 * der.length);

  must(cert, 'ExportCertPemFile', dir('a.pem'));
  must(cert, 'PemFileToDerFile', dir('a.pem'), dir('converted'));
  must(cert, 'PemFileToDerFile', dir('b.pem', pem.replace('\n', '\nProc-Type: 4,X\r\n\r\n')), dir('headers'));
  must(cert, 'SaveToFile', dir('saved'));
  must(cert, 'ExportCertDerFile', dir('exported'));
  for (const name of ['converted', 'headers', 'saved', 'exported']) assert.deepStrictEqual(fs.readFileSync(dir(name)), der);
  must(cert, 'PemFileToDerFile', certFile('server', 'key'), dir('key.der'));
  assert.strictEqual(fs.statSync(dir('key.der')).mode & 0o777, 0o600, 'nobody else may read a key');
  for (const text of ['text', '-----BEGIN X-----']) assert.strictEqual(cert.PemFileToDerFile(dir('c', text), dir('d')), false);
});

test('hashes of parts', () => {
  const [cert, sub] = [certOf('sub', 'server'), certOf('sub')];
  const spki = new crypto.X509Certificate(pemOf('sub')).publicKey.export({ type: 'spki', format: 'der' });
  assert.strictEqual(cert.HashOf('IssuerPublicKey', 'sha256', 'base64'), crypto.createHash('sha256').update(spki).digest('base64'));
  assert.strictEqual(cert.HashOf('issuerdn', 'sha1', 'hex'), must(sub, 'HashOf', 'SubjectDN', 'sha1', 'hex'));
  assert.strictEqual(cert.HashOf('Issuer', 'sha1', 'hex'), null);
  assert.strictEqual(sub.HashOf('IssuerPublicKey', 'sha1', 'hex'), null);
});

test('a private key must be that of the certificate, and stays out of the log', () => {
  const pem = fs.readFileSync(certFile('server', 'key'), 'utf8');
  const [cert, other] = [certOf('server'), certOf('client')];
  cert.VerboseLogging = true;
  assert.deepStrictEqual([cert.HasPrivateKey(), cert.ExportPrivateKey(), cert.GetPrivateKeyPem()], [false, null, null]);
  must(cert, 'SetPrivateKeyPem', pem);
  assert.ok(!cert.LastErrorText.includes(pem.split('\n')[1].slice(48)));
  const key = must(cert, 'ExportPrivateKey');
  assert.strictEqual(other.SetPrivateKey(key), false);
  assert.match(other.LastErrorText, /This is not the private key for this certificate\./);

  const foreign = crypto.generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({ type: 'pkcs8', format: 'pem' });
  for (const [text, keepsKey] of [[foreign, true], ['no key', true], ['', false]])
    assert.deepStrictEqual([cert.SetPrivateKeyPem(text), cert.HasPrivateKey()], [false, keepsKey], text);
  must(cert, 'SetPrivateKey', key);
  assert.ok(crypto.createPrivateKey(cert.GetPrivateKeyPem()).equals(crypto.createPrivateKey(pem)));
});

test('an empty object', () => {
  const cert = new tolvane.Cert();
  assert.deepStrictEqual([cert.VerifySignature(), cert.LastMethodSuccess], [false, true]);
  assert.deepStrictEqual([cert.ExportCertDer().length, cert.LastMethodSuccess], [0, false]);
  for (const method of ['GetEncoded', 'FindIssuer', 'GetCertChain', 'ExportPublicKey']) assert.strictEqual(cert[method](), null);
  assert.ok(Date.parse(cert.ValidToStr) > Date.parse('2020-01-01'));
  assert.strictEqual(cert.LoadFromSmartcard(''), false);
});
