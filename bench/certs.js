'use strict';
// Certificates beside Node's X509Certificate (OpenSSL).
const { X509Certificate } = require('node:crypto');
const fs = require('node:fs');
const tolvane = require('..');
const { compare } = require('./bench');

const bundle = '/etc/ssl/certs/ca-certificates.crt';
const readBundle = () => fs.readFileSync(bundle, 'utf8').match(/-----BEGIN[^]*?END CERTIFICATE-----/g);
const pems = readBundle();
const eachRoot = (work) => () => pems.forEach(work);
const perRoot = { calls: pems.length };

function load(pem) {
  const cert = new tolvane.Cert();
  cert.LoadPem(pem);
  return cert;
}

compare('CA bundle indexed / Node', {},
  () => new tolvane.TrustedRoots().LoadCaCertsPem(bundle),
  () => readBundle().map((pem) => new X509Certificate(pem)));

compare('load, ten properties / Node', perRoot,
  eachRoot((pem) => {
    const c = load(pem);
    return [c.SubjectDN, c.IssuerDN, c.SerialNumber, c.ValidFromStr, c.ValidToStr, c.Sha1Thumbprint, c.Rfc822Name, c.OcspUrl, c.IsRoot, c.IntendedKeyUsage];
  }),
  eachRoot((pem) => {
    const c = new X509Certificate(pem);
    return [c.subject, c.issuer, c.serialNumber, c.validFrom, c.validTo, c.fingerprint, c.subjectAltName, c.infoAccess, c.ca, c.keyUsage];
  }));

compare('load, verify signature / Node', perRoot,
  eachRoot((pem) => load(pem).VerifySignature()),
  eachRoot((pem) => {
    const cert = new X509Certificate(pem);
    return cert.verify(cert.publicKey);
  }));
