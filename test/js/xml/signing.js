'use strict';
// What the tests and the benchmark of XML signatures share: signers, and signing and verifying in one call.
const fs = require('node:fs');
const { tolvane, must, dataFile } = require('../../support');

const W3 = 'http://www.w3.org/';
const DSIG = `${W3}2000/09/xmldsig#`;
const HMAC_KEY = 'a shared secret of some length';

const signerFile = (name) => dataFile(`xml/signers/${name}`);
const pem = (name) => fs.readFileSync(signerFile(name), 'utf8');
const base64Of = (name) => pem(`${name}.pem`).replace(/-.*-|\s/g, '');

function vaultOf(...names) {
  const vault = new tolvane.XmlCertVault();
  for (const name of names) must(vault, 'AddCertFile', signerFile(`${name}.pem`));
  return vault;
}

function certOf(name) {
  const cert = new tolvane.Cert();
  must(cert, 'LoadPem', pem(`${name}.pem`));
  must(cert, 'SetPrivateKeyPem', pem(`${name}.key`));
  must(cert, 'UseCertVault', vaultOf('root'));
  return cert;
}

function builder(text) {
  const result = new tolvane.StringBuilder();
  result.Append(text);
  return result;
}

// `key` is "rsa", "ec", "dsa" or "hmac"; `refs` holds [id, digest, canonical form, prefixes]; the rest are properties.
function generator({ key = 'rsa', refs = [['', 'sha256', 'EXCL_C14N']], prepare = () => {}, ...properties }) {
  const gen = Object.assign(new tolvane.XmlDSigGen(), properties);
  if (key === 'hmac') must(gen, 'SetHmacKey', HMAC_KEY, 'utf-8');
  else if (key) must(gen, 'SetX509Cert', certOf(key), true);
  for (const [id, digest, canon, prefixes = ''] of refs) must(gen, 'AddSameDocRef', id, digest, canon, prefixes, '');
  prepare(gen);
  return gen;
}

const sign = (xml, settings) => must(generator(settings), 'CreateXmlDSig', xml);

// With `key`, the selected signature must be that signer's.
function verifier(xml, { key, ...properties } = {}) {
  const dsig = new tolvane.XmlDSig();
  must(dsig, 'LoadSignature', xml);
  Object.assign(dsig, properties);
  if (key === 'hmac') must(dsig, 'SetHmacKey', Buffer.from(HMAC_KEY).toString('base64'), 'base64');
  else if (key) must(dsig, 'SetPublicKey', certOf(key).ExportPublicKey());
  return dsig;
}

const verify = (xml, settings) => must(verifier(xml, settings), 'VerifySignature', true);

// XAdES properties with nothing filled in, for the signer and its issuer.
function xadesTemplate(version = '') {
  const issuer = version ? '<x:IssuerSerialV2/>' : '<x:IssuerSerial><ds:X509IssuerName/><ds:X509SerialNumber/></x:IssuerSerial>';
  const cert = `<x:Cert><x:CertDigest><ds:DigestMethod Algorithm="${W3}2001/04/xmlenc#sha256"/><ds:DigestValue/></x:CertDigest>${issuer}</x:Cert>`;
  return `<x:QualifyingProperties xmlns:x="http://uri.etsi.org/01903/v1.3.2#" Target="#sig"><x:SignedProperties Id="props">
    <x:SignedSignatureProperties><x:SigningTime>then</x:SigningTime>
    <x:SigningCertificate${version}>${cert}${cert}</x:SigningCertificate${version}>
    </x:SignedSignatureProperties></x:SignedProperties></x:QualifyingProperties>`;
}

const addXades = (version) => (gen) => {
  gen.AddObject('', xadesTemplate(version), '', '');
  gen.AddObjectRef('props', 'sha256', 'EXCL_C14N', '', 'http://uri.etsi.org/01903#SignedProperties');
};

// A message with a header block that changes from hop to hop.
const ebXml = `<S:Envelope xmlns:S="http://schemas.xmlsoap.org/soap/envelope/"><S:Header>
  <SyncReply S:actor="http://schemas.xmlsoap.org/soap/actor/next"/></S:Header><S:Body>Tee</S:Body></S:Envelope>`;
const ofEbXml = { SigLocation: 'S:Envelope|S:Header', Behaviors: 'ebXmlTransform' };

module.exports = {
  W3, DSIG, HMAC_KEY, signerFile, pem, base64Of, vaultOf, certOf, builder, generator, sign, verifier, verify, addXades,
  ebXml, ofEbXml,
};
