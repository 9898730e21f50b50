'use strict';
// A first look: documents, compression and cryptography in a few lines each. `npm start` runs it.
const { Xml, JsonObject, Gzip, Crypt2, Rsa } = require('tolvane');

const xml = new Xml();
xml.LoadXml('<order id="17"><item>Tea</item><price currency="EUR">4.50</price></order>');
console.log('From XML:    ', xml.GetChildContent('item'), xml.GetChildContent('price'), xml.GetChildAttrValue('price', 'currency'));

const json = new JsonObject();
json.UpdateInt('order.id', xml.GetAttrValueInt('id'));
json.UpdateString('order.items[0].name', xml.GetChildContent('item'));
console.log('As JSON:     ', json.Emit());

const text = json.Emit().repeat(1000);
console.log('Compressed:  ', text.length, 'bytes to', new Gzip().CompressString(text, 'utf-8').length);

const crypt = new Crypt2();
crypt.HashAlgorithm = 'sha256';
crypt.EncodingMode = 'hex';
console.log('SHA-256:     ', crypt.HashStringENC(text));

const rsa = new Rsa();
rsa.GenerateKey(2048);
const signature = rsa.SignString(text, 'sha256');
console.log('Signed:      ', rsa.VerifyString(text, 'sha256', signature), '- and after a change:', rsa.VerifyString(text + '!', 'sha256', signature));

// A method that fails gives false or null, and its object can say why.
if (!xml.LoadXmlFile('missing.xml')) console.log(`\nThis is how a failure reads:\n${xml.LastErrorText}`);
