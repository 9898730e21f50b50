'use strict';
// One XmlDSigGen and one XmlDSig that serve many partners: keys, settings and documents change between signatures. Each
// must be good for xmlsec1 and for XmlDSig with the key that was set last, and with no other.
const { execFileSync, spawnSync } = require('node:child_process');
const { createHash } = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const tolvane = require('../..');

const people = { ann: 'rsa:2048', bob: 'rsa:2048', cho: 'ec -pkeyopt ec_paramgen_curve:P-256' };
const documents = [
  '<Doc><Body Id="body">text</Body></Doc>',
  '<?xml version="1.0" encoding="utf-8"?>\r\n<Doc xmlns="urn:d" xmlns:b="urn:b">\r\n  <Body Id="body" b:z="1" a="&quot;&#xA;"><x xmlns=""/>größe' +
    '</Body>\r\n</Doc>\r\n',
  '<!-- before --><Doc a=\'"\'><Body Id="body"><![CDATA[<a>&]]>&lt;&amp;&gt;<!-- inside --><?pi data?></Body><Other/></Doc>',
  '<Doc xmlns:ds="http://www.w3.org/2000/09/xmldsig#"><Body Id="body" xml:lang="de"><v> 1 </v>\n<v/></Body></Doc>',
];

// XAdES properties, in which the generator tells of the signer's certificate.
const properties = '<x:QualifyingProperties xmlns:x="http://uri.etsi.org/01903/v1.3.2#" xmlns:ds="http://www.w3.org/2000/09/xmldsig#">' +
  '<x:SignedProperties><x:SignedSignatureProperties><x:SigningCertificate><x:Cert><x:CertDigest>' +
  '<ds:DigestMethod Algorithm="http://www.w3.org/2001/04/xmlenc#sha256"/><ds:DigestValue/></x:CertDigest></x:Cert></x:SigningCertificate>' +
  '</x:SignedSignatureProperties></x:SignedProperties></x:QualifyingProperties>';

const setting = (text, values, name) => ({
  make(random) {
    const value = random.pick(values);
    return { text: text(value), then: (view) => { if (name) view[name] = value; } };
  },
});

const steps = {
  'another signer': { weight: 2, ...setting((name) => `g.SetX509Cert(certs.${name}, true)`, Object.keys(people), 'key') },
  'a shared secret': setting(() => "g.SetHmacKey('secret', 'utf-8')", ['secret'], 'key'),
  'a key alone': setting((name) => `(g.KeyInfoType = 'KeyValue', g.SetPrivateKey(certs.${name}.ExportPrivateKey()))`, Object.keys(people), 'key'),
  'what it tells': setting((type) => `g.KeyInfoType = '${type}'`, ['KeyValue', 'None']),
  'another hash': setting((name) => `g.SignedInfoDigestMethod = '${name}'`, ['sha256', 'sha512', 'sha1']),
  'another canonical form': setting((name) => `g.SignedInfoCanonAlg = '${name}'`, ['C14N', 'EXCL_C14N']),
  'another look': setting((name) => `g.Behaviors = '${name}'`, ['IndentedSignature', 'CompactSignedXml', '']),
  'another prefix': setting((prefix) => `g.SigNamespacePrefix = '${prefix}'`, ['ds', 'dsig', '']),
  'another place': setting((place) => `[g.SigLocation, g.SigLocationMod] = ${place}`, ["['Doc', 0]", "['Doc|Body', 1]", "['Doc|Body', 2]"]),
  'sign the element too': {
    when: (view) => !view.signsBody,
    make: (random) => ({
      text: `g.AddSameDocRef('body', 'sha256', '${random.pick(['C14N', 'EXCL_C14N'])}', '', '')`,
      then: (view) => { view.signsBody = true; },
    }),
  },
  'tell of the certificate': {
    when: (view) => !view.tells,
    make: () => ({ text: "g.AddObject('', properties, '', '')", then: (view) => { view.tells = true; } }),
  },
  'a document that cannot be signed': { make: () => ({ text: "g.CreateXmlDSig('<Other')" }) },
  'a text that is not signed': { make: () => ({ text: "v.LoadSignature('<Doc>')" }) },
  sign: {
    weight: 4,
    make(random) {
      const index = random.below(documents.length);
      return {
        text: `verdicts(g, v, documents[${index}])`,
        then(view, { peer, accepted, told }) {
          if (!peer) view.fault ??= 'xmlsec1';
          if (told && told !== view.key) view.fault ??= 'the certificate of somebody else';
          if (accepted !== view.key) view.fault ??= 'XmlDSig';
        },
      };
    },
  },
};

module.exports = {
  steps,
  async open() {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'));
    const certs = {};
    for (const [name, kind] of Object.entries(people)) {
      const options = `req -x509 -newkey ${kind} -nodes -keyout ${name}.key -subj /CN=${name} -days 900 -out ${name}.crt`;
      execFileSync('openssl', options.split(' '), { cwd: folder, stdio: 'pipe' });
      execFileSync('openssl', ['pkey', '-in', `${name}.key`, '-pubout', '-out', `${name}.pub`], { cwd: folder });
      certs[name] = new tolvane.Cert();
      certs[name].LoadPem(fs.readFileSync(`${folder}/${name}.crt`, 'utf8'));
      certs[name].SetPrivateKeyPem(fs.readFileSync(`${folder}/${name}.key`, 'utf8'));
    }
    fs.writeFileSync(`${folder}/secret`, 'secret');
    return { folder, certs, close: () => fs.rmSync(folder, { recursive: true }) };
  },
  async begin({ folder, certs }) {
    const view = { key: 'ann' };
    const names = {
      g: new tolvane.XmlDSigGen(), v: new tolvane.XmlDSig(), certs, documents, properties,
      verdicts(g, v, document) {
        const signed = g.CreateXmlDSig(document);
        if (!signed) return { peer: false };
        const file = `${folder}/signed.xml`;
        fs.writeFileSync(file, signed);
        const key = view.key === 'secret' ? ['--hmackey', `${folder}/secret`] : ['--pubkey-pem', `${folder}/${view.key}.pub`];
        const peer = spawnSync('xmlsec1', ['--verify', ...key, '--id-attr:Id', 'Body', '--id-attr:Id', 'urn:d:Body', file]);
        const accepts = (name) => {
          v.LoadSignature(signed);
          if (name === 'secret') v.SetHmacKey('secret', 'utf-8');
          else v.SetPublicKey(certs[name].ExportPublicKey());
          return v.VerifySignature(true);
        };
        const digest = /<x:CertDigest>.*<ds:DigestValue>([^<\s]+)/s.exec(signed)?.[1];
        const told = digest && (Object.keys(people).find((name) => createHash('sha256').update(certs[name].ExportCertDer()).digest('base64') === digest) ?? 'nobody');
        return { peer: peer.status === 0, accepted: [...Object.keys(people), 'secret'].filter(accepts).join(), told };
      },
    };
    Object.assign(names.g, { SigLocation: 'Doc', KeyInfoType: 'KeyValue' });
    names.g.SetX509Cert(certs.ann, true);
    names.g.AddSameDocRef('', 'sha256', 'EXCL_C14N', '', '');
    return { names, view };
  },
  judge: async ({ view }) => (view.fault ? [view.fault] : []),
};
