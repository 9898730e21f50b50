'use strict';
// Sorts the records of an XML file by an attribute and prints the canonical form:  node sort-xml.js FILE.xml ATTRIBUTE
const { Xml, XmlDSig } = require('tolvane');

const xml = new Xml();
if (!xml.LoadXmlFile(process.argv[2])) throw new Error(xml.LastErrorText);
xml.SortByAttribute(process.argv[3], true);
xml.EmitCompact = true;
console.log(new XmlDSig().CanonicalizeXml(xml.GetXml(), 'C14N', false));
