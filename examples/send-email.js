'use strict';
// Sends an e-mail file, such as make-email.js writes, to the people that it names. The password is in SMTP_PASSWORD.
//
//   node send-email.js MAIL.eml smtp.example.com 587 ada@example.com
const { Email, MailMan } = require('tolvane');
const [file, host, port, user] = process.argv.slice(2);

const email = new Email();
if (!email.LoadEml(file)) throw new Error(email.LastErrorText);

const mailman = new MailMan();
Object.assign(mailman, { SmtpHost: host, SmtpPort: Number(port), SmtpUsername: user || '', SmtpPassword: process.env.SMTP_PASSWORD || '' });
mailman.StartTLS = Boolean(user); // no password without TLS
mailman.RequireSslCertVerify = true;

const sent = mailman.SendEmail(email);
const refused = mailman.GetBadEmailAddrs();
for (let i = 0; i < refused.Count; i++) console.error('refused:', refused.GetString(i));
if (sent) console.log('sent to', mailman.GetSentToEmailAddrs().Count);
else console.error(`Cannot send ${file}: ${mailman.SmtpFailReason}, ${mailman.LastSmtpStatus}`);
process.exitCode = sent ? 0 : 1;
mailman.CloseSmtpConnection();
