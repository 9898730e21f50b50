'use strict';
// The certificates and keys of test/data/pki/signers/, and Crypt2 objects that use them.
const fs = require('node:fs');
const { tolvane, must, dataFile } = require('../../support');

const certFile = (name) => dataFile(`pki/signers/${name}.pem`);
const keyFile = (name) => dataFile(`pki/signers/${name}.key`);

// A Cert that holds the last one and knows the others.
function certOf(...names) {
  const cert = new tolvane.Cert();
  for (const name of names) must(cert, 'SetFromEncoded', fs.readFileSync(certFile(name), 'utf8'));
  return cert;
}

function keyOf(name) {
  const key = new tolvane.PrivateKey();
  must(key, 'LoadPemFile', keyFile(name));
  return key;
}

const crypt = (settings) => Object.assign(new tolvane.Crypt2(), { HashAlgorithm: 'sha256' }, settings);

function signer(name, settings) {
  const object = crypt(settings);
  must(object, 'SetSigningCert2', certOf('root', 'ca', name), keyOf(name));
  return object;
}

function sender(names, settings) {
  const object = crypt({ CryptAlgorithm: 'pki', ...settings });
  for (const name of names) object.AddEncryptCert(certOf(name));
  return object;
}

function recipient(name) {
  const object = crypt({ CryptAlgorithm: 'pki' });
  must(object, 'SetDecryptCert2', certOf(name), keyOf(name));
  return object;
}

const signerNames = (object) =>
  Array.from({ length: object.NumSignerCerts }, (_, i) => object.GetSignerCert(i).SubjectCN);

module.exports = { certFile, keyFile, certOf, keyOf, crypt, signer, sender, recipient, signerNames };
