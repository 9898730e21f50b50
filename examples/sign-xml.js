'use strict';
// Puts a signature into an XML document, and checks it:  node sign-xml.js FILE.xml KEY.pfx PASSWORD
const { Cert, StringBuilder, Xml, XmlDSig, XmlDSigGen } = require('tolvane');
const [file, pfxFile, password] = process.argv.slice(2);

const cert = new Cert();
if (!cert.LoadPfxFile(pfxFile, password)) throw new Error(cert.LastErrorText);
const [text, tree] = [new StringBuilder(), new Xml()];
if (!text.LoadFile(file, 'utf-8') || !tree.LoadSb(text, true)) throw new Error(`${file} is no XML file.`);

const signer = new XmlDSigGen();
signer.SigLocation = tree.Tag; // as the last child of the root
signer.X509Type = 'Certificate';
signer.SetX509Cert(cert, true);
signer.AddSameDocRef('', 'sha256', 'EXCL_C14N', '', ''); // the whole document
if (!signer.CreateXmlDSigSb(text)) throw new Error(signer.LastErrorText);

// The checker is told whose key counts. Without that it would take the one that the document brings along.
const checker = new XmlDSig();
checker.LoadSignatureSb(text);
checker.SetPublicKey(cert.ExportPublicKey());
if (!checker.VerifySignature(true)) throw new Error(checker.LastErrorText);
console.log(text.GetAsString());
