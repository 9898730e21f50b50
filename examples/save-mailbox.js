'use strict';
// Saves the messages of a mailbox as files, and the next time only the new ones. The password is in IMAP_PASSWORD.
//
//   node save-mailbox.js imap.example.com 993 ada@example.com INBOX folder
const fs = require('node:fs');
const path = require('node:path');
const { BinData, Imap } = require('tolvane');
const [host, port, user, mailbox, folder] = process.argv.slice(2);

const imap = Object.assign(new Imap(), { Port: Number(port), Ssl: port === '993', RequireSslCertVerify: true });
imap.StartTls = !imap.Ssl && host !== 'localhost'; // no password without TLS, but on this computer
function must(result) {
  if (!result) throw new Error(imap.LastErrorText);
  return result;
}
must(imap.Connect(host));
must(imap.Login(user, process.env.IMAP_PASSWORD || ''));
must(imap.ExamineMailbox(mailbox)); // which leaves the messages unseen

fs.mkdirSync(folder, { recursive: true });
const uids = must(imap.GetAllUids()); // or imap.Search('SINCE 1-Jan-2026', true)
let saved = 0;
for (let i = 0; i < uids.Count; i++) {
  const uid = uids.GetId(i);
  const file = path.join(folder, `${imap.UidValidity}-${uid}.eml`); // the same two numbers never mean another message
  if (fs.existsSync(file)) continue;
  const message = new BinData();
  must(imap.FetchSingleBd(uid, true, message));
  if (!message.WriteFile(file)) throw new Error(`${file} can't be written`);
  saved++;
}
console.log(`saved ${saved} of ${uids.Count}`);
imap.Disconnect();
