'use strict';
// The roots belong to the process, so these tests depend on their order.
const assert = require('node:assert');
const test = require('node:test');
const { tolvane, scratch, must } = require('../../support');
const { pemOf, derOf, certOf, subjectsOf } = require('./certs');

const dir = scratch();

function rootsOf(...names) {
  const roots = new tolvane.TrustedRoots();
  for (const name of names) assert.ok(roots.AddCert(certOf(name)));
  return roots;
}

function chainOf(...entries) {
  const [chain, json] = [new tolvane.CertChain(), new tolvane.JsonObject()];
  must(json, 'Load', JSON.stringify({ x5c: entries.map((name) => (name ? derOf(name).toString('base64') : 'none')) }));
  assert.strictEqual(chain.LoadX5C(json), entries.every(Boolean));
  return chain;
}

test('issuers and chains', () => {
  const cert = certOf('root', 'sub', 'expired');
  const root = cert.FindIssuer().FindIssuer();
  assert.strictEqual(root.FindIssuer().SubjectCN, 'Test Root');
  const chain = must(cert, 'GetCertChain');
  assert.deepStrictEqual([chain.NumCerts, chain.NumExpiredCerts, chain.ReachesRoot], [3, 1, true]);
  assert.deepStrictEqual([chain.GetCert(1).SubjectCN, chain.GetCert(3), chain.GetCert(-1)], ['Test Sub', null, null]);

  must(cert, 'LoadPem', ['server', 'client', 'sub', 'root'].map(pemOf).join(''));
  assert.deepStrictEqual(subjectsOf(cert.GetCertChain()), ['server', 'sub', 'root'].map((name) => certOf(name).SubjectDN));
  must(cert, 'LoadPem', pemOf('server'));
  assert.deepStrictEqual([cert.FindIssuer(), cert.GetCertChain().ReachesRoot, cert.VerifySignature()], [null, false, false]);
  assert.strictEqual(chainOf('server', null, 'root').NumCerts, 1);
});

test('every issuer must have the right to issue', () => {
  for (const [names, complaint] of [
    [['server', 'sub', 'root'], /Success/],
    [['v1', 'v1-root'], /Success/],
    [['server', 'sub'], /Cannot verify certificate without issuer's public key/],
    [['server', 'root'], /signature is invalid/],
    [['below-server', 'server', 'sub', 'root'], /not a certificate authority/],
    [['below-sub2', 'sub2', 'sub', 'root'], /More certificate authorities/],
    [['below-no-sign', 'no-sign', 'root'], /key usage/],
    [['below-v1', 'v1', 'v1-root'], /no basic constraints/],
  ]) {
    const chain = chainOf(...names);
    assert.strictEqual(chain.VerifyCertSignatures(), complaint.test('Success'), names.join());
    assert.match(chain.LastErrorText, complaint);
  }
});

test('trust goes by the key, and follows the activated list', () => {
  const [server, impostor] = [certOf('root', 'sub', 'server'), certOf('twin-root', 'below-twin')];
  assert.deepStrictEqual([server.SignatureVerified, impostor.SignatureVerified, server.TrustedRoot], [true, true, false]);

  const roots = rootsOf('root');
  assert.deepStrictEqual([server, impostor].map((cert) => cert.GetCertChain().IsRootTrusted(roots)), [true, false]);
  assert.strictEqual(chainOf('server', 'root').IsRootTrusted(roots), false, 'a root that did not sign');
  roots.Activate();
  for (const property of ['SignatureVerified', 'TrustedRoot']) {
    const certs = [server, certOf('sub'), impostor, certOf('below-twin'), certOf('twin-root'), certOf('v1-root')];
    assert.deepStrictEqual(certs.map((cert) => cert[property]), [true, true, false, false, false, false], property);
  }
  must(roots, 'Deactivate');
  assert.deepStrictEqual([roots.NumCerts, impostor.VerifySignature()], [0, true]);
});

test('a file of roots gives each of them once', () => {
  const roots = new tolvane.TrustedRoots();
  const announced = [];
  roots.ProgressInfo = (name, value) => announced.push(`${name}: ${value}`);
  const unfinished = pemOf('sub').slice(0, 100);
  assert.ok(roots.LoadCaCertsPem(dir('roots', ['root', 'twin-root', 'root', 'v1-root'].map(pemOf).join('text\n') + unfinished)));
  assert.match(roots.LastErrorText, /cut off, and is not read/);
  assert.deepStrictEqual(announced, ['US, "Example, Inc.", Test Root', 'US, "Example, Inc.", Test Root', 'Old Root'].map((dn) => `SubjectDN: ${dn}`));
  assert.deepStrictEqual([roots.GetCert(1).ExportCertDer(), roots.GetCert(3)], [derOf('twin-root'), null]);
  assert.strictEqual(roots.LoadCaCertsPem(dir('damaged', pemOf('sub').replace('MII', 'AII'))), false);
  assert.strictEqual(roots.LoadCaCertsPem(dir('missing')), false);
  assert.deepStrictEqual([derOf('root'), ' \n'].map((content) => roots.LoadCaCertsPem(dir('none', content))), [false, true]);
});

test('an empty list ends the implicit trust for good, and leaves the roots of the system', () => {
  const system = new tolvane.Cert();
  must(system, 'LoadByCommonName', 'ISRG Root X1');
  must(system, 'LoadByIssuerAndSerialNumber', 'ISRG Root X1', system.SerialNumber.toLowerCase());
  const roots = rootsOf();
  roots.Activate();
  roots.Deactivate();
  assert.deepStrictEqual([certOf('root').VerifySignature(), system.VerifySignature(), system.TrustedRoot], [false, true, true]);
  roots.TrustSystemCaRoots = false;
  assert.deepStrictEqual([system.VerifySignature(), system.TrustedRoot, rootsOf().TrustSystemCaRoots], [false, false, false]);
});
