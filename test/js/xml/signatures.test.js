'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');
const { W3, DSIG, HMAC_KEY, pem, base64Of, vaultOf, certOf, builder, generator, sign, verifier, verify, addXades, ebXml, ofEbXml } = require('./signing');

const dir = scratch();
const BODY = '<Body Id="b"><Sum>1234</Sum></Body>';
const PAYMENT = `<Pay>${BODY}<Note/></Pay>`;
const ofBody = { SigLocation: 'Pay', refs: [['b', 'sha256', 'EXCL_C14N']] };
const byId = sign(PAYMENT, { ...ofBody, KeyInfoType: 'X509Data', SigId: 's' });
const whole = sign(PAYMENT, { SigLocation: 'Pay' });

const element = (xml, name) => xml.match(new RegExp(`<ds:${name}[ >][^]*</ds:${name}>`))[0];
const texts = (xml, name) => [...xml.matchAll(new RegExp(`<\\w+:${name}>([^<]*)`, 'g'))].map((match) => match[1]);
const evil = (xml) => xml.replace('1234', '9999');
const withKeyInfo = (inner, xml = byId) => xml.replace(element(xml, 'KeyInfo'), `<ds:KeyInfo>${inner}</ds:KeyInfo>`);
const x509Data = (...names) => `<ds:X509Data>${names.map((name) => `<ds:X509Certificate>${base64Of(name)}</ds:X509Certificate>`).join('')}</ds:X509Data>`;
const sha256 = (data) => crypto.createHash('sha256').update(data).digest('base64');

// A signature of the bank over a Reference that our generator would not write.
function signReference(attributes, transforms, covered, objects = '') {
  const info = `<SignedInfo xmlns="${DSIG}"><CanonicalizationMethod Algorithm="${W3}2001/10/xml-exc-c14n#"></CanonicalizationMethod>` +
    `<SignatureMethod Algorithm="${W3}2001/04/xmldsig-more#rsa-sha256"></SignatureMethod><Reference${attributes}><Transforms>${transforms}</Transforms>` +
    `<DigestMethod Algorithm="${W3}2001/04/xmlenc#sha256"></DigestMethod><DigestValue>${sha256(covered)}</DigestValue></Reference></SignedInfo>`;
  const value = crypto.sign('sha256', Buffer.from(info), pem('rsa.key')).toString('base64');
  return `<Signature xmlns="${DSIG}">${info}<SignatureValue>${value}</SignatureValue>${objects}</Signature>`;
}
const transform = (uri, inner = '') => `<Transform Algorithm="${uri}">${inner}</Transform>`;

function certsOf(dsig) {
  const certs = new tolvane.StringArray();
  must(dsig, 'GetCerts', certs);
  return Array.from({ length: certs.Count }, (_, i) => certs.GetString(i));
}

test('forgeries are refused', async (t) => {
  const [signature, signedInfo] = [element(byId, 'Signature'), element(byId, 'SignedInfo')];
  const resigned = sign(evil(PAYMENT), { ...ofBody, key: 'ec', SigId: 's' });
  const forgedInfo = element(sign(evil(PAYMENT), ofBody), 'SignedInfo');
  const intoObject = (xml, content) => xml.replace('</ds:Signature>', `<ds:Object>${content}</ds:Object>$&`);
  const enveloped = sign(BODY, { ...ofBody, SigLocation: 'Body' });
  const base64 = sign('', { refs: [], prepare: (gen) => gen.AddEnvelopedRef('o', builder('QQ=='), 'sha256', 'Base64', '') });
  const noUri = signReference('', '', '<Object>1234</Object>', '<Object>1234</Object>');
  const ubl = `<Pay>${signReference(' URI=""', transform(`${W3}TR/1999/REC-xpath-19991116`, '<XPath>not(ancestor-or-self::sig:UBLDocumentSignatures)</XPath>'), '<Pay></Pay>')
    .replace(/.*/, '<sig:UBLDocumentSignatures xmlns:sig="urn:oasis:names:specification:ubl:schema:xsd:CommonSignatureComponents-2">$&</sig:UBLDocumentSignatures>')}</Pay>`;
  const soap = (body) => sign(ebXml, ofEbXml).replace('<S:Body>', `$&${body}`);
  for (const genuine of [soap(''), byId, whole, enveloped, base64, noUri, ubl]) verify(genuine, { key: 'rsa' });

  const malformed = /not well-formed/;
  const forgeries = [
    ['changed content', evil(byId), 1],
    ['changed digest', evil(byId).replace(signedInfo, forgedInfo), /signature to be invalid/],
    ['the genuine SignedInfo in an Object', intoObject(evil(byId).replace(signedInfo, forgedInfo), signedInfo), /signature to be invalid/],
    ['two SignedInfos', evil(byId).replace(signedInfo, forgedInfo + signedInfo), /children of a Signature/],
    ['two KeyInfos', byId.replace('</ds:Signature>', '<ds:KeyInfo/>$&'), /children of a Signature/],
    ['two signatures with one Id', evil(byId).replace(signature, signature.replace(signedInfo, forgedInfo) + signature), /signature to be invalid/],
    ['a URI that only looks external', evil(byId).replace('"#b"', '"&#35;b"'), 1, { key: 'rsa', IgnoreExternalRefs: true }],
    ['signed again with another key', resigned, /not an ECDSA key/],
    ['a public key where an HMAC is expected', resigned, /no HMAC/, { key: 'hmac' }],
    ['a MAC that is cut short', sign(PAYMENT, { ...ofBody, key: 'hmac' }).replace(/(Value>[^<]{4})[^<]*(<\/ds:SignatureValue)/, '$1$2'), /HMAC validation/, { key: 'hmac' }],
    ['a KeyValue beside the certificate of the bank', withKeyInfo(element(resigned, 'KeyValue') + x509Data('rsa'), resigned), /not the key of the cert/, {}],
    ...['Id="b"', 'xmlns:w="urn:w" w:id="b"', 'AssertionID="b"', 'Id="&#98;"', 'xmlns:Id="b"'].map((id) => [`a second ${id}`, byId.replace('<Note/>', `<Body ${id}/>`), 5]),
    ['the signed element inside its own signature', `<Body><Sum>9999</Sum>${intoObject(element(enveloped, 'Signature'), BODY)}</Body>`, 5],
    ['the signature in the middle of a text', PAYMENT.replace('12', `12${element(whole, 'Signature')}`), 5],
    ['other signatures in the middle of a text', whole.replace('1234', `12<Signature xmlns="${DSIG}"/><!----><Signature xmlns="${DSIG}"/>34`), 1],
    ['a header for the next hop outside the header', soap('<Sum S:actor="http://schemas.xmlsoap.org/soap/actor/next"/>'), 1],
    ['nothing but the signature', signReference(' URI=""', '', ''), 5],
    ['an element that is only called Signature', whole.replace('<Note/>', '$&<c:Signature xmlns:c="urn:c">x</c:Signature>'), 1],
    ['UBL tags in comments', ubl.replace('<Pay>', '$&<!--<sig:UBLDocumentSignatures>--><Sum/><!--</sig:UBLDocumentSignatures>-->'), 1],
    ['UBL tags of another namespace', ubl.replace('<Pay>', '$&<sig:UBLDocumentSignatures xmlns:sig="urn:x"/>'), 1],
    ...['QQ==<a/>', 'QQ==QUJD', 'Q*Q=='].map((text) => [`base64 ${text}`, base64.replace('>QQ==<', `>${text}<`), 99]),
    ['a second Object for a Reference without URI', noUri.replace('<Object>', '<Object>9999</Object>$&'), 4],
    ['a tag inside an end tag', whole.replace('</Sum>', '</Sum<b c="1"/>'), malformed],
    ['an entity for signed text', `<!DOCTYPE Pay [<!ENTITY e "34">]>${whole.replace('1234', '12&e;')}`, malformed],
    ['a default for a signed attribute', `<!DOCTYPE Pay [<!ATTLIST Body Id CDATA "b">]>${whole.replace(' Id="b"', '')}`, malformed],
    ['blanks that a declared type takes out', `<!DOCTYPE Pay [<!ATTLIST Body Id ID #IMPLIED>]>${whole.replace('"b"', '"b "')}`, /takes blanks/],
    ...['<?xml version="1.0" encoding="utf-7"?>', '<!--<?xml encoding="utf-7"?>-->', '<?xml version="1.0" encoding="ibm037"?>']
      .map((start) => [`a file that reads otherwise: ${start}`, `${start}<!-- +AC0ALQA+-${evil(PAYMENT)} -->${byId}`, /other markup/]),
    ['an element inside the declaration', `<?xml ><Pay>${evil(BODY)}?>${byId}`, malformed],
    ...['<?xml ><Body/>?>', '<a b="1" b="2"/>', '<a b="1"c="2"/>', '<a b="<"/>', '<a xmlns:="u"/>', '<a></b>', '<1/>', '&x;', '&#0;', '& ', ']]>', '\x01', '\uffff', '<!-- -- -->']
      .map((text) => [JSON.stringify(text), byId.replace('<Note/>', text), malformed]),
    ...['<Pay/>', 'text', '</Pay>', '<!DOCTYPE a>'].map((text) => [`${text} at the end`, byId + text, malformed]),
    ...['<Pay a=""', 'Pay "><Pay/>"', 'Pay [<!ELEMENT a <Pay/>]', 'Pay [<!ELEMENT a "><Pay/>">]']
      .map((text) => [`DOCTYPE ${text}`, `<!DOCTYPE ${text}>${byId}`, /DOCTYPE is malformed/]),
  ];
  for (const [name, xml, reason, settings = { key: 'rsa' }] of forgeries) {
    await t.test(name, () => {
      const dsig = verifier(xml, settings);
      assert.strictEqual(dsig.VerifySignature(true), false);
      if (typeof reason === 'number') assert.strictEqual(dsig.RefFailReason, reason, dsig.LastErrorText);
      else assert.match(dsig.LastErrorText, reason);
    });
  }
});

test('a document that broke off is no signed one', () => {
  assert.strictEqual(new tolvane.XmlDSig().LoadSignature(byId.replace('</Pay>', '')), false);
});

test('where a text may change without harm, a script still reads what was signed', () => {
  for (const xml of [
    `<?x >${evil(PAYMENT)}?>${byId}`,
    `<!DOCTYPE Pay SYSTEM ">${evil(PAYMENT).replaceAll('"', "'")}">${byId}`,
    `<!DOCTYPE Pay [<!ATTLIST Body Id ID #IMPLIED>]>${byId}`,
    `<!DOCTYPE Pay PUBLIC "-//a" 'b.dtd' [ <!-- c --> <!ELEMENT Pay (#PCDATA|Body)*> ] >${byId}`,
    byId.replace('1234', '12<!---->34'),
    byId.replace('1234', '12<![CDATA[34]]>'),
    byId.replace('1234', '12&#51;4'),
    PAYMENT.replace('1234', `1234${element(whole, 'Signature')}`),
    ...['utf-16', 'ISO-8859-2', 'Shift_JIS'].map((name) => `<?xml version="1.0" encoding="${name}"?>${byId}`),
  ]) {
    verify(xml, { key: 'rsa' });
    const tree = new tolvane.Xml();
    must(tree, 'LoadXml', xml);
    assert.deepStrictEqual([tree.GetChildContent('Body|Sum'), tree.GetChildIntValue('Body|Sum')], ['1234', 1234], xml);
  }
  const spelled = sign('<r at="10:30">ad min</r>', { SigLocation: 'r' }).replace('10:', '10&#x3a;').replace('ad min', '<![CDATA[ad]]> <![CDATA[min]]>');
  verify(spelled, { key: 'rsa' });
  const tree = verifier(spelled).GetKeyInfo().GetRoot();
  assert.deepStrictEqual([tree.GetAttrValue('at'), tree.Content], ['10:30', 'ad min']);
});

test('the work and the log stay in proportion to the document', () => {
  const reference = element(whole, 'Reference');
  const unlike = (_, i) => reference.replace('c14n#"/>', `c14n#"><InclusiveNamespaces PrefixList="p${i}"/></ds:Transform>`);
  const dsig = verifier(whole.replace(reference, Array.from({ length: 200 }, unlike).join('')).replace('<ds:Signature ', `$&Id="${'x'.repeat(5e5)}" `));
  assert.strictEqual(dsig.VerifySignature(true), false);
  assert.ok(dsig.LastErrorText.includes('out of all proportion') && dsig.LastErrorText.length < 1e6);
});

test('an Object loses its own XML declaration, and no other', () => {
  const quoting = '<d><![CDATA[<?xml version="1.0"?><x/>]]></d>';
  for (const content of [quoting, `<?xml version="1.0"?>${quoting}`])
    assert.ok(sign('', { refs: [], prepare: (gen) => gen.AddEnvelopedRef('o', builder(content), 'sha256', '', '') }).includes(`"o">${quoting}</`));
});

test('digests that keep comments or leave out all signatures pass too', () => {
  const commented = '<a Id="a"><!--c--></a>';
  verify(`<r>${commented}${signReference(' URI="#a"', transform(`${W3}2001/10/xml-exc-c14n#WithComments`), commented)}</r>`, { key: 'rsa' });
  const twice = sign(whole, { SigLocation: 'Pay', key: 'ec' });
  verify(twice, { key: 'rsa' });
  verify(twice, { key: 'ec', Selector: 1 });
});

test('signatures are selected by depth, then in order; keys belong to the selector', () => {
  const inner = sign(PAYMENT, { ...ofBody, SigLocation: 'Pay|Body', key: 'ec' });
  const dsig = verifier(sign(inner, { SigLocation: 'Pay' }), { key: 'rsa' });
  assert.deepStrictEqual([dsig.NumSignatures, dsig.NumReferences, dsig.ReferenceUri(0), dsig.ReferenceUri(1)], [2, 1, '', null]);
  must(dsig, 'VerifySignature', true);
  const key = certOf('rsa').ExportPublicKey();
  must(dsig, 'SetPublicKey', key);
  must(key, 'LoadFromString', crypto.createPublicKey(pem('ec.pem')).export({ type: 'spki', format: 'pem' })); // for something else
  must(dsig, 'VerifySignature', true);
  dsig.Selector = 10;
  assert.deepStrictEqual([dsig.Selector, dsig.ReferenceUri(0), dsig.GetPublicKey().KeyType, dsig.GetKeyInfo().Tag], [1, '#b', 'ecc', 'ds:KeyInfo']);
  must(dsig, 'VerifySignature', true);
  assert.deepStrictEqual([dsig.VerifyReferenceDigest(-1), dsig.LastMethodSuccess, dsig.RefFailReason], [false, true, 3]);

  const bytes = new tolvane.BinData();
  bytes.AppendBinary(Buffer.from(`\ufeff${evil(byId)}`, 'utf16le'));
  must(dsig, 'LoadSignatureBd', bytes);
  assert.deepStrictEqual([dsig.Selector, dsig.VerifySignature(false), dsig.VerifySignature(true)], [0, true, false]);
  must(dsig, 'LoadSignature', dir('signed.xml', byId));
  assert.deepStrictEqual([dsig.NumSignatures, dsig.VerifySignature(true)], [1, false]);
  assert.strictEqual(dsig.LoadSignature('no XML'), false);
  assert.deepStrictEqual([dsig.NumSignatures, dsig.VerifySignature(true), dsig.GetKeyInfo(), dsig.GetPublicKey()], [0, false, null, null]);
});

test('the key of the last partner does not verify a document of the next one', () => {
  const keys = { hmac: (dsig) => must(dsig, 'SetHmacKey', HMAC_KEY, 'utf-8'), rsa: (dsig) => must(dsig, 'SetPublicKey', certOf('rsa').ExportPublicKey()) };
  const dsig = new tolvane.XmlDSig();
  const check = (key) => must(dsig, 'LoadSignature', sign(PAYMENT, { ...ofBody, key, KeyInfoType: 'None' })) && dsig.VerifySignature(true);
  for (const set of Object.values(keys)) set(dsig);
  assert.deepStrictEqual([check('hmac'), check('rsa')], [true, true], 'two keys that were set for the same check');
  for (const [key, other] of [['hmac', 'rsa'], ['rsa', 'hmac']]) {
    keys[key](dsig);
    assert.deepStrictEqual([check(key), check(other)], [true, false], key);
  }
});

test('certificates are found however KeyInfo names them, the signer first', () => {
  for (const [X509Type, Behaviors = ''] of [['IssuerSerial'], ['SubjectName'], ['SubjectName', 'DnReverseOrder'], ['SKI']]) {
    const dsig = verifier(sign(PAYMENT, { ...ofBody, KeyInfoType: 'X509Data', X509Type, Behaviors }));
    assert.strictEqual(dsig.VerifySignature(true), false);
    must(dsig, 'UseCertVault', vaultOf('ec', 'rsa'));
    must(dsig, 'VerifySignature', true);
    assert.deepStrictEqual(certsOf(dsig), [base64Of('rsa')]);
  }
  const token = (type, text) => withKeyInfo(`<SecurityTokenReference><Reference URI="#t" ValueType="urn:x#${type}"/></SecurityTokenReference>`)
    .replace('<Note/>', `<BinarySecurityToken xmlns:u="urn:u" u:Id="t">${text}</BinarySecurityToken>`);
  const pkiPath = (...names) => {
    const certs = Buffer.concat(names.map((name) => Buffer.from(base64Of(name), 'base64')));
    return token('X509PKIPathv1', Buffer.concat([Buffer.of(0x30, 0x82, certs.length >> 8, certs.length), certs]).toString('base64'));
  };
  for (const xml of [
    withKeyInfo(x509Data('root', 'rsa').replaceAll('MII', 'M&#xD;\nII')),
    withKeyInfo(`<ds:KeyValue><ds:RSAKeyValue/></ds:KeyValue>${x509Data('rsa')}`),
    withKeyInfo(`<ds:X509Data><ds:X509SubjectName>CN=other</ds:X509SubjectName></ds:X509Data>${x509Data('rsa')}`),
    token('X509v3', base64Of('rsa')), pkiPath('root', 'rsa'), pkiPath('rsa', 'root'),
  ]) {
    verify(xml);
    assert.strictEqual(certsOf(verifier(xml))[0], base64Of('rsa'));
  }
  assert.strictEqual(verifier(token('Kerberos', '')).GetCerts(new tolvane.StringArray()), false);
});

test('a name means the certificate whose key has signed, however it is written', () => {
  const vault = new tolvane.XmlCertVault();
  const certs = ['old', 'new'].map((name) => {
    const [key, file] = [dir(`${name}.key`), dir(`${name}.pem`)];
    run('openssl', ['req', '-x509', '-utf8', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-noenc', '-keyout', key, '-out', file,
      '-subj', '/O=Acme/CN=Doe, Jürg/serialNumber=7/emailAddress=a@b.test', '-days', '9']);
    must(vault, 'AddCertFile', file);
    const cert = new tolvane.Cert();
    must(cert, 'LoadFromFile', file);
    must(cert, 'SetPrivateKeyPem', fs.readFileSync(key, 'utf8'));
    return cert;
  });
  for (const cert of certs) {
    for (const X509Type of ['SubjectName', 'IssuerSerial']) {
      const signed = sign(PAYMENT, { ...ofBody, key: null, KeyInfoType: 'X509Data', X509Type, prepare: (gen) => gen.SetX509Cert(cert, true) });
      for (const xml of [signed, signed.replace(/(Name>)E=[^<]*/, '$1emailAddress=a@b.test,serialNumber=7,CN=Doe\\, J\\C3\\BCrg,O=Acme')]) {
        const dsig = verifier(xml);
        must(dsig, 'UseCertVault', vault);
        must(dsig, 'VerifySignature', true);
        assert.deepStrictEqual(certsOf(dsig), [cert.GetEncoded().replace(/\s/g, '')]);
      }
    }
  }
  const own = new tolvane.XmlCertVault(), X509Type = 'IssuerSerial,SubjectName,SKI'; // three names of one certificate
  must(own, 'AddCert', certs[0]);
  const dsig = verifier(sign(PAYMENT, { ...ofBody, key: null, KeyInfoType: 'X509Data', X509Type, prepare: (gen) => gen.SetX509Cert(certs[0], true) }));
  must(dsig, 'UseCertVault', own);
  assert.strictEqual(certsOf(dsig).length, 1);
});

test('external data comes from the script, or from inside its directories', () => {
  const detached = (uri) => sign('', { refs: [], prepare: (gen) => gen.AddExternalTextRef(uri, builder('Käse'), 'iso-8859-1', false, 'sha256', '') });
  const file = dir('data/a.txt', Buffer.from('Käse', 'latin1'));
  const outcome = (dsig) => [dsig.VerifySignature(true), dsig.RefFailReason];
  const dsig = verifier(detached('a.txt'));
  assert.deepStrictEqual([dsig.IsReferenceExternal(0), ...outcome(dsig)], [true, false, 2]);
  dsig.IgnoreExternalRefs = true;
  assert.deepStrictEqual(outcome(dsig), [true, 2]);
  dsig.SetRefDataSb(0, builder('Käse'), 'utf-8');
  assert.deepStrictEqual(outcome(dsig), [false, 1]);
  dsig.SetRefDataFile(0, file);
  assert.deepStrictEqual(outcome(dsig), [true, 0]);
  assert.deepStrictEqual([dsig.SetRefDataBd(101, new tolvane.BinData()), dsig.LastMethodSuccess], [false, true]);

  const ExternalRefDirs = `${dir('none')};${dir('data')};`;
  verify(detached('a.txt'), { ExternalRefDirs });
  dir('data/ä b+.txt', Buffer.from('Käse', 'latin1'));
  for (const uri of ['ä b+.txt', '%C3%A4%20b+.txt']) verify(detached(uri), { ExternalRefDirs });
  for (const uri of ['../data/a.txt', '%2e./data/a.txt', 'a.txt%00', file, file.slice(1), '.'])
    assert.deepStrictEqual(outcome(verifier(detached(uri), { ExternalRefDirs })), [false, 2], uri);
});

test('the text of a signature', () => {
  const settings = { key: null, SigLocation: 'r|e', SigId: 'a"&', KeyInfoType: 'KeyName', KeyInfoKeyName: ' A & B ', Behaviors: 'IndentedSignature',
    refs: [['', 'sha256', 'EXCL_C14N', '_EMPTY_']], prepare: (gen) => gen.AddObject('o', '<?xml version="1.0"?><x/>', 'text/xml', '') };
  assert.strictEqual(sign('<r><e/>\n<e /></r>', settings), `<r><e/>
<e ><ds:Signature xmlns:ds="${DSIG}" Id="a&quot;&amp;">
  <ds:SignedInfo>
    <ds:CanonicalizationMethod Algorithm="${W3}2001/10/xml-exc-c14n#"/>
    <ds:SignatureMethod Algorithm="${W3}2001/04/xmldsig-more#rsa-sha256"/>
    <ds:Reference URI="">
      <ds:Transforms>
        <ds:Transform Algorithm="${DSIG}enveloped-signature"/>
        <ds:Transform Algorithm="${W3}2001/10/xml-exc-c14n#"><ec:InclusiveNamespaces xmlns:ec="${W3}2001/10/xml-exc-c14n#" PrefixList=""/></ds:Transform>
      </ds:Transforms>
      <ds:DigestMethod Algorithm="${W3}2001/04/xmlenc#sha256"/>
      <ds:DigestValue>${sha256('<r><e></e>\n<e></e></r>')}</ds:DigestValue>
    </ds:Reference>
  </ds:SignedInfo>
  <ds:SignatureValue></ds:SignatureValue>
  <ds:KeyInfo>
    <ds:KeyName>A &amp; B</ds:KeyName>
  </ds:KeyInfo>
  <ds:Object Id="o" MimeType="text/xml">
    <x/></ds:Object>
</ds:Signature></e></r>`);
  for (const [uri, tag] of [[DSIG, '<ds:Signature>'], ['urn:other', '<ds:Signature xmlns:ds']]) {
    const signed = sign(`<r xmlns:ds="${uri}"/>`, { SigLocation: 'r', Behaviors: 'OmitAlreadyDefinedSigNamespace' });
    assert.ok(signed.includes(tag));
    verify(signed);
  }
  verify(sign('<?xml-stylesheet href="a"?>\n<r/>', { SigLocation: 'r', Behaviors: 'CompactSignedXml' }));
  for (const [xml, kept] of [['<r>\n <a> b </a>\n</r>', '<r><a>b</a>'], ['<r>one <b>two</b> three </r>', '<r>one <b>two</b> three ']])
    assert.ok(sign(xml, { SigLocation: 'r', Behaviors: 'CompactSignedXml' }).includes(`${kept}<ds:Signature`));
});

test('a SignedInfo can be signed elsewhere, however long that takes', () => {
  const ofCurve = { key: 'ec', KeyInfoType: 'X509Data', prepare: (gen) => gen.SetX509Cert(certOf('ec'), false) };
  for (const { key = 'rsa', ...settings } of [{}, { Behaviors: 'FullLocalSigningTime', prepare: addXades() }, ofCurve]) {
    const gen = generator({ ...ofBody, key: null, KeyInfoType: 'None', ...settings });
    const document = builder(PAYMENT);
    const value = crypto.sign('sha256', Buffer.from(must(gen, 'ConstructSignedInfo', document)), { key: pem(`${key}.key`), dsaEncoding: 'ieee-p1363' });
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 5);
    must(gen, 'CreateXmlDSigSb', document);
    assert.match(gen.LastErrorText, /No key is set/);
    verify(document.GetAsString().replace('<ds:SignatureValue>', `$&${value.toString('base64')}`), { key });
  }
});

test('what cannot be signed leaves the document as it was', () => {
  const publicOnly = new tolvane.Cert();
  publicOnly.LoadPem(pem('rsa.pem'));
  for (const [settings, reason, xml = PAYMENT] of [
    [{ SigLocation: 'Body' }, /location of where/],
    [{ SigLocation: '' }, /SigLocation must name an element/],
    [{ SigLocationMod: 1 }, /beside the document element/],
    [{ refs: [['c', 'sha256', '']] }, /Did not find same-document/],
    [{}, /More than one element/, `<Pay>${BODY}${BODY}</Pay>`],
    [{ SigId: 'b' }, /the Id of what it signs/],
    [{ refs: [['b', 'md2', '']] }, /no identifier/],
    [{ key: 'dsa', SignedInfoDigestMethod: 'sha512' }, /no identifier/],
    [{ refs: [['b', 'sha256', 'Base64']] }, /Base64 referenced object/],
    [{ key: null }, /Failed to build KeyInfo/],
    [{ KeyInfoType: 'Custom' }, /CustomKeyInfoXml/],
    [{ key: null, KeyInfoType: 'X509Data', prepare: (gen) => gen.SetX509Cert(publicOnly, false) }, /has no private key/],
    [{ KeyInfoType: 'X509Data', prepare: (gen) => gen.SetX509Cert(certOf('ec'), false) }, /belongs to another key/],
    [{ prepare: (gen) => gen.AddObjectRef('o', 'sha256', '', '', '') }, /Did not find Object/],
    [{ prepare: (gen) => gen.AddExternalFileRef('u', dir('missing'), 'sha256', '') }, /missing/],
  ]) {
    const [gen, document] = [generator({ ...ofBody, ...settings }), builder(xml)];
    assert.strictEqual(gen.CreateXmlDSigSb(document), false, String(reason));
    assert.match(gen.LastErrorText, reason);
    assert.strictEqual(document.GetAsString(), xml);
  }
  assert.strictEqual(new tolvane.XmlDSigGen().SetX509Cert(publicOnly, true), false);
});

test('one object signs for several partners, each time with the key that was set last', () => {
  const gen = generator(ofBody);
  const steps = { rsa: () => {}, hmac: () => gen.SetHmacKey(HMAC_KEY, 'utf-8'), ec: () => gen.SetX509Cert(certOf('ec'), true) };
  for (const [key, set] of Object.entries(steps)) {
    set();
    verify(must(gen, 'CreateXmlDSig', PAYMENT), { key });
  }
});

test('an HMAC key is read in its encoding, or refused', () => {
  const dsig = verifier(sign(PAYMENT, { ...ofBody, key: 'hmac' }));
  const base64 = Buffer.from(HMAC_KEY).toString('base64');
  for (const [key, encoding, fits] of [[HMAC_KEY, 'ascii', true], [HMAC_KEY, 'windows-1252', true], [base64, 'unknown', true], [base64, 'utf-8', false]]) {
    must(dsig, 'SetHmacKey', key, encoding);
    assert.strictEqual(dsig.VerifySignature(true), fits, encoding);
  }
  for (const object of [dsig, new tolvane.XmlDSigGen()]) assert.strictEqual(object.SetHmacKey('****', 'base64'), false);
  assert.strictEqual(dsig.VerifySignature(true), false);
});

test('XAdES values', () => {
  const properties = (Behaviors, version) => element(sign(PAYMENT, { ...ofBody, Behaviors, prepare: addXades(version) }), 'Object');
  const plain = properties('');
  assert.deepStrictEqual(texts(plain, 'DigestValue'), ['rsa', 'root'].map((name) => sha256(Buffer.from(base64Of(name), 'base64'))));
  assert.deepStrictEqual([texts(plain, 'X509IssuerName')[0], texts(plain, 'X509SerialNumber')[0]], ['CN=Root, O=Smith &amp; Co, C=US', String(0xabc123)]);
  const other = properties('IssuerSerialHexLower,DnReverseOrder');
  assert.deepStrictEqual([texts(other, 'X509IssuerName')[0], texts(other, 'X509SerialNumber')[0]], ['C=US, O=Smith &amp; Co, CN=Root', certOf('rsa').SerialNumber.toLowerCase()]);
  assert.match(Buffer.from(texts(properties('', 'V2'), 'IssuerSerialV2')[0], 'base64').toString('hex'), /^30..30..a4..30.*020400abc123$/);
  for (const [behavior, form] of [['', /:\d\dZ$/], ['LocalSigningTime', /T\d\d:\d\d:\d\d[+-]\d\d:\d\d$/], ['FullLocalSigningTime', /\.\d{3}[+-]\d\d:\d\d$/], ['KeepSigningTime', /^then$/]])
    assert.match(texts(properties(behavior), 'SigningTime')[0], form);

  // Each signer has values of his own: where he has none, there are not those of the one before.
  const gen = generator({ ...ofBody, prepare: addXades() });
  const digests = () => texts(element(must(gen, 'CreateXmlDSig', PAYMENT), 'Object'), 'DigestValue').length;
  const alone = new tolvane.Cert();
  must(alone, 'LoadPem', pem('rsa.pem'));
  assert.strictEqual(digests(), 2);
  must(gen, 'SetX509Cert', alone, false);
  assert.strictEqual(digests(), 1, 'an unknown issuer');
  must(gen, 'SetPrivateKey', certOf('ec').ExportPrivateKey());
  assert.strictEqual(digests(), 0, 'the key of somebody else');
});

test('document families', () => {
  const gen = generator({ SigLocation: 'Invoice' });
  const invoice = must(gen, 'CreateXmlDSig', '<Invoice xmlns:s="urn:sunat:names:specification:ubl:peru:x"/>');
  assert.deepStrictEqual([gen.SignedInfoCanonAlg, invoice.includes('exc-c14n')], ['C14N', false]);
  verify(invoice);

  const script = `const { sign, verify } = require(${JSON.stringify(require.resolve('./signing'))});
    const signed = sign('<r xmlns:a="urn:z" xmlns:z="urn:a" a:x="1" z:x="2">\\n<to>portal.example</to></r>', { SigLocation: 'r',
      prepare: (gen) => gen.AddObject('o', '<o> <at>//forms.example/</at> </o>', '', '') });
    verify(signed);
    console.log(signed);`;
  const env = { ...process.env, TOLVANE_DSIG_FAMILIES: 'E=portal.example;F=//forms.example/' };
  const signed = run(process.execPath, ['-e', script], { env }).toString();
  assert.match(signed, /"2"><to>.*<ds:SignedInfo xmlns:ds=.*<ds:Object xmlns:ds="[^"]*" Id="o"><o><at>/);
  assert.strictEqual(verifier(signed).VerifySignature(true), false); // the attributes are in the order of family E
});

test('families A, B and D: times, names, serial numbers and the order of attributes', () => {
  const script = `const { generator, verify, addXades } = require(${JSON.stringify(require.resolve('./signing'))});
    console.log(JSON.stringify(['a', 'b', 'd'].map((family) => {
      const gen = generator({ SigLocation: 'r', Behaviors: 'IssuerSerialHex', prepare: addXades('') });
      const signed = gen.CreateXmlDSig('<r xmlns:a="urn:z" xmlns:z="urn:a" a:x="1" z:x="2">' + family + '.example</r>');
      verify(signed);
      return signed;
    })));`;
  const env = { ...process.env, TOLVANE_DSIG_FAMILIES: 'A=a.example; B=b.example; D=d.example' };
  const documents = JSON.parse(run(process.execPath, ['-e', script], { env }));
  const hex = certOf('rsa').SerialNumber;
  [[/\.\d{3}[+-]\d\d:\d\d$/, /^CN=/, hex, true], [/:\d\d[+-]\d\d:\d\d$/, /^C=/, hex, false], [/Z$/, /^CN=/, String(0xabc123), false]]
    .forEach(([time, issuer, serial, isStandardOrder], i) => {
      assert.match(texts(documents[i], 'SigningTime')[0], time);
      assert.match(texts(documents[i], 'X509IssuerName')[0], issuer);
      assert.deepStrictEqual([texts(documents[i], 'X509SerialNumber')[0], verifier(documents[i]).VerifySignature(true)], [serial, isStandardOrder]);
    });
});

test('canonical forms for scripts', () => {
  const [dsig, xml] = [new tolvane.XmlDSig(), '<r xmlns:a="urn:a" xmlns:b="urn:b"><e Id="e"><!--c--></e></r>'];
  assert.strictEqual(dsig.CanonicalizeXml(xml, ' Excl_C14N', false), '<r><e Id="e"></e></r>');
  assert.strictEqual(dsig.CanonicalizeXml(xml, 'EXCL_C14N_WithComments', false), '<r><e Id="e"><!--c--></e></r>');
  assert.strictEqual(dsig.CanonicalizeXml(xml, 'C14N_WithComments', false), xml);
  assert.strictEqual(dsig.CanonicalizeFragment(xml, 'e', 'EXCL_C14N', 'b', true), '<e xmlns:b="urn:b" Id="e"><!--c--></e>');
  assert.strictEqual(dsig.CanonicalizeFragment(xml, 'f', 'C14N', '', true), null);
});
