'use strict';
// Sending over SMTP, to peers that play a part. Real servers: test/peers/mail/smtp.test.js.
const assert = require('node:assert');
const { createCipheriv, createHash } = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const v8 = require('node:v8');
const vm = require('node:vm');
const { tolvane, dataFile, must, playServer, scratch } = require('../../support');

const { MailMan, Email, EmailBundle, BinData } = tolvane;
const dir = scratch();

const hello = (...extensions) => ['220 hello\r\n', /^EHLO .*\r\n/, ['mx.test', ...extensions].map((x, i, all) => `250${i + 1 < all.length ? '-' : ' '}${x}\r\n`).join('')];
const bye = [/QUIT\r\n/, '221 bye\r\n'];

function sender(peer, settings = {}) {
  return Object.assign(new MailMan(), { SmtpHost: '127.0.0.1', SmtpPort: peer.port, ReadTimeout: 5, ...settings });
}
const texts = (list) => Array.from({ length: list.Count }, (_, i) => list.GetString(i));
const finished = (task) => new Promise((resolve) => assert.ok(task.Run(resolve)));
function newEmail(to = ['al@b.test'], body = 'Hello') {
  const email = Object.assign(new Email(), { Subject: 'Hi', From: 'Joe <joe@a.test>', Body: body });
  for (const address of to) email.AddTo('', address);
  return email;
}

test('an e-mail goes out in one group of commands, and a refused recipient stops nobody else', async (t) => {
  const peer = await playServer(t, [...hello('PIPELINING', 'DSN'),
    /^MAIL FROM:<joe@a\.test> RET=HDRS ENVID=a\+20b\+3Dc\+2B5\+20\r\nRCPT TO:<al@b\.test> NOTIFY=SUCCESS,FAILURE\r\nRCPT TO:<no@b\.test> NOTIFY=SUCCESS,FAILURE\r\nDATA\r\n/,
    '250 ok\r\n250 ok\r\n550 no\r\n354 go\r\n', /\r\n\.\r\n/, '250 done\r\n', ...bye]);
  const mailman = sender(peer, { DsnRet: 'HDRS', DsnEnvid: 'a b=c+5+20', DsnNotify: 'SUCCESS, FAILURE' });
  const email = newEmail(['al@b.test', 'no@b.test'], '.\r\nfirst\n.second\r\n');
  email.AddBcc('', 'AL@b.test'); // who gets it already
  must(mailman, 'SendEmail', email);
  assert.deepStrictEqual(texts(mailman.GetBadEmailAddrs()), ['no@b.test']);
  assert.deepStrictEqual(texts(mailman.GetSentToEmailAddrs()), ['al@b.test']);
  assert.strictEqual(mailman.SmtpFailReason, 'Success');
  must(mailman, 'CloseSmtpConnection');
  const heard = await peer.heard();
  assert.match(heard, /\r\n\r\n\.\.\r\nfirst\r\n\.\.second\r\n\.\r\nQUIT/);
  assert.doesNotMatch(heard, /^(Bcc|QXX-)/im);
});

test('a pattern that gives no address is told as a refused one', async (t) => {
  const peer = await playServer(t, ['220 hi\r\n', content]);
  const mailman = sender(peer);
  for (const [given, refused] of [['al@b.test', []], ['al@b.test, bo@b.test', ['al@b.test, bo@b.test']], ['al b@b.test', ['al b@b.test']], ['', []]]) {
    const email = newEmail(['_@_', 'archive@a.test']);
    must(email, 'SetReplacePattern', '_@_', given);
    must(mailman, 'SendEmail', email);
    assert.deepStrictEqual(texts(mailman.GetBadEmailAddrs()), refused);
  }
  must(mailman, 'CloseSmtpConnection');
  assert.deepStrictEqual((await peer.heard()).match(/(?<=^RCPT TO:<).*(?=>\r$)/gm), ['al@b.test', ...Array(4).fill('archive@a.test')]);
});

// Answers everything with "ok".
const content = async (peer) => {
  for (;;) {
    const [line] = await peer.expect(/^.*\r\n/);
    if (line === 'DATA\r\n') {
      await peer.send('354 go\r\n');
      await peer.expect(/(^|\n)\.\r\n/);
    }
    await peer.send('250 ok\r\n');
    if (line === 'QUIT\r\n') return;
  }
};

test('no address adds a command or a parameter', async (t) => {
  const peer = await playServer(t, ['220 hi\r\n', content]);
  const mailman = sender(peer);
  const cases = [
    ['Al <al@b.test>', 'al@b.test'],
    ['al@b.test> NOTIFY=NEVER', null],
    ['al@b.test>\r\nDATA\r\nx', null],
    ['ann lee@b.test', null], // who is not lee
    ['"a b"@c.test', '"a b"@c.test'],
    ['"a"> NOTIFY=NEVER <"@c.test', null],
    ['al@bücher.test', 'al@xn--bcher-kva.test'],
    ['bücher', 'b\xc3\xbccher'], // no host
    ['', ''],
  ];
  for (const [address] of cases) mailman.SendMime(address, 'joe@a.test', 'x');
  must(mailman, 'CloseSmtpConnection');
  const senders = (await peer.heard()).match(/(?<=^MAIL FROM:<).*(?=>\r$)/gm);
  assert.deepStrictEqual(senders, cases.map(([, sent]) => sent).filter((sent) => sent !== null));
});

// How a call ends that fails, and what the server has heard on each connection.
const message = 'Subject: x\r\n\r\nx\r\n';
const mail = [/^MAIL FROM:<joe@a\.test>\r\n/, '250 ok\r\n'];
const failures = [
  { name: 'a server that refuses twice', dialogues: [['554 no\r\n', Infinity], ['554 no\r\n', Infinity]], reason: 'Failed' },
  { name: 'STARTTLS refused: no login, no message', settings: { StartTLS: true }, reason: 'Failed',
    dialogues: [[...hello('STARTTLS', 'AUTH PLAIN'), /^STARTTLS\r\n/, '454 no\r\n', Infinity]], never: /AUTH|MAIL/ },
  { name: 'a reply without an end', dialogues: [['220 hi\r\n', /EHLO/, '250-x\r\n'.repeat(1001), Infinity]], reason: 'Failed' },
  { name: 'a line without an end', dialogues: [['220 hi\r\n', /EHLO/, 'x'.repeat(70000), Infinity]], reason: 'Failed' },
  { name: 'line ends without CR', settings: { ReadTimeout: 1 }, dialogues: [['220 hi\n', Infinity], ['220 hi\n', Infinity]], reason: 'Timeout' },
  { name: 'all recipients refused behind DATA', dialogues: [[...hello('PIPELINING'), /DATA\r\n/, '250 ok\r\n550 no\r\n354 go\r\n', /^\.\r\n/,
    '554 none\r\n', /^RSET\r\n/, '250 ok\r\n', ...bye]], reason: 'NoValidRecipients', status: 550, never: /Subject/ },
  { name: 'the sender refused behind DATA', dialogues: [[...hello('PIPELINING'), /DATA\r\n/, '550 no\r\n503 no\r\n503 no\r\n', /^RSET\r\n/, '250 ok\r\n', ...bye]],
    reason: 'FromFailure', status: 550, never: /Subject/ },
  { name: 'one of two refused, and AllOrNone', settings: { AllOrNone: true }, to: 'al@b.test, no@b.test', reason: 'SomeBadRecipients', never: /DATA/,
    dialogues: [[...hello('PIPELINING'), ...mail, /RCPT.*\r\n/, '250 ok\r\n', /RCPT.*\r\n/, '550 no\r\n', /^RSET\r\n/, '250 ok\r\n', ...bye]] },
  { name: 'a host name that would be two commands', settings: { HeloHostname: 'a\r\nMAIL FROM:<x@a.test>' }, reason: 'Failed', dialogues: [['220 hi\r\n', Infinity]], never: /./ },
  { name: 'no answer to the message: it does not go out again', reason: 'ConnectionLost',
    dialogues: [[...hello(), ...mail, /RCPT.*\r\n/, '421 soon\r\n', /RSET|DATA/], [...hello(), ...mail, /RCPT.*\r\n/, '250 ok\r\n', /DATA/, '354 go\r\n', /\r\n\.\r\n/]] },
  { name: 'a long message refused before its end', text: `Subject: x\r\n\r\n${'y'.repeat(1e7)}`, reason: 'DataFailure', status: 552,
    dialogues: [[...hello(), ...mail, /RCPT.*\r\n/, '250 ok\r\n', /DATA/, '354 go\r\n', async (peer) => {
      peer.socket.pause().end('552 too big\r\n');
      await new Promise((resolve) => setTimeout(resolve, 50));
      peer.socket.destroy();
    }]] },
  { name: 'too little time', settings: { ReadTimeout: 1 }, reason: 'Timeout', dialogues: [[...hello(), /MAIL/, Infinity]] },
];
test('failures', async (t) => {
  await Promise.all(failures.map(async ({ name, dialogues, settings, to = 'al@b.test', text = message, reason, status, never }) => {
    const peer = await playServer(t, ...dialogues);
    const mailman = sender(peer, { SmtpUsername: 'joe', SmtpPassword: 'Secret1', SmtpAuthMethod: settings?.StartTLS ? '' : 'NONE', ...settings });
    const task = mailman.SendMimeAsync('joe@a.test', to, text);
    await finished(task);
    assert.strictEqual(task.GetResultBool(), false, name);
    assert.strictEqual(mailman.SmtpFailReason, reason, `${name}\n${task.ResultErrorText}`);
    if (status) assert.strictEqual(mailman.LastSmtpStatus, status, name);
    must(mailman, 'CloseSmtpConnection');
    for (const i of dialogues.keys()) assert.doesNotMatch(await peer.heard(i).catch((error) => error.message), never || /(?!)/, name);
  }));
});

const tls = { tls: { cert: fs.readFileSync(dataFile('tls/server.pem')), key: fs.readFileSync(dataFile('tls/peer.key')) } };

test('no reply answers another command than its own', async (t) => {
  const first = [...hello(), ...mail, /RCPT.*\r\n/, '250 ok\r\n', /DATA/, '354 go\r\n', /\r\n\.\r\n/];
  for (const [name, dialogue, sent] of [
    ['the server ends the session after a message', [...first, '250 ok\r\n421 idle\r\n', Infinity], true],
    ['a late reply', [...hello(), /MAIL/, 1200, '250 late\r\n', Infinity], false],
  ]) {
    const peer = await playServer(t, dialogue, ['220 hi\r\n', content]);
    const mailman = sender(peer, { ReadTimeout: 1 });
    assert.strictEqual(mailman.SendMime('joe@a.test', 'al@b.test', 'first'), sent, name);
    must(mailman, 'SendMime', 'joe@a.test', 'al@b.test', 'second');
    must(mailman, 'CloseSmtpConnection');
    assert.match(await peer.heard(1), /second\r\n\.\r\nQUIT/, name);
  }
});

test('a message that a script wrote as text arrives with all of its letters', async (t) => {
  const peer = await playServer(t, ['220 hi\r\n', content]), mailman = sender(peer);
  const type = (charset) => `content-type: text/plain; charset=${charset}\r\n\r\n`;
  for (const text of ['Grüße', '日本語']) must(mailman, 'SendMime', 'joe@a.test', 'al@b.test', `X: ISO-8859-1\r\n${type('"ISO-8859-1"')}${text}`);
  must(mailman, 'CloseSmtpConnection');
  const heard = await peer.heard();
  assert.ok(heard.includes(`${type('"ISO-8859-1"')}Gr\xfc\xdfe\r\n`));
  assert.ok(heard.includes(`X: ISO-8859-1\r\n${type('"utf-8"')}${Buffer.from('日本語').toString('latin1')}\r\n`));
});

test('a session serves as long as it belongs to the settings', async (t) => {
  const peer = await playServer(t, ...Array(7).fill(['220 hi\r\n', content]));
  const mailman = sender(peer, { SmtpUsername: 'joe' });
  const isKept = () => {
    must(mailman, 'SmtpConnect');
    return /Using existing/.test(mailman.LastErrorText);
  };
  assert.strictEqual(isKept(), false);
  for (const [name, value, kept] of [['ReadTimeout', 1, true], ['SmtpPassword', 'x', false], ['SmtpPassword', 'x', true], ['SmtpHost', 'LOCALHOST', false],
    ['SmtpHost', 'localhost', true], ['SmtpLoginDomain', 'd', false], ['OAuth2AccessToken', 't', false], ['AutoSmtpRset', true, true]]) {
    mailman[name] = value;
    assert.strictEqual(isKept(), kept, name);
  }
  mailman.StartTLS = true; // which this server says it can do, and then can't
  assert.strictEqual(mailman.SmtpConnect(), false);
  assert.match(mailman.LastErrorText, /Need new SMTP connection/);
  assert.strictEqual(mailman.SmtpFailReason, 'StartTlsFailed');
});

test('ports and TLS are made to fit, and whoever asked for TLS keeps it', () => {
  for (const [SmtpPort, SmtpSsl, StartTLS, ...expected] of [[25, true, false, 25, false, true], [110, true, false, 25, false, true], [143, false, false, 25, false, false],
    [465, false, true, 465, true, false], [465, false, false, 465, true, false], [587, true, true, 587, false, true]]) {
    const mailman = Object.assign(new MailMan(), { SmtpHost: '127.0.0.77', SmtpPort, SmtpSsl, StartTLS });
    assert.strictEqual(mailman.SmtpConnect(), false); // nobody listens there
    assert.deepStrictEqual([mailman.SmtpPort, mailman.SmtpSsl, mailman.StartTLS], expected);
  }
  const mailman = Object.assign(new MailMan(), { SmtpHost: '127.0.0.77', SmtpPort: 25, SmtpSsl: true });
  assert.strictEqual(mailman.SmtpConnect(), false);
  Object.assign(mailman, { SmtpPort: 8465, SmtpSsl: true }); // now for a server that begins with TLS
  assert.strictEqual(mailman.SmtpConnect(), false);
  assert.deepStrictEqual([mailman.SmtpSsl, mailman.StartTLS], [true, false]);
});

test('what was said before TLS does not count, and a server may ask for TLS late', async (t) => {
  const injected = await playServer(t, [...hello('STARTTLS', 'AUTH LOGIN', 'PIPELINING'), /^STARTTLS\r\n/, '220 go\r\n250 AUTH LOGIN\r\n', tls,
    /^EHLO.*\r\n/, '250 AUTH PLAIN\r\n', /^AUTH PLAIN \S+\r\n/, '235 ok\r\n', ...bye]);
  const asked = await playServer(t, [...hello('AUTH PLAIN'), /^AUTH PLAIN \S+\r\n/, '530 Must issue a STARTTLS command first\r\n', /^EHLO.*\r\n/, '250 x\r\n',
    /^STARTTLS\r\n/, '220 go\r\n', tls, /^EHLO.*\r\n/, '250 AUTH PLAIN\r\n', /^AUTH PLAIN \S+\r\n/, '235 ok\r\n', ...bye]);
  for (const [peer, settings] of [[injected, { StartTLS: true }], [asked, {}]]) {
    const mailman = sender(peer, { SmtpUsername: 'joe', SmtpPassword: 'Secret1', ...settings });
    must(mailman, 'OpenSmtpConnection');
    assert.strictEqual(mailman.StartTLS, true);
    must(mailman, 'CloseSmtpConnection');
    await peer.heard();
  }
});

test('tokens, and logins that a script does itself, stay out of the logs', async (t) => {
  const peer = await playServer(t, [...hello('AUTH XOAUTH2'), /^AUTH XOAUTH2 \S+\r\n/, '334 eyJzdGF0dXMiOiI0MDEifQ==\r\n', /^\r\n/, '535 no\r\n',
    /^auth plain \S+\r\n/, '535 no\r\n', /^AUTH LOGIN\r\n/, '334 VXNlcm5hbWU6\r\n', /^am9l\r\n/, '334 UGFzc3dvcmQ6\r\n', /^U2VjcmV0MQ==\r\n/, '235 ok\r\n', ...bye]);
  const mailman = sender(peer, { SmtpUsername: 'joe', OAuth2AccessToken: 'Token1', VerboseLogging: true });
  assert.strictEqual(mailman.OpenSmtpConnection(), false);
  assert.strictEqual(mailman.SmtpFailReason, 'AuthFailure');
  let logs = mailman.LastErrorText;
  mailman.SmtpAuthMethod = 'NONE';
  const raw = [['auth plain AGpvZQBTZWNyZXQx', false], ['AUTH LOGIN\r\n', false], ['joe', true], ['Secret1', true]];
  for (const [command, base64] of raw) {
    assert.match(must(mailman, 'SmtpSendRawCommand', command, 'utf-8', base64), /^\d{3} .*\r\n$/);
    logs += mailman.LastErrorText;
  }
  must(mailman, 'CloseSmtpConnection');
  await peer.heard();
  assert.doesNotMatch(logs + mailman.SmtpSessionLog, /Token1|VG9rZW4x|Secret1|U2VjcmV0|AGpvZQ/);
});

test('a message from the queue brings its server, login and envelope', async (t) => {
  const peer = await playServer(t, [...hello('AUTH PLAIN'), /^AUTH LOGIN\r\n/, '334 \r\n', /^am9l\r\n/, '334 \r\n', /^U2VjcmV0MQ==\r\n/, '235 ok\r\n',
    /^MAIL FROM:<bounce@a\.test>\r\n/, '250 ok\r\n', /RCPT.*\r\n/, '250 ok\r\n', /DATA/, '354 go\r\n', /\r\n\.\r\n/, '250 ok\r\n', ...bye]);
  process.env.TOLVANE_QUEUE_PASSPHRASE = 'queue77';
  t.after(() => delete process.env.TOLVANE_QUEUE_PASSPHRASE);
  const hide = (text) => {
    const cipher = createCipheriv('aes-128-cbc', createHash('md5').update('queue77').digest(), Buffer.alloc(16));
    return Buffer.concat([cipher.update(text), cipher.final()]).toString('base64');
  };
  const fields = { 'x-from': 'joe@a.test', 'x-bounceAddr': 'bounce@a.test', 'x-recipients': 'al@b.test', 'x-smtpHost': hide('127.0.0.1'),
    'x-smtpPort': hide(`${peer.port}`), 'x-smtpUsername': hide('joe'), 'x-smtpPassword': hide('Secret1'),
    'x-smtpAuthMethod': hide('login'), 'x-QUEVOR-Version': '1' };
  const block = Object.entries(fields).map(([name, value]) => `${name}: ${value}\r\n`).join('');
  const mailman = new MailMan();
  must(mailman, 'SendMimeBytes', '', '', Buffer.from(`${block}Subject: queued\r\n\r\nHello\r\n`));
  must(mailman, 'CloseSmtpConnection');
  assert.match(await peer.heard(), /DATA\r\nSubject: queued\r\n\r\nHello\r\n\.\r\n/);
  assert.strictEqual(mailman.SendMimeBytes('', '', Buffer.from('Subject: no queue\r\n\r\nx')), false);
  assert.strictEqual(mailman.SmtpFailReason, 'NoRecipients');
});

test('all ways of sending, and the file of what was sent', async (t) => {
  const peer = await playServer(t, ['220 hi\r\n', content], ['220 hi\r\n', content]);
  const sentLog = dir('sent.log');
  const mailman = sender(peer, { LogMailSentFilename: sentLog, HeloHostname: ' bücher.test ' });
  const bytes = new BinData();
  must(bytes, 'AppendString', 'Subject: 2\r\n\r\n.two', 'utf-8');
  must(mailman, 'SendMimeBd', 'joe@a.test', 'Al <al@b.test>, bo@b.test', bytes);
  must(mailman, 'SendMimeToList', 'joe@a.test', dir('list.txt', `${' al@b.test\r\nal@b.test \n'.repeat(2)}\n${Array.from({ length: 120 }, (_, i) => `u${i}@b.test\n`).join('')}v1@b.test; v2@b.test`), 'three');
  assert.strictEqual(mailman.GetSentToEmailAddrs().Count, 123);
  const email = newEmail();
  email.FileDistList = dir('two.txt', 'x1@b.test\n\nx2@b.test\n \nx1@b.test');
  must(mailman, 'SendEmail', email);
  assert.strictEqual(email.FileDistList, dir('two.txt'));
  const draft = Object.assign(newEmail(), { BounceAddress: 'hidden@a.test', FileDistList: '/home/joe/hidden.txt' });
  draft.AddBcc('', 'hidden@b.test');
  must(draft, 'SaveEml', dir('draft.eml'));
  must(mailman, 'SendMimeBytes', 'joe@a.test', 'al@b.test', fs.readFileSync(dir('draft.eml')));
  for (const field of ['Bcc : hidden@b.test\r\n', 'X: y\rBcc: hidden@b.test\r\n', 'Resent-Bcc: hidden@b.test\r\n', 'X: y\r\r\nBcc: hidden@b.test\r\r\n'])
    must(mailman, 'SendMimeBytes', 'joe@a.test', 'al@b.test', Buffer.from(`${field}Subject: odd\r\n\r\nx`));
  must(mailman, 'VerifySmtpLogin'); // on the second connection
  mailman.SmtpHost = 'elsewhere.test';
  must(mailman, 'CloseSmtpConnection');

  const heard = await peer.heard();
  assert.deepStrictEqual(heard.match(/^MAIL.*\r\n(RCPT.*\r\n)+/gm).map((group) => group.match(/RCPT/g).length), [2, 100, 23, ...Array(7).fill(1)]);
  assert.match(heard, /^EHLO xn--bcher-kva\.test\r\n/);
  assert.doesNotMatch(heard, /hidden/);
  assert.strictEqual(heard.match(/(X: y\r\n)?Subject: odd\r\n\r\nx/g).join(), 'Subject: odd\r\n\r\nx,X: y\r\nSubject: odd\r\n\r\nx,Subject: odd\r\n\r\nx,X: y\r\nSubject: odd\r\n\r\nx');
  assert.match(heard, /^To: x2@b\.test\r$/m);
  const log = fs.readFileSync(sentLog, 'latin1');
  assert.ok(log.startsWith('--BEGIN SENT TOLVANE EMAIL--\nSubject: 2\r\n\r\n..two\r\n\n--END SENT TOLVANE EMAIL--\n'), log.slice(0, 200));
  assert.strictEqual(fs.statSync(sentLog).mode & 0o777, 0o600);

  const bundled = await playServer(t, ['220 hi\r\n', /EHLO.*\r\n/, '250 x\r\n', content]);
  const bundle = new EmailBundle(), bundler = sender(bundled);
  for (const to of ['b1@b.test', 'b2@b.test']) must(bundle, 'AddEmail', newEmail([to]));
  const listed = Object.assign(newEmail(['b3@b.test']), { FileDistList: dir('two.txt') });
  must(bundle, 'AddEmail', listed);
  must(bundler, 'SendBundle', bundle);
  must(bundler, 'CloseSmtpConnection');
  assert.deepStrictEqual((await bundled.heard()).match(/(?<=^RCPT TO:<)\w+/gm), ['b1', 'b2', 'x1', 'x2']);

  const quick = await playServer(t, ['220 hi\r\n', content]);
  const other = Object.assign(new MailMan(), { SmtpPort: quick.port, SmtpHost: 'usual.test' });
  must(other, 'QuickSend', 'joe@a.test', 'al@b.test', 'Grüße', 'Häuser', '127.0.0.1');
  assert.strictEqual(other.SmtpHost, 'usual.test');
  must(other, 'CloseSmtpConnection');
  assert.match(await quick.heard(), /^Subject: =\?iso-8859-1\?Q\?Gr=FC=DFe\?=\r$/m);
});

// Takes no first message.
const busy = async (peer) => {
  for (let refused = false; ;) {
    const [line] = await peer.expect(/^.*\r\n/);
    const isFirst = line === 'DATA\r\n' && !refused;
    refused ||= isFirst;
    await peer.send(isFirst ? '451 later\r\n' : line === 'DATA\r\n' ? '354 go\r\n' : '250 ok\r\n');
    if (line === 'DATA\r\n' && !isFirst) {
      await peer.expect(/(^|\n)\.\r\n/);
      await peer.send('250 ok\r\n');
    }
    if (line === 'QUIT\r\n') return;
  }
};

test('what is refused for some of a list goes to the others, and counts as failed', async (t) => {
  const peer = await playServer(t, ['220 hi\r\n', busy]);
  const mailman = sender(peer);
  assert.strictEqual(mailman.SendMimeToList('joe@a.test', dir('101.txt', Array.from({ length: 101 }, (_, i) => `u${i}@b.test`).join('\n')), 'x'), false);
  assert.strictEqual(mailman.SmtpFailReason, 'DataFailure');
  must(mailman, 'CloseSmtpConnection');
  assert.match(await peer.heard(), /u99@.*\r\nDATA\r\nRSET\r\nMAIL.*\r\nRCPT TO:<u100@.*\r\nDATA\r\nx\r\n\.\r\n/);
});

test('progress is told, and a script can stop', async (t) => {
  const peer = await playServer(t, ['220 hi\r\n', content]);
  const percents = [], infos = [];
  const mailman = sender(peer, { PercentDone: (percent) => { percents.push(percent); }, ProgressInfo: (name, value) => { infos.push(`${name} ${value}`); } });
  must(mailman, 'SendMime', 'joe@a.test', 'al@b.test', `x${'y'.repeat(70)}\r\n`.repeat(20000));
  assert.ok(percents.length > 10 && percents.at(-1) === 100, `${percents}`);
  assert.ok(infos.includes('SmtpCmdSent RCPT TO:<al@b.test><CRLF>\n') && infos.includes('SmtpDataSent ...'), infos.join());
  must(mailman, 'CloseSmtpConnection');

  // Also when the whole message has left: nobody has said that he has it.
  const upToText = [/MAIL/, '250 ok\r\n', /RCPT/, '250 ok\r\n', /DATA/, '354 go\r\n'];
  for (const [dialogue, last] of [[[/MAIL/], /MAIL/], [upToText, /\.<CRLF>/]]) {
    const silent = await playServer(t, [...hello(), ...dialogue, Infinity]);
    const waiting = sender(silent, { HeartbeatMs: 20 });
    const task = waiting.SendMimeAsync('joe@a.test', 'al@b.test', 'x');
    const ended = finished(task);
    while (!last.test(waiting.SmtpSessionLog)) await new Promise((resolve) => setTimeout(resolve, 5));
    waiting.AbortCurrent = true;
    await ended;
    assert.deepStrictEqual([task.GetResultBool(), waiting.SmtpFailReason, waiting.IsSmtpConnected], [false, 'Aborted', false], `${last}`);
  }
});

test('a session that is collected says goodbye, and the script does not wait for the answer', async (t) => {
  const peer = await playServer(t, [...hello(), /QUIT\r\n/, Infinity]);
  (() => must(sender(peer), 'SmtpConnect'))();
  v8.setFlagsFromString('--expose-gc');
  const start = Date.now();
  setImmediate(vm.runInNewContext('gc'));
  await peer.heard();
  assert.ok(Date.now() - start < 3000, `${Date.now() - start} ms`);
});

// Takes two recipients for a message, knows nobody whose name begins with "no", and hangs up at the third of these.
const strict = async (peer) => {
  for (let recipients = 0, refused = 0; ;) {
    const [line] = await peer.expect(/^.*\r\n/);
    if (line.startsWith('MAIL')) recipients = 0;
    if (line.startsWith('RCPT TO:<no')) {
      if (++refused > 2) return peer.send('421 too many errors\r\n');
      await peer.send('550 unknown\r\n');
    } else if (line.startsWith('RCPT') && ++recipients > 2) {
      await peer.send('452 4.5.3 too many recipients\r\n');
    } else if (line === 'DATA\r\n') {
      await peer.send('354 go\r\n');
      await peer.expect(/(^|\n)\.\r\n/);
      await peer.send('250 ok\r\n');
    } else {
      await peer.send('250 ok\r\n');
    }
  }
};

test('a server that has forgotten the login gets it again', async (t) => {
  const login = [...hello('AUTH PLAIN'), /^AUTH PLAIN .*\r\n/, '235 ok\r\n', ...mail];
  const peer = await playServer(t, [...login.slice(0, -1), '530 log in first\r\n', /^RSET\r\n/, '250 ok\r\n', Infinity],
    [...login, /^RCPT.*\r\n/, '250 ok\r\n', /^DATA\r\n/, '354 go\r\n', /\r\n\.\r\n/, '250 ok\r\n', ...bye]);
  const mailman = sender(peer, { SmtpUsername: 'joe', SmtpPassword: 'Secret1' });
  must(mailman, 'SendEmail', newEmail());
  must(mailman, 'CloseSmtpConnection');
  await peer.heard(1);
});

test('neither limits nor dead addresses cost a recipient his mail', async (t) => {
  const alive = ['a', 'b', 'c', 'd', 'e'].map((name) => `${name}@b.test`), dead = ['no1', 'no2', 'no3', 'no4'].map((name) => `${name}@b.test`);
  const mixed = [alive[0], ...dead, ...alive.slice(1)];
  const calls = {
    SendMimeToList: (mailman) => mailman.SendMimeToList('joe@a.test', dir('mixed.txt', mixed.join('\n')), 'x'),
    SendEmail: (mailman) => mailman.SendEmail(newEmail(mixed)),
    SendToDistributionList: (mailman) => {
      const [email, list] = [newEmail(['me@a.test']), new tolvane.StringArray()];
      for (const address of mixed) list.Append(address);
      return mailman.SendToDistributionList(email, list) && email.GetToAddr(0) === 'me@a.test';
    },
  };
  for (const [name, call] of Object.entries(calls)) {
    const peer = await playServer(t, ...Array.from({ length: 4 }, () => ['220 hi\r\n', strict]));
    const mailman = sender(peer);
    assert.strictEqual(call(mailman), true, name);
    assert.deepStrictEqual([texts(mailman.GetSentToEmailAddrs()).sort(), texts(mailman.GetBadEmailAddrs()).sort()], [alive, dead], name);
  }
});

test('a login goes where it belongs', async (t) => {
  const login = { SmtpUsername: 'joe', SmtpPassword: 'Secret1', OAuth2AccessToken: 'tok' };
  const cases = [[{ SmtpAuthMethod: 'LOGIN' }, 'LOGIN XOAUTH2', /^AUTH LOGIN\r\n/, '235 ok\r\n', /.*\r\n/, '235 ok\r\n', /.*\r\n/, '235 ok\r\n'],
    [{}, 'PLAIN', /^AUTH PLAIN .*\r\n/, '235 ok\r\n'], [{}, 'PLAIN XOAUTH2', /^AUTH XOAUTH2 .*\r\n/, '235 ok\r\n']];
  for (const [settings, logins, ...dialogue] of cases) {
    const peer = await playServer(t, [...hello(`AUTH ${logins}`), ...dialogue, ...bye]);
    must(sender(peer, { ...login, ...settings }), 'VerifySmtpLogin');
  }
  for (const SmtpPassword of ['Secret1', '']) {
    const without = await playServer(t, [...hello('AUTH LOGIN XOAUTH2'), Infinity]);
    assert.strictEqual(sender(without, { ...login, SmtpPassword, OAuth2AccessToken: '', SmtpAuthMethod: 'XOAUTH2' }).VerifySmtpLogin(), false);
  }

  const other = await playServer(t, [...hello('AUTH PLAIN'), content]);
  const mailman = sender(other, { ...login, SmtpHost: 'mail.test' });
  must(mailman, 'QuickSend', 'a@b.test', 'c@d.test', 'Hi', 'text', '127.0.0.1');
  must(mailman, 'CloseSmtpConnection');
  assert.doesNotMatch(await other.heard(), /AUTH/);
});
