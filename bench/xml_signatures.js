'use strict';
// XML signatures beside xmlsec1, on a text of 100,000 elements, and beside xml-crypto, on a small one.
const fs = require('node:fs');
const { DOMParser } = require('@xmldom/xmldom');
const { SignedXml } = require('xml-crypto');
const { compare } = require('./bench');
const { tolvane, scratch, run, must } = require('../test/support');
const { W3, DSIG, signerFile, pem, generator } = require('../test/js/xml/signing');

const dir = scratch();
const item = (i) => `  <item Id="i${i}" price="${i % 89}.95">Tea &amp; cake ${i}</item>\n`;
const list = (count) => `<list xmlns="urn:shop">\n${Array.from({ length: count }, (_, i) => item(i)).join('')}</list>`;
const gen = generator({ SigLocation: 'list', KeyInfoType: 'X509Data' });
const sign = (xml) => must(gen, 'CreateXmlDSig', xml);
function verify(xml, load = 'LoadSignature') {
  const dsig = new tolvane.XmlDSig();
  must(dsig, load, xml);
  must(dsig, 'VerifySignature', true);
}

const [large, signed] = [dir('large.xml', list(1e5)), dir('signed.xml', sign(list(1e5)))];
const template = dir('template.xml', fs.readFileSync(signed, 'utf8').replace(/(Value>|X509Data>)(?:[^<]+|<ds:X509C.*ate>)</g, '$1<'));
const bytes = fs.statSync(large).size;
const xmlsecSigns = () => run('xmlsec1', ['--sign', '--privkey-pem', `${signerFile('rsa.key')},${signerFile('rsa.pem')}`, '--output', dir('theirs.xml'), template]);
const xmlsecVerifies = () => run('xmlsec1', ['--verify', '--trusted-pem', signerFile('root.pem'), signed]);
function loaded(file) {
  const text = new tolvane.StringBuilder();
  must(text, 'LoadFile', file, 'utf-8');
  return text;
}

// From file to file: first in a StringBuilder, then as strings, where Node's own reading takes nearly half of the time.
compare('sign a large file / xmlsec1', { bytes }, () => {
  const text = loaded(large);
  must(gen, 'CreateXmlDSigSb', text);
  must(text, 'WriteFile', dir('ours.xml'), 'utf-8', false);
}, xmlsecSigns);
compare('verify a large file / xmlsec1', { bytes }, () => verify(loaded(signed), 'LoadSignatureSb'), xmlsecVerifies);
compare('sign it as a string / xmlsec1', { bytes }, () => fs.writeFileSync(dir('ours.xml'), sign(fs.readFileSync(large, 'utf8'))), xmlsecSigns);
compare('verify it as a string / xmlsec1', { bytes }, () => verify(fs.readFileSync(signed, 'utf8')), xmlsecVerifies);

const calls = 50;
const repeated = (work) => () => { for (let i = 0; i < calls; i++) work(); };
const [small, smallSigned, exclusive] = [list(10), sign(list(10)), `${W3}2001/10/xml-exc-c14n#`];
const keys = { privateKey: require('node:crypto').createPrivateKey(pem('rsa.key')), publicCert: pem('rsa.pem') };
compare('sign a small text / xml-crypto', { calls }, repeated(() => sign(small)), repeated(() => {
  const peer = new SignedXml({ ...keys, signatureAlgorithm: `${W3}2001/04/xmldsig-more#rsa-sha256`, canonicalizationAlgorithm: exclusive });
  peer.addReference({ xpath: '/*', isEmptyUri: true, digestAlgorithm: `${W3}2001/04/xmlenc#sha256`, transforms: [`${DSIG}enveloped-signature`, exclusive] });
  peer.computeSignature(small);
}));
compare('verify a small text / xml-crypto', { calls }, repeated(() => verify(smallSigned)), repeated(() => {
  const peer = new SignedXml({ publicCert: keys.publicCert });
  peer.loadSignature(new DOMParser().parseFromString(smallSigned).getElementsByTagNameNS(DSIG, 'Signature')[0]);
  if (!peer.checkSignature(smallSigned)) throw new Error('xml-crypto refuses the signature');
}));
