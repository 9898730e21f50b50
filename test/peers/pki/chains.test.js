'use strict';
// Misissued certificates: an authority below a trusted root signs what it should not. OpenSSL must agree.
const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const crypto = require('node:crypto');
const test = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const newKey = (name) => dir(name, crypto.generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({ type: 'pkcs8', format: 'pem' }));
const [rootKey, subKey, leafKey] = ['root.key', 'sub.key', 'leaf.key'].map(newKey);
const isCa = 'basicConstraints=critical,CA:TRUE';
const utf8Mailbox = 'otherName:1.3.6.1.5.5.7.8.9;UTF8';
let numCerts = 0;

function issue(subject, key, issuer, ...extensions) {
  const config = dir('config', ['[req]', 'distinguished_name=none', '[none]', '[own]', 'O=Own', '[extensions]', ...extensions].join('\n'));
  const signer = issuer ? ['-CA', issuer.file, '-CAkey', issuer.key] : [];
  const pem = run('openssl', ['req', '-x509', '-multivalue-rdn', '-config', config, '-extensions', 'extensions', '-key', key, '-subj', subject, ...signer]);
  return { key, file: dir(`${numCerts++}.pem`, pem), der: new crypto.X509Certificate(pem).raw };
}

function trust(root) {
  const roots = new tolvane.TrustedRoots();
  must(roots, 'LoadCaCertsPem', root.file);
  must(roots, 'Activate');
  return root;
}

function ours(...certs) {
  const [chain, json] = [new tolvane.CertChain(), new tolvane.JsonObject()];
  must(json, 'Load', JSON.stringify({ x5c: certs.map(({ der }) => der.toString('base64')) }));
  must(chain, 'LoadX5C', json);
  return chain.VerifyCertSignatures();
}

const theirs = (leaf, sub, root) =>
  spawnSync('openssl', ['verify', '-no-CApath', '-no-CAstore', '-CAfile', root.file, '-untrusted', sub.file, leaf.file],
    { env: { PATH: process.env.PATH } }).status === 0;

const root = trust(issue('/CN=Root', rootKey, null, isCa));
const subWith = (...extensions) => issue('/O=Own/CN=Sub', subKey, root, isCa, ...extensions);
const leafOf = (sub, name) =>
  name.startsWith('/') ? issue(name, leafKey, sub, 'keyUsage=digitalSignature') : issue('/O=Own/CN=Leaf', leafKey, sub, `subjectAltName=${name}`);

test('name constraints', () => {
  for (const [constraints, good, bad] of [
    ['permitted;DNS:a.example', ['DNS:a.example,DNS:*.A.example,IP:192.0.2.1', '/CN=x.a.example', '/CN=J. Doe'],
      ['DNS:aa.example', 'DNS:a.example,DNS:b.example', '/CN=b.example']],
    ['permitted;DNS:.a.example,excluded;DNS:x.a.example', ['DNS:y.a.example'], ['DNS:a.example', 'DNS:y.X.a.example']],
    ['permitted;email:a.example,permitted;email:me@b.example', ['email:x@a.example,email:me@B.example'],
      ['email:x@x.a.example', 'email:you@b.example', '/CN=Leaf/emailAddress=x@c.example']],
    ['permitted;IP:192.0.2.0/255.255.255.0', ['IP:192.0.2.7'], ['IP:192.0.3.7', 'IP:2001:db8::1']],
    ['permitted;URI:.a.example', ['URI:https://x.a.example:8/b'], ['URI:https://b.example/x.a.example', 'URI:urn:x.a.example']],
    ['permitted;dirName:own', ['/O= OWN/CN=Leaf'], ['/O=Owner/CN=Leaf', '/OU=Own/CN=Leaf']],
    ['permitted;RID:1.2.3', ['DNS:a.example'], ['RID:1.2.3']],
    ['permitted;email:a.example', [`${utf8Mailbox}:\u0451@a.example`], [`${utf8Mailbox}:\u0451@b.example`]],
    ['excluded;email:b.example', [`${utf8Mailbox}:\u0451@a.example`], [`${utf8Mailbox}:\u0451@b.example`]],
    ['DER:300BA10930078705C0000200FF', ['DNS:a.example'], ['IP:192.0.2.7', 'IP:203.0.113.1']], // excludes a range of 5 bytes
  ]) {
    const sub = subWith(`nameConstraints=critical,${constraints}`);
    for (const name of [...good, ...bad]) {
      const chain = [leafOf(sub, name), sub, root];
      assert.deepStrictEqual([ours(...chain), theirs(...chain)], Array(2).fill(good.includes(name)), `${name} under ${constraints}`);
    }
  }
});

test('no other spelling of an excluded host gets through', () => {
  const sub = subWith('nameConstraints=excluded;DNS:xn--bcher-kva.example');
  for (const name of ['DNS:*.example', 'DNS:xn--bcher-kva.example.', 'DNS:bücher.example', '/CN=*.example'])
    assert.strictEqual(ours(leafOf(sub, name), sub, root), false, name);
});

test('an unknown extension counts when it is critical', () => {
  const plain = subWith();
  for (const [extension, good] of [['1.2.3.4=DER:0500', true], ['1.2.3.4=critical,DER:0500', false], ['2.5.29.32=critical,DER:3006300406022A03', true]]) {
    const marked = subWith(extension);
    for (const chain of [[issue('/CN=Leaf', leafKey, plain, extension), plain, root], [leafOf(marked, '/CN=Leaf'), marked, root]])
      assert.deepStrictEqual([ours(...chain), theirs(...chain)], [good, good], extension);
  }
});

test('authorities are told apart by all attributes of their names', () => {
  for (const [rootName, subName, leafName, issuerDn] of [
    ['/O=Own/CN=PKI+OU=Root', '/O=Own/CN=PKI+OU=Sub', '/CN=Leaf', 'O=Own, CN=PKI + OU=Sub'],
    ['/O=Own', '/OU=Own', '/CN=Own', 'OU=Own'],
  ]) {
    const top = trust(issue(rootName, rootKey, null, isCa));
    const sub = issue(subName, subKey, top, isCa);
    const chain = [leafOf(sub, leafName), sub, top];
    assert.deepStrictEqual([ours(...chain), theirs(...chain)], [true, true], subName);
    const cert = new tolvane.Cert();
    for (const { der } of chain.reverse()) must(cert, 'SetFromEncoded', der.toString('base64'));
    assert.deepStrictEqual([cert.IssuerDN, cert.VerifySignature(), cert.GetCertChain().NumCerts], [issuerDn, true, 3]);
  }
  trust(root);
});

test('an authority cannot sign in the name of another', () => {
  const chain = [leafOf(issue('/CN=Famous', subKey, null, isCa), '/CN=Leaf'), subWith(), root];
  assert.deepStrictEqual([ours(...chain), theirs(...chain)], [false, false]);
});

test('a root cannot shed its constraints', () => {
  const confined = trust(issue('/CN=Root', rootKey, null, isCa, 'nameConstraints=permitted;DNS:a.example'));
  assert.deepStrictEqual(['DNS:a.example', 'DNS:b.example'].map((name) => ours(leafOf(confined, name), root)), [true, false]);
});

test('capitals and blanks do not tell names apart', () => {
  const top = trust(issue('/O=My Org/CN=My Root', rootKey, null, isCa));
  const otherwise = (subject, key, extension) => issue(subject, key, issue('/O=my  org/CN=MY ROOT', rootKey, null, isCa), extension);
  const leaf = otherwise('/CN=Leaf', leafKey, 'authorityKeyIdentifier=none');
  assert.deepStrictEqual([ours(leaf, top), theirs(leaf, top, top)], [true, true]);
  const cert = new tolvane.Cert();
  for (const { der } of [top, leaf]) must(cert, 'SetFromEncoded', der.toString('base64'));
  assert.deepStrictEqual([cert.VerifySignature(), cert.GetCertChain().NumCerts], [true, 2]);
  trust(root);
});
