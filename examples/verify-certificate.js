'use strict';
// Shows a certificate's chain and checks it:  node verify-certificate.js CERT.pem ISSUERS.pem ROOTS.pem
// Whether it was revoked, and whether it is for the host or the person that you expect, is not asked.
const { Cert, TrustedRoots, XmlCertVault } = require('tolvane');
const [certFile, issuersFile, rootsFile] = process.argv.slice(2);

const [cert, issuers, roots] = [new Cert(), new XmlCertVault(), new TrustedRoots()];
if (!cert.LoadFromFile(certFile)) throw new Error(cert.LastErrorText);
if (!issuers.AddPemFile(issuersFile, '') || !issuers.AddPemFile(rootsFile, '')) throw new Error(issuers.LastErrorText);
if (!roots.LoadCaCertsPem(rootsFile)) throw new Error(roots.LastErrorText);

cert.UseCertVault(issuers);
const chain = cert.GetCertChain();
if (!chain) throw new Error(cert.LastErrorText);
for (let i = 0; i < chain.NumCerts; i++) console.log(chain.GetCert(i).SubjectDN, '- until', chain.GetCert(i).ValidToStr);

// Three questions, none of which answers another.
const good = chain.VerifyCertSignatures() && chain.IsRootTrusted(roots) && chain.NumExpiredCerts === 0;
console.log(good ? 'trusted' : 'NOT trusted');
