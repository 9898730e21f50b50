'use strict';
// Shows what a mail holds, and who signed it:  node read-mail.js MAIL [KEY.pfx PASSWORD]
// The key opens what is encrypted.
const { Mime } = require('tolvane');
const [file, pfxFile, password] = process.argv.slice(2);

const mail = new Mime();
if (pfxFile && !mail.AddPfxSourceFile(pfxFile, password)) throw new Error(mail.LastErrorText);
if (!mail.LoadMimeFile(file)) throw new Error(mail.LastErrorText);

const isSafe = mail.UnwrapSecurity(); // takes signatures and encryption off
console.log(`${mail.GetHeaderField('Subject')}, from ${mail.GetHeaderField('From')}`);
// Anybody can make a certificate with any name: compare it with one that you know, or call SetVerifyCert first.
for (let i = 0; i < mail.NumSignerCerts; i++) console.log('signed by', mail.GetSignerCert(i).SubjectCN, isSafe ? '' : '- NOT VALID');

(function show(part) {
  for (let i = 0; i < part.NumParts; i++) show(part.GetPart(i));
  if (part.NumParts > 0) return;
  const isText = part.IsText() || !part.ContentType; // what names no type is a text
  if (isText && !part.IsAttachment()) console.log(part.GetBodyDecoded());
  else console.log(`[${part.Filename || part.ContentType}, ${part.GetBodyBinary().length} bytes]`);
})(mail);
