'use strict';
// Sends everybody in a table a letter of his own. The first line of the table names the columns, of which one is "mail".
// In the letter, which is an e-mail file, {name} stands for what somebody has in the column "name".
//
//   node merge-mail.js PEOPLE.csv LETTER.eml smtp.example.com 587 ada@example.com
const { Csv, Email, MailMan } = require('tolvane');
const [table, letter, host, port, user] = process.argv.slice(2);

const people = new Csv(), email = new Email(), mailman = new MailMan();
people.HasColumnNames = true;
if (!people.LoadFile(table)) throw new Error(people.LastErrorText);
if (!email.LoadEml(letter)) throw new Error(email.LastErrorText);
email.EmailDateStr = new Date().toUTCString(); // not the day on which the letter was written
Object.assign(mailman, { SmtpHost: host, SmtpPort: Number(port), SmtpUsername: user || '', SmtpPassword: process.env.SMTP_PASSWORD || '' });
mailman.StartTLS = Boolean(user); // no password without TLS
mailman.RequireSslCertVerify = true;

for (let row = 0; row < people.NumRows; row++) {
  for (let column = 0; column < people.NumColumns; column++) {
    email.SetReplacePattern(`{${people.GetColumnName(column)}}`, people.GetCell(row, column) ?? '');
  }
  const address = people.GetCellByName(row, 'mail');
  email.ClearTo();
  email.AddTo('', address);
  console.log(address, mailman.SendEmail(email) ? 'sent' : `NOT sent: ${mailman.SmtpFailReason}, ${mailman.LastSmtpStatus}`);
}
mailman.CloseSmtpConnection();
