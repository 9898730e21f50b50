'use strict';
// XML signatures in both directions with xmlsec1, Java and xml-crypto.
const assert = require('node:assert');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { DOMParser } = require('@xmldom/xmldom');
const { SignedXml } = require('xml-crypto');
const { scratch, run } = require('../../support');
const { W3, DSIG, HMAC_KEY, signerFile, pem, builder, sign, verifier, verify, addXades, ebXml, ofEbXml } = require('../../js/xml/signing');

const dir = scratch();
const MORE = `${W3}2001/04/xmldsig-more#`;
const EXCLUSIVE = `${W3}2001/10/xml-exc-c14n#`;
const C14N = `${W3}TR/2001/REC-xml-c14n-20010315`;
const CANON_URIS = [EXCLUSIVE, `${EXCLUSIVE}WithComments`, C14N, `${C14N}#WithComments`, `${W3}2006/12/xml-c14n11`];
const SHA256 = `${W3}2001/04/xmlenc#sha256`;

// Something for each difference between the canonical forms.
const order = (signature = '') => `<?xml version="1.0" encoding="UTF-8"?>
<!-- before --><order xmlns="urn:shop" xmlns:z="urn:a" xmlns:a="urn:z" xmlns:unused="urn:u" xml:lang="de" xml:id="o">
  <Body Id="body" a:x='1' z:y="&#9;&quot;"><!-- inside --><item>Tee &amp; Käse<![CDATA[ <3 ]]></item><z:empty/></Body>
  <a:Signature><a:ID>only a name</a:ID></a:Signature><slot/>${signature}
</order>`;
const response = '<p:Response xmlns:p="urn:p" xmlns:s="urn:s" ID="r"><s:Issuer>idp</s:Issuer><s:Assertion ID="a"><s:Issuer>idp</s:Issuer><s:Name>ann</s:Name></s:Assertion></p:Response>';
const external = dir('data.xml', '<data  b="2" a="1"><!-- note --><x/></data>');

const IDS = ['Id Body', 'ID Response', 'ID Assertion', 'Id SignedProperties'].flatMap((id) => `--id-attr:${id}`.split(' '));
const xmlsec = (...args) => run('xmlsec1', [args[0], ...IDS, ...args.slice(1)], { cwd: dir() }).toString();
const java = (...args) => run('java', ['-XX:TieredStopAtLevel=1', path.join(__dirname, 'Signatures.java'), ...args]).toString();
const hmacOption = ['--hmackey', dir('hmac.key', HMAC_KEY)];
const both = (canon, digest = 'sha256') => [['body', digest, canon], ['', digest, canon]];
const samlPart = (id, SigLocation) => ({ refs: [[id, 'sha256', 'EXCL_C14N']], SigLocation, SigLocationMod: 1 });

// `not` names the peers that lack what a case needs.
const cases = [
  ...['EXCL_C14N', 'EXC_WithComments', 'C14N', 'C14N_WithComments', 'C14N_11', 'C14N_11_WithComments'].map((canon) => ({
    name: canon, SignedInfoCanonAlg: canon, refs: both(canon), not: canon.startsWith('EXC') ? '' : 'xml-crypto',
  })),
  { name: 'SHA-1', SignedInfoDigestMethod: 'sha1', refs: both('EXCL_C14N', 'sha1'), KeyInfoType: 'X509Data+KeyValue' },
  { name: 'SHA-512', SignedInfoDigestMethod: 'SHA-512', refs: both('EXCL_C14N', 'sha512'), Behaviors: 'IndentedSignature,NoXmlShorthand' },
  { name: 'PSS', SigningAlg: 'pss', not: 'xmlsec1' },
  { name: 'ECDSA', key: 'ec', SignedInfoDigestMethod: 'sha384', refs: both('', 'sha384'), not: 'xml-crypto' },
  { name: 'DSA', key: 'dsa', not: 'xml-crypto' },
  { name: 'HMAC', key: 'hmac', SignedInfoDigestMethod: 'sha512', not: 'xml-crypto' },
  { name: 'prefix lists', SignedInfoPrefixList: 'unused z', refs: [['body', 'sha256', 'EXCL_C14N', 'unused']] },
  { name: 'no prefix, in an empty element', SigNamespacePrefix: '', SigLocation: 'order|slot' },
  { name: 'compact', Behaviors: 'CompactSignedXml' },
  { name: 'beside the element', SigLocation: 'order|Body', SigLocationMod: 2, refs: [['body', 'sha256', 'EXCL_C14N']], Behaviors: 'ForceAddEnvelopedSignatureTransform' },
  { name: 'XPath', Behaviors: 'TransformSignatureXPath', not: 'xml-crypto' },
  { name: 'XPath without a prefix', Behaviors: 'TransformSignatureXPath', SigNamespacePrefix: '', not: 'xml-crypto' },
  { name: 'ebXML', xml: ebXml, ...ofEbXml, not: 'xml-crypto' },
  { name: 'XAdES', SigId: 'sig', KeyInfoId: 'key', KeyInfoType: 'X509Data', X509Type: 'CertChain,IssuerSerial,SubjectName,SKI',
    refs: [...both('EXCL_C14N'), ['key', 'sha256', 'EXCL_C14N']], prepare: addXades('V2'), trust: true },
  { name: 'enveloping', xml: '', refs: [], not: 'xml-crypto', prepare: (gen) => {
    gen.AddEnvelopedRef('text', builder('<note>hello</note>'), 'sha256', 'C14N', `${DSIG}Object`);
    gen.AddEnvelopedRef('bytes', builder('AAEC\n/w=='), 'sha256', 'Base64', '');
  } },
  { name: 'detached', xml: '', refs: [], not: 'xml-crypto', prepare: (gen) => {
    gen.AddExternalFileRef('data.xml', external, 'sha256', '');
    gen.AddExternalXmlRef('data.xml', builder(fs.readFileSync(external, 'utf8')), 'sha256', 'C14N_WithComments', '');
  } },
  { name: 'nested', xml: sign(response, samlPart('a', 'p:Response|s:Assertion|s:Issuer')), ...samlPart('r', 'p:Response|s:Issuer') },
].map(({ name, not = '', trust, xml = order(), ...settings }, i) => {
  const signed = sign(xml, { SigLocation: 'order', ...settings });
  return { name, not, trust, key: settings.key ?? 'rsa', signed, file: dir(`ours${i}.xml`, signed) };
});
const casesFor = (peer) => cases.filter(({ not }) => not !== peer);
const signaturesIn = (xml) => Array.from(new DOMParser().parseFromString(xml).getElementsByTagNameNS(DSIG, 'Signature'));

test('we and xmlsec1 verify what we sign', async (t) => {
  for (const { name, not, trust, key, signed, file } of cases) {
    await t.test(name, () => signaturesIn(signed).forEach((_, Selector) => {
      verify(signed, { key, Selector, ExternalRefDirs: dir() });
      if (not === 'xmlsec1') return;
      const keys = trust ? ['--trusted-pem', signerFile('root.pem')]
        : key === 'hmac' ? hmacOption : ['--enabled-key-data', 'key-name', '--pubkey-cert-pem', signerFile(`${key}.pem`)];
      xmlsec('--verify', ...keys, '--node-xpath', `(//*[local-name()='SignedInfo']/..)[${Selector + 1}]`, file);
    }));
  }
});

test('Java verifies what we sign, with the key that the signature carries', () => {
  const altered = dir('altered.xml', cases[0].signed.replace('Tee', 'Rum'));
  const verdicts = java('verify', HMAC_KEY, ...cases.map(({ file }) => file), altered).trim().split('\n');
  assert.strictEqual(verdicts.pop(), 'false');
  assert.deepStrictEqual(cases.map(({ name }, i) => `${name}: ${verdicts[i]}`), cases.map(({ name }) => `${name}: true`));
});

test('xml-crypto verifies what we sign', async (t) => {
  for (const { name, signed } of casesFor('xml-crypto')) {
    await t.test(name, () => {
      for (const signature of signaturesIn(signed)) {
        const peer = new SignedXml({ publicCert: pem('rsa.pem'), getCertFromKeyInfo: () => null });
        peer.loadSignature(signature);
        assert.ok(peer.checkSignature(signed));
      }
    });
  }
});

function verifyButNotAltered(signed, settings) {
  verify(signed, settings);
  assert.strictEqual(verifier(signed.replace('Tee', 'Rum'), settings).VerifySignature(true), false);
}

const transform = (uri, inner = '') => `<Transform Algorithm="${uri}">${inner}</Transform>`;
const ENVELOPED = transform(`${DSIG}enveloped-signature`);
const reference = (uri, transforms = '', digest = SHA256) => `<Reference URI="${uri}">
  ${transforms && `<Transforms>${transforms}</Transforms>`}<DigestMethod Algorithm="${digest}"/><DigestValue/></Reference>`;

function signByXmlsec({ key = 'rsa', method = `${MORE}rsa-sha256`, canon = EXCLUSIVE, rest = '', around = order, references }) {
  const template = around(`<Signature xmlns="${DSIG}"><SignedInfo><!-- info --><CanonicalizationMethod Algorithm="${canon}"/>
    <SignatureMethod Algorithm="${method}"/>${references ?? reference('', ENVELOPED + transform(canon)) + reference('#body', transform(canon))}
    </SignedInfo><SignatureValue/>${rest}</Signature>`);
  const keys = key === 'hmac' ? hmacOption : ['--privkey-pem', [`${key}.key`, 'root.pem', `${key}.pem`].map(signerFile).join()];
  return xmlsec('--sign', ...keys, dir('template.xml', template));
}

test('we verify what xmlsec1 signs', async (t) => {
  const [keyValue, x509] = ['KeyValue', 'X509Data'].map((name) => `<KeyInfo><${name}/></KeyInfo>`);
  const xpath = (expression) => transform(`${W3}TR/1999/REC-xpath-19991116`, `<XPath xmlns:ds="${DSIG}">${expression}</XPath>`);
  const inUbl = (signature) => order(`<sig:UBLDocumentSignatures
    xmlns:sig="urn:oasis:names:specification:ubl:schema:xsd:CommonSignatureComponents-2">${signature}</sig:UBLDocumentSignatures>`);
  const ubl = 'ancestor-or-self::sig:UBLDocumentSignatures';
  const theirs = {
    ...Object.fromEntries(CANON_URIS.map((canon) => [canon, { canon, rest: keyValue }])),
    'ECDSA, the root first': { key: 'ec', method: `${MORE}ecdsa-sha512`, rest: x509 },
    DSA: { key: 'dsa', method: `${W3}2009/xmldsig11#dsa-sha256`, rest: keyValue },
    'RIPEMD-160': { method: `${MORE}rsa-ripemd160`, rest: x509, references: reference('#body', '', `${W3}2001/04/xmlenc#ripemd160`) },
    'HMAC in two lines': { key: 'hmac', method: `${MORE}hmac-sha512` },
    XPath: { rest: x509, references: reference('', xpath('not(ancestor-or-self::ds:Signature)')) },
    UBL: { rest: x509, around: inUbl, references: reference('', xpath(`count(${ubl} | here()/ancestor::sig:UBLDocumentSignatures[1]) &gt; count(${ubl})`)) },
    'all UBL': { rest: x509, around: inUbl, references: reference('', xpath(`not(${ubl})`)) },
    XAdES: {
      rest: `${x509}<Object><x:QualifyingProperties xmlns:x="http://uri.etsi.org/01903/v1.3.2#">
        <x:SignedProperties Id="props"><x:SigningTime>2020-01-01T00:00:00Z</x:SigningTime></x:SignedProperties></x:QualifyingProperties></Object>`,
      references: reference('', ENVELOPED) + reference('#props'),
    },
    'enveloping and detached': {
      around: (signature) => signature,
      rest: `${x509}<Object Id="a"><b>Tee</b></Object><Object Id="b">AAEC</Object>`,
      references: reference('#a') + reference('#b', transform(`${DSIG}base64`)) + reference('data.xml') + reference('data.xml', transform(C14N)),
    },
  };
  for (const [name, settings] of Object.entries(theirs)) {
    await t.test(name, () => verifyButNotAltered(signByXmlsec(settings), { key: settings.key === 'hmac' && 'hmac', ExternalRefDirs: dir() }));
  }
});

test('we verify what Java signs', () => {
  const methods = [['rsa', `${MORE}rsa-sha384`], ['ec', `${MORE}ecdsa-sha256`], ['dsa', `${W3}2009/xmldsig11#dsa-sha256`],
    ['rsa', `${W3}2007/05/xmldsig-more#sha512-rsa-MGF1`], ['rsa', `${DSIG}rsa-sha1`]];
  const input = dir('order.xml', order().replace(' xml:id="o"', '')); // which Java would inherit in Canonical XML 1.1 too
  java('sign', ...methods.flatMap(([key, method], i) =>
    [input, signerFile(`${key}.key`), signerFile(`${key}.pem`), method, CANON_URIS[i], dir(`java${i}.xml`)]));
  methods.forEach((_, i) => verifyButNotAltered(fs.readFileSync(dir(`java${i}.xml`), 'utf8')));
});

test('we verify what xml-crypto signs', () => {
  for (const signatureAlgorithm of [`${MORE}rsa-sha256`, `${W3}2007/05/xmldsig-more#sha256-rsa-MGF1`]) {
    const peer = new SignedXml({ privateKey: pem('rsa.key'), publicCert: pem('rsa.pem'), signatureAlgorithm, canonicalizationAlgorithm: EXCLUSIVE });
    peer.addReference({ xpath: "//*[local-name()='Body']", digestAlgorithm: SHA256, transforms: [EXCLUSIVE] });
    peer.addReference({ xpath: '/*', isEmptyUri: true, digestAlgorithm: SHA256, transforms: [`${DSIG}enveloped-signature`, EXCLUSIVE] });
    peer.computeSignature(order());
    verifyButNotAltered(peer.getSignedXml());
  }
});
