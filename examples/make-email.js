'use strict';
// Makes an e-mail with a text, the same as HTML with a picture, and a file:  node make-email.js MAIL.eml PICTURE FILE
const { Email } = require('tolvane');
const [target, picture, file] = process.argv.slice(2);

const email = new Email();
Object.assign(email, { Subject: 'The new logo', From: 'Ada <ada@example.com>' });
email.AddTo('Grace', 'grace@example.com');
email.SetTextBody('Dear Grace,\nhere is the new logo.\n', 'text/plain');

// The page names the picture by an identifier of its own.
const id = email.AddRelatedFile(picture);
if (!id) throw new Error(email.LastErrorText);
email.SetHtmlBody(`<html><body><p>Dear Grace,<br>here is the new logo.</p><img src="cid:${id}"></body></html>`);

if (!email.AddFileAttachment(file) || !email.SaveEml(target)) throw new Error(email.LastErrorText);
console.log(target, email.Size, 'bytes with', email.GetAttachmentFilename(0));
