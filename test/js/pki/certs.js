'use strict';
// The certificates of test/data/pki/certs/.
const fs = require('node:fs');
const { tolvane, must, dataFile } = require('../../support');

const certFile = (name, extension = 'pem') => dataFile(`pki/certs/${name}.${extension}`);
const pemOf = (name) => fs.readFileSync(certFile(name), 'utf8');
const derOf = (name) => Buffer.from(pemOf(name).replace(/-----.*/g, ''), 'base64');

// A Cert that holds the last one and knows the others.
function certOf(...names) {
  const cert = new tolvane.Cert();
  for (const name of names) must(cert, 'SetFromEncoded', pemOf(name));
  return cert;
}

function serverWithKey(issuers = ['root', 'sub']) {
  const cert = certOf(...issuers, 'server');
  must(cert, 'SetPrivateKeyPem', fs.readFileSync(certFile('server', 'key'), 'utf8'));
  return cert;
}

// Of a CertChain, a Pfx or a Pem.
const subjectsOf = (certs) => Array.from({ length: certs.NumCerts }, (_, i) => certs.GetCert(i).SubjectDN);

module.exports = { certFile, pemOf, derOf, certOf, serverWithKey, subjectsOf };
