'use strict';
// Signs a file with the key of a PFX file:  node sign-file.js FILE KEY.pfx PASSWORD
// OpenSSL checks the result:  openssl cms -verify -binary -inform DER -in FILE.p7s -content FILE -CAfile CA.pem
const { Cert, Crypt2 } = require('tolvane');
const [file, pfxFile, password] = process.argv.slice(2);

const cert = new Cert();
if (!cert.LoadPfxFile(pfxFile, password)) throw new Error(cert.LastErrorText);

const crypt = new Crypt2();
crypt.HashAlgorithm = 'sha256';
if (!crypt.SetSigningCert(cert) || !crypt.CreateP7S(file, `${file}.p7s`)) throw new Error(crypt.LastErrorText);
console.log('signed by', cert.SubjectCN);
