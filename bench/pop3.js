'use strict';
// MailMan beside curl, over one session each with Dovecot.
const fs = require('node:fs');
const { tolvane, must, run, serve, freePort } = require('../test/support');
const { startDovecot } = require('../test/peers/mail/dovecot');
const { compareAsync } = require('./bench');

// The same server, 40 ms away.
async function compareFarAway(popPort, calls) {
  const port = freePort();
  const relay = `require('net').createServer((client) => {
    const server = require('net').connect(${popPort}, '127.0.0.1').setNoDelay();
    const later = (from, to) => from.on('data', (bytes) => setTimeout(() => to.write(bytes), 20)).on('end', () => setTimeout(() => to.end(), 20)).on('error', () => {});
    later(client.setNoDelay(), server);
    later(server, client);
  }).listen(${port}, '127.0.0.1')`;
  await serve(null, [process.execPath, '-e', relay], { port });
  const mailman = Object.assign(new tolvane.MailMan(), { MailHost: '127.0.0.1', MailPort: port, PopUsername: 'joe', PopPassword: 'Secret1', MaxCount: calls });
  await compareAsync(`${calls} messages, 40 ms away / curl`, { calls, turns: 2 }, () => must(mailman, 'CopyMail') && must(mailman, 'Pop3EndSession'),
    async () => run('curl', ['-s', '-o', '/dev/null', '-u', 'joe:Secret1', `pop3://127.0.0.1:${port}/[1-${calls}]`]));
}

(async () => {
  const mail = await startDovecot();
  const mailman = Object.assign(new tolvane.MailMan(), { MailHost: '127.0.0.1', MailPort: mail.popPort, PopUsername: 'joe', PopPassword: 'Secret1' });
  for (const [name, lines, calls] of [['1000 messages of 5 KB / curl', 70, 1000], ['a message of 200 MB / curl', 2800000, 1]]) {
    mail.doveadm('expunge', '-u', 'joe', 'mailbox', 'INBOX', 'all');
    const folder = mail.dir(`new${calls}`);
    for (const place of ['', '/cur', '/new', '/tmp']) {
      fs.mkdirSync(folder + place);
      fs.chownSync(folder + place, 65534, 65534);
    }
    const text = `Subject: x\r\n\r\n${`${'x'.repeat(70)}\r\n`.repeat(lines)}`;
    for (let i = 0; i < calls; i++) fs.writeFileSync(`${folder}/cur/${i}:2,`, text);
    mail.doveadm('import', '-u', 'joe', `maildir:${folder}`, '', 'all');
    const ours = () => {
      must(mailman, 'Pop3BeginSession');
      for (let i = 1; i <= calls; i++) must(mailman, 'FetchMimeByMsgnum', i);
      must(mailman, 'Pop3EndSession');
    };
    const theirs = async () => run('curl', ['-s', '-o', '/dev/null', '-u', 'joe:Secret1', `pop3://127.0.0.1:${mail.popPort}/[1-${calls}]`]);
    await compareAsync(name, calls === 1 ? { bytes: text.length } : { calls }, ours, theirs);
    if (calls !== 1) await compareFarAway(mail.popPort, 100);
  }
})();
