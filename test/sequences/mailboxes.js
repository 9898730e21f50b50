'use strict';
// The mailboxes of joe and ann, for the sequences of mail clients: a Dovecot, a line to it that may break, and a second
// client who delivers, flags and removes mail meanwhile, and tells what is there.
const { ImapFlow } = require('imapflow');
const { startDovecot } = require('../peers/mail/dovecot');
const middleman = require('./middleman');

const message = (subject) => `Subject: ${subject}\r\nFrom: a@host.test\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n` +
  `--b\r\nContent-Type: text/plain\r\n\r\nabout ${subject}\r\n--b\r\nContent-Type: application/pdf; name=a.pdf\r\n` +
  `Content-Disposition: attachment; filename=a.pdf\r\nContent-Transfer-Encoding: base64\r\n\r\n${Buffer.from(`file of ${subject}`).toString('base64')}\r\n--b--\r\n`;

async function secondClient(port, user) {
  const client = new ImapFlow({ host: '127.0.0.1', port, secure: false, doSTARTTLS: false, auth: { user, pass: 'Secret1' }, logger: false });
  await client.connect();
  return client;
}

// The mailboxes of each user, who may have no name in common. `protocol` is that of the line.
async function openMailboxes(boxes, protocol) {
  const mail = await startDovecot();
  const clients = {};
  for (const user of Object.keys(boxes)) {
    clients[user] = await secondClient(mail.port, user);
    for (const box of boxes[user]) if (!/^INBOX$/i.test(box)) await clients[user].mailboxCreate(box);
  }
  const clientOf = (box) => clients[Object.keys(boxes).find((user) => boxes[user].includes(box))];
  const within = async (box, work) => {
    const client = clientOf(box);
    const lock = await client.getMailboxLock(box);
    await client.noop(); // it hears of what the others have done
    try { return await work(client); } finally { lock.release(); }
  };
  const other = {
    deliver: (box, subject) => clientOf(box).append(box, message(subject)),
    remove: (box, subject) => within(box, (client) => client.messageDelete({ header: { subject } })),
    flag: (box, subject) => within(box, (client) => client.messageFlagsAdd({ header: { subject } }, ['\\Flagged'])),
    empty: (box) => within(box, (client) => client.mailbox.exists && client.messageDelete('1:*')),
    look: (box) => within(box, async (client) => { // as { subject: flags }
      const mails = {};
      if (!client.mailbox.exists) return mails;
      for await (const { source, flags } of client.fetch('1:*', { source: true, flags: true })) {
        if (!source) continue; // news of its flags
        const subject = /^Subject: (.*)\r$/m.exec(source)?.[1];
        mails[subject] = [...flags].filter((flag) => !/Seen|Recent/.test(flag)).sort();
        if (`${source}`.trim() !== message(subject).trim()) mails[subject].push('damaged');
      }
      return mails;
    }),
  };
  const isImap = protocol === 'IMAP';
  const refusal = isImap ? (line) => `${line.split(' ')[0]} NO [LIMIT] not now\r\n` : () => '-ERR not now\r\n';
  const between = await middleman(isImap ? mail.port : mail.popPort, refusal);
  return {
    port: mail.port, other, between,
    close: () => Promise.all([...Object.values(clients).map((client) => client.logout()), between.close()]),
  };
}

module.exports = { openMailboxes, message };
