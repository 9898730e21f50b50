'use strict';
// MailMan beside nodemailer, over one session each with Postfix's smtp-sink, which drops what it gets. Large messages
// are as fast as that program reads.
const net = require('node:net');
const { createTransport } = require('nodemailer');
const { tolvane, must, freePort, serve } = require('../test/support');
const { compareAsync } = require('./bench');

(async () => {
  const port = freePort();
  const server = await serve(null, ['smtp-sink', '-u', 'nobody', `127.0.0.1:${port}`, '100'], { port, greets: true, from: 'postfix' });
  const mailman = Object.assign(new tolvane.MailMan(), { SmtpHost: '127.0.0.1', SmtpPort: port });
  const getSocket = (options, done) => {
    const connection = net.connect(port, '127.0.0.1', () => done(null, { connection: connection.setNoDelay() }));
  };
  const transport = createTransport({ host: '127.0.0.1', port, pool: true, maxConnections: 1, maxMessages: Infinity, ignoreTLS: true, getSocket });
  const envelope = { from: 'joe@a.test', to: ['al@b.test'] };
  for (const [name, lines, calls] of [['a message of 5 KB / nodemailer', 70, 1000], ['a message of 100 MB / nodemailer', 1400000, 1]]) {
    const raw = Buffer.from(`Subject: x\r\n\r\n${`${'x'.repeat(70)}\r\n`.repeat(lines)}`);
    const ours = () => {
      for (let i = 0; i < calls; i++) must(mailman, 'SendMimeBytes', envelope.from, envelope.to[0], raw);
    };
    await compareAsync(name, calls === 1 ? { bytes: raw.length } : { calls }, ours, async () => {
      for (let i = 0; i < calls; i++) await transport.sendMail({ envelope, raw });
    });
  }
  must(mailman, 'CloseSmtpConnection');
  transport.close();
  await server.stop();
})();
