'use strict';
// Certificates that were renewed: the same name, with a new key or the old one, from OpenSSL.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const openssl = (...args) => run('openssl', args);
const newKey = (name) => {
  const { privateKey } = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 });
  return dir(name, privateKey.export({ type: 'pkcs8', format: 'pem' }));
};

function issue(name, key, days) {
  const file = dir(`${name}.pem`, openssl('req', '-x509', '-key', key, '-subj', '/O=Own/CN=me/emailAddress=me@a.example', '-days', days));
  const pfx = openssl('pkcs12', '-export', '-in', file, '-inkey', key, '-passout', 'pass:pw');
  return { name, key, file, pfx, pem: fs.readFileSync(file, 'utf8'), der: new crypto.X509Certificate(fs.readFileSync(file)).raw };
}
function issueBy(name, key, issuer) {
  const args = issuer ? ['-CA', issuer.file, '-CAkey', issuer.key] : [];
  const pem = openssl('req', '-x509', '-key', key, '-subj', `/CN=${name}`, '-days', 9, ...args);
  return { key, pem, file: dir(`${name}-${issuer ? 'signed' : 'own'}.pem`, pem) };
}

// A Cert that holds the last one and knows the others.
function certOf(...issued) {
  const cert = new tolvane.Cert();
  for (const { pem } of issued) must(cert, 'SetFromEncoded', `${pem}`);
  return cert;
}

function trust({ file }) {
  const roots = new tolvane.TrustedRoots();
  must(roots, 'LoadCaCertsPem', file);
  must(roots, 'Activate');
}

const [firstKey, secondKey] = [newKey('first.key'), newKey('second.key')];
const first = issue('first', firstKey, 10);
const second = issue('second', secondKey, 20);
const sameKey = issue('sameKey', firstKey, 30);

const mailTo = ({ file }) => openssl('cms', '-encrypt', '-binary', '-outform', 'DER', '-in', dir('mail', 'secret'), file);
const keyOf = (cert) => crypto.createPrivateKey(must(cert, 'GetPrivateKeyPem'));
const keyIn = (file) => crypto.createPrivateKey(fs.readFileSync(file));

function opens(vault, message) {
  const crypt = Object.assign(new tolvane.Crypt2(), { CryptAlgorithm: 'pki' });
  must(crypt, 'UseCertVault', vault);
  return String(must(crypt, 'DecryptBytes', message)) === 'secret';
}

test('a vault opens the mail to the old and the new certificate, also from its document', () => {
  for (const order of [[first, second], [second, first]]) {
    const [vault, again] = [new tolvane.XmlCertVault(), new tolvane.XmlCertVault()];
    for (const { pfx } of [...order, ...order]) must(vault, 'AddPfxBinary', pfx, 'pw');
    assert.strictEqual(vault.GetXml().match(/<cert>/g).length, 2);
    must(again, 'LoadXml', vault.GetXml());
    for (const held of [vault, again])
      for (const cert of order) assert.ok(opens(held, mailTo(cert)), cert.name);
  }
});

test('a store finds the one that is valid longest, with its key', () => {
  for (const order of [[first, second], [second, first]]) {
    const store = new tolvane.CertStore();
    for (const { pfx } of order) must(store, 'LoadPfxData', pfx, 'pw');
    for (const find of ['FindCertBySubject', 'FindCertBySubjectCN']) {
      const cert = must(store, find, 'me');
      assert.deepStrictEqual([store.NumCertificates, cert.ExportCertDer()], [2, second.der]);
      assert.ok(keyOf(cert).equals(keyIn(secondKey)));
    }
    must(store, 'LoadPemStr', sameKey.pem); // without a key of its own
    const cert = must(store, 'FindCertBySubjectCN', 'me');
    assert.deepStrictEqual(cert.ExportCertDer(), sameKey.der);
    assert.ok(keyOf(cert).equals(keyIn(firstKey)));
  }
});

test('a root that was renewed under its name is trusted beside the old one', () => {
  const root = (key, days) => dir(`root${days}.pem`, openssl('req', '-x509', '-key', key, '-subj', '/CN=Root', '-days', days));
  const leafOf = (file, key) => new crypto.X509Certificate(openssl('req', '-x509', '-key', newKey('leaf.key'), '-subj', '/CN=Leaf',
    '-config', dir('config', '[req]\ndistinguished_name=none\n[none]\n[none2]\nkeyUsage=digitalSignature\n'), '-extensions', 'none2', '-CA', file, '-CAkey', key));
  const roots = new tolvane.TrustedRoots();
  const files = [root(firstKey, 10), root(secondKey, 20)];
  for (const file of files) must(roots, 'LoadCaCertsPem', file);
  assert.strictEqual(roots.NumCerts, 2);
  must(roots, 'Activate');
  for (const [i, key] of [firstKey, secondKey].entries()) {
    const cert = new tolvane.Cert();
    must(cert, 'LoadFromBinary', leafOf(files[i], key).raw);
    assert.deepStrictEqual([cert.TrustedRoot, cert.SignatureVerified], [true, true], files[i]);
  }
});

test('an authority that an older one has signed too leads to the root that is trusted, in whatever order they came', () => {
  const old = issueBy('Old', firstKey);
  const sharedKey = newKey('shared.key');
  const own = issueBy('New', secondKey);
  const cross = issueBy('New', secondKey, old);
  const between = issueBy('Between', sharedKey, old);
  const far = issueBy('New', secondKey, between);
  const publicKey = dir('new.pub', openssl('pkey', '-in', secondKey, '-pubout'));
  const forged = { pem: openssl('x509', '-new', '-subj', '/CN=New', '-force_pubkey', publicKey, '-signkey', firstKey, '-days', 9) };
  const leaf = issueBy('Leaf', sharedKey, own);
  for (const [trusted, ...ways] of [
    [old, [cross], [own, cross], [cross, own], [between, far, forged], [forged, far, between], [own, far, between]],
    [own, [cross], [own, cross], [cross, own]],
  ]) {
    trust(trusted);
    for (const [i, known] of ways.entries()) {
      const file = new tolvane.Cert();
      must(file, 'LoadPem', [leaf, ...known].map(({ pem }) => pem).join(''));
      for (const cert of [certOf(...known, leaf), file])
        assert.deepStrictEqual([cert.TrustedRoot, cert.SignatureVerified], [true, true], `${trusted.file} ${i}`);
    }
  }
});

test('a message brings its own way to a root, whatever came with the ones before', () => {
  const [root, other] = [issueBy('First', firstKey), issueBy('Second', newKey('other.key'))];
  const middle = newKey('middle.key');
  const [byRoot, byOther] = [root, other].map((issuer) => issueBy('Middle', middle, issuer));
  const leaf = issueBy('Leaf', newKey('leaf.key'), byRoot);
  const crypt = new tolvane.Crypt2();
  for (const [issuers, reachesRoot] of [[[byRoot], false], [[byOther, other], true]]) {
    const along = dir('along.pem', issuers.map(({ pem }) => pem).join(''));
    const args = ['-signer', leaf.file, '-inkey', leaf.key, '-certfile', along, '-in', dir('text', 'text')];
    must(crypt, 'OpaqueVerifyBytes', openssl('cms', '-sign', '-nodetach', '-outform', 'DER', ...args));
    assert.strictEqual(crypt.GetSignerCertChain(0).ReachesRoot, reachesRoot);
  }
});

test('issuers are found behind a certificate in every order, also beside one that was renewed', () => {
  const issueBy = (name, key, issuer) => {
    const args = issuer ? ['-CA', issuer.file, '-CAkey', issuer.key] : [];
    const pem = String(openssl('req', '-x509', '-key', key, '-subj', `/CN=${name}`, '-days', 9, ...args));
    return { key, pem, file: dir(`issuer-${name}.pem`, pem) };
  };
  const root = issueBy('Top', firstKey);
  const old = issueBy('Middle', newKey('middle.key'), root);
  const renewed = issueBy('Middle', secondKey, root);
  const leaf = issueBy('Leaf', newKey('end.key'), renewed);
  const roots = new tolvane.TrustedRoots();
  must(roots, 'LoadCaCertsPem', root.file);
  must(roots, 'Activate');
  for (const behind of [[renewed, root], [root, renewed], [old, renewed, root], [root, old, renewed], [renewed, root, old], [old, root, renewed]]) {
    const cert = new tolvane.Cert();
    must(cert, 'LoadPem', [leaf, ...behind].map(({ pem }) => pem).join(''));
    assert.deepStrictEqual([cert.GetCertChain().NumCerts, cert.VerifySignature()], [3, true], behind.map(({ file }) => file).join());
  }
});

test('the old and the new certificate of one key stay together, the valid one in front', () => {
  const keyPem = fs.readFileSync(firstKey, 'utf8');
  for (const order of [[first, sameKey, first], [sameKey, first]]) { // a text may have one twice
    const pem = new tolvane.Pem();
    must(pem, 'LoadPem', keyPem + order.map((cert) => cert.pem).join(''), '');
    const pfx = must(pem, 'ToPfx');
    assert.deepStrictEqual([pfx.NumCerts, pfx.NumPrivateKeys, pfx.GetCert(0).ExportCertDer()], [2, 1, sameKey.der]);
    const crypt = Object.assign(new tolvane.Crypt2(), { CryptAlgorithm: 'pki' });
    must(crypt, 'AddPfxSourceData', must(pfx, 'ToBinary', 'pw'), 'pw');
    for (const cert of order) assert.strictEqual(String(must(crypt, 'DecryptBytes', mailTo(cert))), 'secret', cert.name);

    must(pfx, 'ToFile', 'password', dir('renewed.pfx'));
    const taken = ['-exportcert', '-alias', '1', '-keystore', dir('renewed.pfx'), '-storepass', 'password'];
    assert.deepStrictEqual(run('keytool', taken), sameKey.der, 'Java takes the valid one');

    const jks = must(pem, 'ToJks', 'me', 'password');
    assert.deepStrictEqual([0, 1].map((i) => jks.GetCertChain(i).GetCert(0).ExportCertDer()), [sameKey.der, first.der]);
    must(jks, 'ToFile', 'password', dir('renewed.jks'));
    const listed = run('keytool', ['-list', '-keystore', dir('renewed.jks'), '-storepass', 'password']);
    assert.match(`${listed}`, /contains 2 entries/);
  }
});

test('what is added to a loaded PFX brings its issuers, also one that was renewed under its name, and none twice', () => {
  const [before, after] = [first, second].map((issuer) => {
    const [cert, key] = [new tolvane.Cert(), newKey('issued.key')];
    const pem = openssl('req', '-x509', '-key', key, '-subj', '/CN=server', '-days', 9, '-CA', issuer.file, '-CAkey', issuer.key);
    for (const text of [issuer.pem, `${pem}`]) must(cert, 'SetFromEncoded', text);
    must(cert, 'SetPrivateKeyPem', fs.readFileSync(key, 'utf8'));
    return cert;
  });
  const pfx = new tolvane.Pfx();
  for (const [numCerts, cert] of [[2, before], [4, after], [4, after]]) {
    must(pfx, 'AddCert', cert, true);
    must(pfx, 'LoadPfxBytes', must(pfx, 'ToBinary', 'pw'), 'pw');
    assert.strictEqual(pfx.NumCerts, numCerts);
  }
});

test('two people whose private authorities gave them one number both open their mail', () => {
  const twins = [firstKey, secondKey].map((key, i) => {
    const file = dir(`twin${i}.pem`, openssl('req', '-x509', '-key', key, '-subj', '/CN=Own CA', '-set_serial', 1, '-days', 9));
    return { file, pfx: openssl('pkcs12', '-export', '-in', file, '-inkey', key, '-passout', 'pass:pw') };
  });
  const crypt = Object.assign(new tolvane.Crypt2(), { CryptAlgorithm: 'pki' });
  for (const { pfx } of twins) must(crypt, 'AddPfxSourceData', pfx, 'pw');
  for (const twin of twins) assert.strictEqual(String(must(crypt, 'DecryptBytes', mailTo(twin))), 'secret', twin.file);
});

test('an authority with a new key: its old root does not stop a signature, and vouches for the new one', () => {
  const oldRoot = issueBy('Company CA', firstKey);
  const newRoot = issueBy('Company CA', secondKey, oldRoot);
  const leaf = issueBy('Person', newKey('person.key'), newRoot);
  const signer = certOf(oldRoot, leaf);
  must(signer, 'SetPrivateKeyPem', fs.readFileSync(leaf.key, 'utf8'));
  const crypt = new tolvane.Crypt2();
  must(crypt, 'SetSigningCert', signer);
  const signature = dir('signature', must(crypt, 'SignBytes', Buffer.from('text')));
  openssl('cms', '-verify', '-inform', 'DER', '-in', signature, '-content', dir('content', 'text'), '-noverify', '-binary');

  trust(oldRoot);
  const cert = certOf(oldRoot, newRoot, leaf);
  assert.deepStrictEqual([cert.TrustedRoot, cert.VerifySignature(), cert.GetCertChain().NumCerts], [true, true, 3]);
});

test('authorities that have signed only each other lead nowhere', () => {
  const one = issueBy('One', firstKey, issueBy('Two', secondKey));
  const cert = certOf(one, issueBy('Two', secondKey, one));
  assert.deepStrictEqual([cert.VerifySignature(), cert.GetCertChain()], [false, null]);
});

test('a server can have the key of its authority', () => {
  const authority = issueBy('Home', firstKey);
  const server = issueBy('Server', firstKey, authority);
  for (const known of [[server], [authority, server]]) {
    const cert = certOf(...known);
    must(cert, 'SetPrivateKeyPem', fs.readFileSync(firstKey, 'utf8'));
    assert.strictEqual(must(cert, 'GetCertChain').NumCerts, known.length);
    must(cert, 'ExportToPfxData', 'pw', true);
  }
});
