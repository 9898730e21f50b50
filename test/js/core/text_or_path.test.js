'use strict';
// Methods that take a text or the path of a file with it.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, scratch, run } = require('../../support');

const dir = scratch();

test('a text that names a pipe or a device is refused at once', () => {
  for (const name of ['p.xml', 'p.pem']) run('mkfifo', [dir(name)]);
  for (const [file, kind, method, ...args] of [
    ['p.xml', 'Xml', 'LoadXml'],
    ['p.xml', 'XmlCertVault', 'LoadXml'],
    ['p.xml', 'XmlDSig', 'LoadSignature'],
    ['p.xml', 'Asn', 'LoadAsnXml'],
    ['p.xml', 'Dsa', 'FromXml'],
    ['p.xml', 'PrivateKey', 'LoadXml'],
    ['p.xml', 'Atom', 'LoadXml'],
    ['p.xml', 'Rss', 'LoadRssString'],
    ['p.pem', 'PrivateKey', 'LoadPem'],
    ['p.pem', 'CertStore', 'LoadPemStr'],
    ['p.pem', 'XmlCertVault', 'AddPemFile', ''],
    ['p.pem', 'Http', 'SetSslClientCertPem', ''],
    ['p.pem', 'SshKey', 'FromOpenSshPrivateKey'],
    ['p.pem', 'SshKey', 'FromPuttyPrivateKey'],
    ['p.pem', 'SshKey', 'FromOpenSshPublicKey'],
    ['p.pem', 'SshKey', 'FromRfc4716PublicKey'],
    ['p.pem', 'Email', 'LoadEml'],
  ]) {
    const object = new tolvane[kind]();
    assert.strictEqual(object[method](dir(file), ...args), false, `${kind}.${method}`);
  }
  assert.strictEqual(new tolvane.CertStore().LoadPemStr('/dev/zero'), false);
});
