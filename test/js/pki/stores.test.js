'use strict';
// CertStore, XmlCertVault, and the folders that are the system's stores.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const test = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { tolvane, scratch, run, must } = require('../../support');
const { certFile, pemOf, derOf, certOf, subjectsOf } = require('./certs');

const dir = scratch();
process.env.XDG_DATA_HOME = dir(); // before the first search, which settles where the stores are
const keyPem = fs.readFileSync(certFile('server', 'key'), 'utf8');
const isServerKey = (pem) => crypto.createPrivateKey(pem).equals(crypto.createPrivateKey(keyPem));

function serverPfx() {
  const pem = new tolvane.Pem();
  must(pem, 'LoadPem', pemOf('sub') + pemOf('server') + keyPem, '');
  return must(pem, 'ToPfx');
}

test('a CertStore keeps each certificate once, and finds it', () => {
  const store = new tolvane.CertStore();
  assert.deepStrictEqual([store.NumCertificates, store.GetCertificate(0), store.FindCertBySubject('')], [0, null, null]);
  must(store, 'LoadPemStr', pemOf('root') + pemOf('server') + pemOf('twin-root'));
  must(store, 'LoadPemFile', certFile('client'));
  must(store, 'LoadPfxFile', dir('a.pfx', serverPfx().ToBinary('pw')), 'pw');
  must(store, 'LoadPemFile', certFile('two-mails'));
  assert.deepStrictEqual([store.LoadPemFile(dir('path', certFile('v1'))), store.LoadPfxData(serverPfx().ToBinary('pw'), 'no')], [false, false]);
  assert.deepStrictEqual([0, 1, 2, 3, 4, 5, 6].map((i) => store.GetCertificate(i)?.ExportCertDer()), [...['root', 'server', 'twin-root', 'client', 'sub', 'two-mails'].map(derOf), undefined]);
  store.GetCertificate(1).SetPrivateKeyPem(''); // takes the key from that Cert alone
  assert.ok(isServerKey(store.GetCertificate(1).GetPrivateKeyPem()));

  const [server, client] = [certOf('server'), certOf('client')];
  for (const [by, text, name] of [
    ['Serial', ` ${server.SerialNumber}\n`, 'server'],
    ['Serial', server.SerialNumber.toLowerCase().replace(/..\B/g, '$&:'), 'server'],
    ['Sha1Thumbprint', `\u200e${client.Sha1Thumbprint.toLowerCase().replace(/../g, '$& ')}`, 'client'],
    ['SubjectCN', server.SubjectCN, 'server'],
    ['SubjectCN', server.SubjectCN.toUpperCase()],
    ['SubjectE', client.Rfc822Name.toUpperCase(), 'client'],
    ['Rfc822Name', client.Rfc822Name, 'client'],
    ['Rfc822Name', 'first@example.com', 'two-mails'],
    ['SubjectE', 'Second@example.com', 'two-mails'],
    ['SubjectO', server.SubjectO, 'server'],
    ['Subject', server.SubjectO, 'server'],
  ])
    assert.deepStrictEqual(store[`FindCertBy${by}`](text)?.ExportCertDer(), name && derOf(name), `${by} ${text}`);
});

test('a certificate from a collection knows its issuers, and a key that nobody can read keeps none back', () => {
  const key = new tolvane.PrivateKey();
  must(key, 'LoadPem', keyPem);
  const text = must(key, 'GetPkcs8EncryptedPem', 'pw') + ['server', 'sub', 'root'].map(pemOf).join('');
  const [store, pem] = [new tolvane.CertStore(), new tolvane.Pem()];
  must(store, 'LoadPemStr', text);
  must(pem, 'LoadPem', text, 'pw');
  for (const cert of [store.GetCertificate(0), pem.GetCert(0), pem.GetCert(0).GetCertChain().GetCert(0)])
    assert.deepStrictEqual(subjectsOf(cert.GetCertChain()), ['server', 'sub', 'root'].map((name) => certOf(name).SubjectDN));
  assert.strictEqual(new tolvane.XmlCertVault().AddPemFile(text, ''), false, 'a vault is there for the keys');
});

test('a failed load leaves nothing of the one before', () => {
  const [csr, key, dsa] = [new tolvane.Csr(), new tolvane.PrivateKey(), new tolvane.Dsa()];
  must(key, 'LoadPem', keyPem);
  Object.assign(csr, { CommonName: 'first.example', Company: 'First' });
  must(dsa, 'GenKey', 1024);
  const [missing, pfx] = [dir('missing'), serverPfx()];
  const both = (store) => [store.NumPrivateKeys, store.NumCerts ?? store.NumTrustedCerts];
  for (const [store, method, args, left, nothing] of [
    [csr, 'LoadCsrPem', ['no request'], () => [csr.CommonName, csr.Company], ['', '']],
    [dsa, 'FromDerFile', [missing], () => dsa.HexP, ''],
    [key, 'LoadEncryptedPemFile', [missing, ''], () => key.KeyType, 'empty'],
    [serverPfx(), 'LoadPfxFile', [missing, ''], both, [0, 0]],
    [serverPfx(), 'LoadPem', ['no key', ''], both, [0, 0]],
    [pfx.ToJavaKeyStore('a', 'secret'), 'LoadFile', ['secret', missing], both, [0, 0]],
    [pfx.ToJavaKeyStore('a', 'secret').ToPem('secret'), 'LoadPemFile', [missing, ''], both, [0, 0]],
    [pfx.ToJavaKeyStore('a', 'secret').ToPem('secret'), 'LoadP7bFile', [missing], both, [0, 0]],
  ]) {
    assert.notDeepStrictEqual(left(store), nothing);
    assert.strictEqual(store[method](...args), false);
    assert.deepStrictEqual(left(store), nothing, method);
  }
});

// The certificate "server" as a Cert that searches the vault finds it, with the key that the vault has for it.
function serverFrom(vault) {
  const cert = certOf('below-server');
  must(cert, 'UseCertVault', vault);
  return must(cert, 'FindIssuer');
}

test('a vault keeps certificates and keys through its document', () => {
  const pfx = serverPfx();
  for (const [method, ...args] of [
    ['AddPemFile', keyPem + pemOf('server'), ''],
    ['AddPemFile', dir('both.pem', pemOf('server') + keyPem), 'unused'],
    ['AddPfx', pfx],
    ['AddPfxBinary', pfx.ToBinary('pw'), 'pw'],
    ['AddPfxEncoded', pfx.ToEncodedString('pw', 'hex'), 'hex', 'pw'],
    ['AddPfxFile', dir('b.pfx', pfx.ToBinary('pw')), 'pw'],
    ['AddCert', pfx.GetCert(0)],
  ]) {
    const [vault, again, file] = [new tolvane.XmlCertVault(), new tolvane.XmlCertVault(), dir('vault.xml', '')];
    vault.MasterPassword = 'master';
    must(vault, 'AddCertFile', certFile('server')); // the key comes later
    must(vault, 'AddCertChain', certOf('root', 'sub').GetCertChain());
    must(vault, method, ...args);
    must(vault, 'SaveXml', file);
    assert.strictEqual(fs.statSync(file).mode & 0o777, 0o600);
    assert.strictEqual(vault.GetXml().match(/<cert>/g).length, 3);

    must(again, 'LoadXmlFile', file);
    assert.deepStrictEqual([serverFrom(again).HasPrivateKey(), serverFrom(again).VerifySignature()], [false, true], method);
    again.MasterPassword = vault.MasterPassword;
    assert.ok(isServerKey(must(serverFrom(again), 'GetPrivateKeyPem')), method);
  }
});

test('all keys of a vault are under the password with which it is saved', () => {
  const [vault, again] = [new tolvane.XmlCertVault(), new tolvane.XmlCertVault()];
  must(vault, 'AddPfx', serverPfx());
  vault.MasterPassword = 'late';
  again.MasterPassword = 'late';
  must(again, 'LoadXml', must(vault, 'GetXml'));
  assert.ok(serverFrom(again).HasPrivateKey());

  again.MasterPassword = 'changed';
  const changed = must(again, 'GetXml');
  const third = new tolvane.XmlCertVault();
  must(third, 'LoadXml', changed);
  assert.strictEqual(must(third, 'GetXml'), changed, 'a copy needs no password');
  third.MasterPassword = 'wrong';
  assert.deepStrictEqual([third.GetXml(), third.SaveXml(dir('mixed.xml'))], [null, false]);
  third.MasterPassword = 'changed';
  must(third, 'GetXml');
  assert.ok(serverFrom(third).HasPrivateKey());

  const [renewed, last] = [new tolvane.XmlCertVault(), new tolvane.XmlCertVault()];
  renewed.MasterPassword = last.MasterPassword = 'new'; // the old one is lost, but not the key
  must(renewed, 'LoadXml', changed);
  must(renewed, 'AddPfx', serverPfx());
  must(last, 'LoadXml', must(renewed, 'GetXml'));
  assert.ok(serverFrom(last).HasPrivateKey());
});

test('on a full disk the old vault and the old key stay, and what others could read is closed to them', () => {
  const vault = new tolvane.XmlCertVault();
  must(vault, 'AddPfx', serverPfx());
  const [vaultFile, keyFile] = [dir('full.xml', must(vault, 'GetXml')), dir('full.key', keyPem)];
  for (const file of [vaultFile, keyFile]) fs.chmodSync(file, 0o666);
  const script = `const { XmlCertVault, PrivateKey } = require(process.argv[1]).tolvane;
    const [vault, key] = [new XmlCertVault(), new PrivateKey()];
    console.log(vault.LoadXmlFile(process.argv[2]), vault.SaveXml(process.argv[2]), key.LoadPemFile(process.argv[3]), key.SavePemFile(process.argv[3]));`;
  const limited = ['-c', `trap '' XFSZ; ulimit -f 0; LD_PRELOAD="$0" exec "$@"`, process.env.LD_PRELOAD ?? ''];
  const said = run('sh', [...limited, process.execPath, '-e', script, require.resolve('../../support'), vaultFile, keyFile]);
  assert.strictEqual(`${said}`, 'true false true false\n');
  must(new tolvane.XmlCertVault(), 'LoadXmlFile', vaultFile);
  assert.strictEqual(fs.readFileSync(keyFile, 'utf8'), keyPem);
  for (const file of [vaultFile, keyFile]) assert.strictEqual(fs.statSync(file).mode & 0o777, 0o600);
});

test('a second document replaces the first, whose certificates can still be found', () => {
  const [vault, other] = [new tolvane.XmlCertVault(), new tolvane.XmlCertVault()];
  must(vault, 'AddPemFile', pemOf('server') + keyPem, '');
  assert.match(vault.LastErrorText, /default master password/);
  must(other, 'AddCertEncoded', derOf('root').toString('hex'), 'hex');
  assert.deepStrictEqual([vault.LoadXml('<other />'), vault.AddCertEncoded('', 'base64'), vault.AddCertBinary(Buffer.of(1))], [false, false, false]);
  must(vault, 'LoadXml', other.GetXml());
  assert.deepStrictEqual(vault.GetXml().match(/<subjectDN>.*/g), other.GetXml().match(/<subjectDN>.*/g));
  assert.ok(serverFrom(vault).HasPrivateKey());
  must(vault, 'AddCertString', pemOf('server'));
  assert.strictEqual(vault.GetXml().match(/<cert>/g).length, 2);
});

test('the folders give certificates, keys and trust, unless others could have written them', async () => {
  const put = (name, content, mode) => fs.chmodSync(dir(`tolvane/certs/${name}`, content), mode);
  const eventually = async (holds) => {
    for (let waited = 0; !holds(); waited += 50) {
      assert.ok(waited < 60e3, String(holds));
      await sleep(50);
    }
  };
  const [cert, server, client] = [new tolvane.Cert(), certOf('server'), certOf('client')];
  assert.strictEqual(server.VerifySignature(), false);

  process.umask(0o022);
  put('my/server.pem', keyPem + pemOf('server'), 0o600);
  put('my/notes.txt', 'no certificate', 0o600);
  run('mkfifo', [dir('tolvane/certs/my/pipe')]);
  put('addressbook/client.der', derOf('client'), 0o644);
  put('ca/sub.pem', pemOf('sub2') + pemOf('sub'), 0o644);
  put('root/v1-root.pem', pemOf('v1-root'), 0o664);
  put('root/root.pem', pemOf('root'), 0o644);
  await eventually(() => server.TrustedRoot);
  assert.strictEqual(server.VerifySignature(), true);
  must(cert, 'LoadByEmailAddress', client.Rfc822Name);
  assert.deepStrictEqual([cert.ExportCertDer(), cert.HasPrivateKey()], [derOf('client'), false]);
  must(cert, 'LoadByCommonName', server.SubjectCN);
  assert.ok(isServerKey(cert.GetPrivateKeyPem()) && isServerKey(server.GetPrivateKeyPem()));
  const vault = new tolvane.XmlCertVault();
  must(vault, 'AddCert', server);
  assert.doesNotMatch(vault.GetXml(), /encryptedPrivKey/);
  assert.strictEqual(cert.LoadByCommonName(certOf('v1-root').SubjectCN), false);
  assert.match(cert.LastErrorText, /v1-root.pem: Others may write/);

  fs.chmodSync(dir('tolvane/certs/my/server.pem'), 0o640);
  fs.chmodSync(dir('tolvane/certs/root'), 0o777);
  await eventually(() => !server.TrustedRoot);
  must(cert, 'LoadByIssuerAndSerialNumber', server.IssuerCN, server.SerialNumber);
  assert.strictEqual(cert.HasPrivateKey(), false);
  assert.match(cert.LastErrorText, /others may read it/);
});
