// Tells of each new e-mail as it comes, until you stop it. The password is in IMAP_PASSWORD.
//
//   node watch-mailbox.mjs imap.example.com 993 ada@example.com
import { Imap } from 'tolvane';
const [host, port, user] = process.argv.slice(2);

const imap = Object.assign(new Imap(), { Port: Number(port), Ssl: port === '993', RequireSslCertVerify: true });
imap.StartTls = !imap.Ssl && host !== 'localhost'; // no password without TLS, but on this computer
function must(result) {
  if (!result) throw new Error(imap.LastErrorText);
  return result;
}
must(imap.Connect(host));
must(imap.Login(user, process.env.IMAP_PASSWORD ?? ''));
must(imap.SelectMailbox('INBOX'));
console.log(`${imap.NumMessages} e-mails are there`);

for (;;) {
  must(imap.IdleStart());
  const news = imap.IdleCheckAsync(25 * 60e3); // many servers end a session that says nothing for half an hour
  await new Promise((done) => news.Run(done)); // the script can do other things meanwhile
  if (!news.TaskSuccess) throw new Error(news.ResultErrorText);
  must(imap.IdleDone());

  const uids = must(imap.CheckForNewEmail());
  if (uids.Count === 0) continue; // only flags have changed, or nothing
  const headers = must(imap.FetchHeaders(uids));
  for (let i = 0; i < headers.MessageCount; i++) console.log(`${headers.GetEmail(i).From}: ${headers.GetEmail(i).Subject}`);
}
