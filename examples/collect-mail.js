'use strict';
// Moves all mail from a POP3 server into a folder. What is not on the disk stays on the server. The password is in
// POP3_PASSWORD.
//
//   node collect-mail.js pop.example.com 995 ada@example.com folder
const fs = require('node:fs');
const path = require('node:path');
const { BinData, MailMan, StringArray } = require('tolvane');
const [host, port, user, folder] = process.argv.slice(2);

const mailman = Object.assign(new MailMan(), { MailHost: host, MailPort: Number(port), PopUsername: user, RequireSslCertVerify: true });
mailman.PopPassword = process.env.POP3_PASSWORD || '';
mailman.PopSsl = port === '995';
mailman.Pop3Stls = !mailman.PopSsl && host !== 'localhost'; // no password without TLS, but on this computer
function must(result) {
  if (!result) throw new Error(mailman.LastErrorText);
  return result;
}

fs.mkdirSync(folder, { recursive: true });
const uidls = must(mailman.GetUidls());
const saved = new StringArray();
for (let i = 0; i < uidls.Count; i++) {
  const uidl = uidls.GetString(i);
  const message = new BinData();
  must(mailman.FetchMimeBd(uidl, message));
  const file = path.join(folder, `${encodeURIComponent(uidl)}.eml`); // the server chose it: no path may come of it
  if (!message.WriteFile(file)) throw new Error(`${file} can't be written`);
  saved.Append(uidl);
}
must(mailman.DeleteMultiple(saved));
console.log(`collected ${saved.Count}`);
