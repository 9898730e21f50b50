'use strict';
// What Http writes for OCSP responders and time-stamp authorities, OpenSSL answers; and what that says, Http reads.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const openssl = (...args) => run('openssl', args, { cwd: dir() });
const http = new tolvane.Http();
const filled = (name) => {
  const bd = new tolvane.BinData();
  must(bd, 'LoadFile', dir(name));
  return bd;
};

test('an OCSP responder tells which certificates are good', () => {
  const serials = ['7F01', 'F1020304', '05']; // the second one begins with a set bit
  openssl('req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=CA', '-keyout', 'ca.key', '-out', 'ca.pem');
  openssl('req', '-new', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=x', '-keyout', 'x.key', '-out', 'x.csr');
  openssl('x509', '-req', '-in', 'x.csr', '-CA', 'ca.pem', '-CAkey', 'ca.key', '-set_serial', `0x${serials[1]}`, '-out', 'x.pem');
  dir('index', `V\t991231000000Z\t\t${serials[0]}\tunknown\t/CN=a\nR\t991231000000Z\t200101000000Z\t${serials[1]}\tunknown\t/CN=x\n`);
  const cert = new tolvane.Cert();
  must(cert, 'LoadFromFile', dir('x.pem'));

  const ca = new tolvane.Cert();
  must(ca, 'LoadFromFile', dir('ca.pem'));
  const issuer = { issuerNameHash: must(ca, 'HashOf', 'SubjectDN', 'sha1', 'base64'), issuerKeyHash: must(ca, 'HashOf', 'SubjectPublicKey', 'sha1', 'base64') };
  const description = new tolvane.JsonObject(), reply = new tolvane.JsonObject(), request = new tolvane.BinData();
  const load = (requests) => must(description, 'Load', JSON.stringify({ extensions: { ocspNonce: 'bm9uY2U=' }, request: requests }));
  load([serials[0], cert.SerialNumber, serials[2]].map((serialNumber) => ({ cert: { hashAlg: 'sha1', ...issuer, serialNumber } })));
  must(http, 'CreateOcspRequest', description, request);
  must(request, 'WriteFile', dir('request'));
  const signer = ['-index', 'index', '-CA', 'ca.pem', '-rsigner', 'ca.pem', '-rkey', 'ca.key'];
  openssl('ocsp', ...signer, '-reqin', 'request', '-respout', 'reply', '-ndays', '1');

  assert.strictEqual(http.ParseOcspReply(filled('reply'), reply), 0);
  const { response, ...rest } = JSON.parse(reply.Emit());
  assert.deepStrictEqual(rest, { responseStatus: 0, responseTypeOid: '1.3.6.1.5.5.7.48.1.1', responseTypeName: 'ocspBasic' });
  assert.deepStrictEqual(response.cert.map((one) => [one.serialNumber, one.status, one.hashAlg, one.issuerKeyHash]),
    [[serials[0], 0], [`00${serials[1]}`, 1], [serials[2], 2]].map((one) => [...one, 'SHA-1', issuer.issuerKeyHash]));
  assert.match(`${response.dateTime} ${response.cert[0].thisUpdate} ${response.cert[0].nextUpdate}`, /^\d{14}Z \d{14}Z \d{14}Z$/);

  load([{ cert: { ...issuer, serialNumber: '01' } }, { cert: issuer }]);
  assert.strictEqual(http.CreateOcspRequest(description, request), false);
  assert.match(http.LastErrorText, /Invalid JSON/);
  const whole = fs.readFileSync(dir('reply'));
  for (const [bytes, why] of [
    [Buffer.alloc(0), /empty/], [Buffer.from('300a', 'hex'), /invalid ASN\.1/],
    [Buffer.from('30030a0106', 'hex'), /Failed to parse outer/], [whole.subarray(0, 100), /ASN\.1/],
  ]) {
    dir('bad', bytes);
    assert.strictEqual(http.ParseOcspReply(filled('bad'), reply), -1);
    assert.match(http.LastErrorText, why);
  }
});

test('a time-stamp authority signs a hash', () => {
  dir('tsa.cnf', `[req]\ndistinguished_name=dn\n[dn]\n[tsa_cert]\nextendedKeyUsage=critical,timeStamping\n[tsa]\ndefault_tsa=t
    [t]\nserial=${dir('serial')}\nsigner_digest=sha256\ndefault_policy=1.2.3.4\ndigests=sha256\naccuracy=secs:1\n`);
  openssl('req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=TSA', '-keyout', 'tsa.key', '-out', 'tsa.pem', '-config', 'tsa.cnf', '-extensions', 'tsa_cert');
  const request = new tolvane.BinData(), tsa = new tolvane.Cert();
  must(http, 'CreateTimestampRequest', 'sha256', crypto.createHash('sha256').update('data').digest('base64'), '', true, true, request);
  must(request, 'WriteFile', dir('query'));
  openssl('ts', '-reply', '-config', 'tsa.cnf', '-queryfile', 'query', '-inkey', 'tsa.key', '-signer', 'tsa.pem', '-out', 'stamp');
  must(tsa, 'LoadFromFile', dir('tsa.pem'));
  assert.strictEqual(http.VerifyTimestampReply(filled('stamp'), tsa), 0);
  const changed = fs.readFileSync(dir('stamp'));
  changed[changed.length - 10] ^= 1;
  dir('stamp', changed);
  assert.strictEqual(http.VerifyTimestampReply(filled('stamp'), tsa), -2);
});
