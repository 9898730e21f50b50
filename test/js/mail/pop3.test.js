'use strict';
// Fetching over POP3, from peers that play a part. Real servers: test/peers/mail/pop3_dovecot.test.js.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, must, playServer, run, scratch } = require('../../support');

const { MailMan, Ntlm, StringArray } = tolvane;
const dir = scratch();

const user = [/^USER joe\r\n/, '+OK\r\n', /^PASS Secret1\r\n/];
const login = ['+OK hi\r\n', ...user, '+OK\r\n'];
const bye = [/^QUIT\r\n/, '+OK bye\r\n'];
const list = (command, ...lines) => [new RegExp(`^${command}\\r\\n`), `+OK\r\n${lines.map((line) => `${line}\r\n`).join('')}.\r\n`];
const mime = (name) => `Subject: ${name}\r\n\r\n${name}\r\n`;
const retr = (number, text) => [new RegExp(`^RETR ${number}\\r\\n`), `+OK\r\n${text}.\r\n`];

function reader(peer, settings = {}) {
  return Object.assign(new MailMan(), { MailHost: '127.0.0.1', MailPort: peer.port, PopUsername: 'joe', PopPassword: 'Secret1', ReadTimeout: 5, ...settings });
}
const subjects = (bundle) => Array.from({ length: bundle.MessageCount }, (_, i) => bundle.GetEmail(i).Subject).join(' ');

test('after a time-out nobody reads the late answer', async (t) => {
  // The rest of the first message is itself a message, with answers that would delete and lose others.
  const late = 'b\r\n.\r\n+OK\r\nSubject: wrong\r\n\r\n.\r\n+OK\r\n+OK\r\n';
  const peer = await playServer(t,
    [...login, ...list('UIDL', '1 one', '2 two'), /^LIST 1\r\n/, '+OK 1 500\r\n', /^RETR 1\r\n/, '+OK\r\nSubject: a\r\n', 1500, late, Infinity],
    [...login, ...list('UIDL', '1 two'), /^LIST 1\r\n/, '+OK 1 20\r\n', ...retr(1, mime('two')), ...bye]);
  const mailman = reader(peer, { ReadTimeout: 1 });
  assert.strictEqual(mailman.FetchMime('one').length, 0);
  assert.strictEqual(mailman.DeleteByMsgnum(2), false);
  assert.strictEqual(`${must(mailman, 'FetchMime', 'two')}`, mime('two'));
  must(mailman, 'Pop3EndSession');
  assert.doesNotMatch(await peer.heard(), /DELE|QUIT/);
});

test('an abort ends the session, and the next call begins a new one', async (t) => {
  const peer = await playServer(t, [...login, /^STAT\r\n/, Infinity], [...login, /^STAT\r\n/, '+OK 3 5000000000\r\n', ...bye]);
  const mailman = reader(peer, { ReadTimeout: 30 });
  const task = mailman.CheckMailAsync();
  const ended = new Promise((resolve) => assert.ok(task.Run(resolve)));
  while (!/STAT/.test(mailman.Pop3SessionLog)) await new Promise((resolve) => setTimeout(resolve, 5));
  mailman.AbortCurrent = true;
  await ended;
  assert.strictEqual(task.GetResultInt(), -1);
  assert.strictEqual(must(mailman, 'CheckMail'), 3);
  assert.strictEqual(mailman.GetMailboxSize(), 0x7FFFFFFF);
  must(mailman, 'Pop3EndSession');
});

test('a mailbox that changes while it is transferred: nothing is deleted that the script did not get', async (t) => {
  const lists = (...uidls) => [...list('LIST', ...uidls.map((_, i) => `${i + 1} 20`)), ...list('UIDL', ...uidls.map((uidl, i) => `${i + 1} ${uidl}`))];
  const begin = [...login, /^STAT\r\n/, '+OK 3 60\r\n', ...lists('a', 'b', 'c'), ...retr(1, mime('a')), /^RETR 2\r\n/, '+OK\r\nSubj', { reset: true }];
  const same = await playServer(t, begin, [...login, ...lists('a', 'b', 'c'), ...retr(2, mime('b')), ...retr(3, mime('c')),
    ...[1, 2, 3].flatMap((i) => [new RegExp(`^DELE ${i}\\r\\n`), '+OK\r\n']), ...bye]);
  assert.strictEqual(subjects(must(reader(same), 'TransferMail')), 'a b c');
  await same.heard(1);

  const other = await playServer(t, begin, [...login, ...lists('b', 'c', 'd'), Infinity]);
  const mailman = reader(other);
  assert.strictEqual(subjects(mailman.TransferMail()), 'a');
  assert.strictEqual(mailman.LastMethodSuccess, false);
  assert.match(mailman.LastErrorText, /have changed/);
  must(mailman, 'Pop3EndSessionNoQuit');
  assert.doesNotMatch(await other.heard(1), /RETR|DELE|QUIT/);
});

test('a message that the server can\'t give hides no other', async (t) => {
  const begin = [...login, /^STAT\r\n/, '+OK 3 60\r\n', ...list('LIST', '1 20', '2 20', '3 20'), ...list('UIDL', '1 a', '2 b', '3 c')];
  const listed = [...login, ...list('UIDL', '1 a', '2 b', '3 c'), /^STAT\r\n/, '+OK 3 60\r\n', ...list('LIST', '1 20', '2 20', '3 20')];
  const refused = (command) => [new RegExp(`^${command}\\r\\n`), '-ERR damaged\r\n'];
  const whole = [...retr(1, mime('a')), ...refused('RETR 2'), ...retr(3, mime('c'))];
  const top = (number, text) => [new RegExp(`^TOP ${number} 1\\r\\n`), `+OK\r\n${text}.\r\n`];
  const uidls = ['a', 'b', 'c'].reduce((all, uidl) => (all.Append(uidl), all), new StringArray());
  for (const [method, dialogue, ...args] of [['CopyMail', [...begin, ...whole]], ['FetchMultiple', [...listed, ...whole], uidls],
    ['GetAllHeaders', [...begin, ...top(1, mime('a')), ...refused('TOP 2 1'), ...top(3, mime('c'))], 1]]) {
    const mailman = reader(await playServer(t, [...dialogue, ...bye]));
    assert.deepStrictEqual([subjects(mailman[method](...args)), mailman.LastMethodSuccess], ['a c', false], method);
    must(mailman, 'Pop3EndSession');
  }
  const peer = await playServer(t, [...begin, ...whole, /^DELE 1\r\n/, '+OK\r\n', /^DELE 3\r\n/, '+OK\r\n', ...bye]);
  assert.strictEqual(subjects(reader(peer).TransferMail()), 'a c');
  await peer.heard();
});

test('a session that does not list a message ends with QUIT, since the server may lock the mailbox', async (t) => {
  const peer = await playServer(t, [...login, ...list('UIDL', '1 a'), ...list('UIDL', '1 a'), ...bye],
    [...login, ...list('UIDL', '1 a', '2 b'), /^DELE 2\r\n/, '+OK\r\n', ...bye]);
  const mailman = reader(peer);
  must(mailman, 'GetUidls');
  must(mailman, 'DeleteByUidl', 'b');
  for (const session of [0, 1]) assert.match(await peer.heard(session), /QUIT\r\n$/);
});

test('many messages are asked for at once, where the server takes that', async (t) => {
  const names = ['a', 'b', 'c', 'd', 'e'];
  const lists = [...list('LIST', ...names.map((_, i) => `${i + 1} 20`)), ...list('UIDL', ...names.map((name, i) => `${i + 1} ${name}`))];
  const begin = [...login, /^STAT\r\n/, '+OK 5 100\r\n', ...lists];
  const one = names.flatMap((name, i) => retr(i + 1, mime(name)));
  const together = (command) => new RegExp(`^${names.map((_, i) => `${command} ${i + 1}\\r\\n`).join('')}`);
  const answers = (refused) => names.map((name) => (name === refused ? '-ERR busy\r\n' : `+OK\r\n${mime(name)}.\r\n`)).join('');
  const pipelining = list('CAPA', 'TOP', 'PIPELINING');
  const cases = {
    CopyMail: {
      'one is refused at first': [[...begin, ...pipelining, together('RETR'), answers('c'), ...retr(3, mime('c')), ...bye]],
      'knows no CAPA': [[...begin, /^CAPA\r\n/, '-ERR what?\r\n', ...one, ...bye]],
      'deletes what was fetched': [[...begin, ...list('CAPA', 'PIPELINING', 'EXPIRE 0'), ...one, ...bye]],
      'ends at CAPA': [[...begin, /^CAPA\r\n/, { reset: true }], [...login, ...lists, ...one, ...bye]],
      'breaks off': [[...begin, ...pipelining, together('RETR'), answers().slice(0, 50), { reset: true }], [...login, ...lists, ...one, ...bye]],
      'answers one of them only': [[...begin, ...pipelining, together('RETR'), answers().slice(0, 30), Infinity], [...login, ...lists, ...one, ...bye]],
    },
    TransferMail: {
      'deletes them at once, too': [[...begin, ...pipelining, together('RETR'), answers(), together('DELE'), '+OK\r\n'.repeat(5), ...bye]],
    },
  };
  for (const [method, servers] of Object.entries(cases)) {
    for (const [name, dialogues] of Object.entries(servers)) {
      const peer = await playServer(t, ...dialogues);
      const mailman = reader(peer, { ReadTimeout: 1 });
      assert.strictEqual(subjects(must(mailman, method)), 'a b c d e', name);
      must(mailman, 'Pop3EndSession');
      await peer.heard(dialogues.length - 1);
    }
  }
});

test('an aborted transfer deletes nothing, and the next one goes on', async (t) => {
  const text = mime('x'.repeat(3000));
  const peer = await playServer(t, [...login, /^STAT\r\n/, '+OK 3 9000\r\n', ...list('LIST', '1 6000', '2 6000', '3 6000'), ...list('UIDL', '1 a', '2 b', '3 c'),
    ...retr(1, text), /^RETR 2\r\n/, Infinity],
  [...login, /^STAT\r\n/, '+OK 3 9000\r\n', ...list('LIST', '1 6000', '2 6000', '3 6000'), ...list('UIDL', '1 a', '2 b', '3 c'),
    ...[1, 2, 3].flatMap((i) => retr(i, text)), ...[1, 2, 3].flatMap((i) => [new RegExp(`^DELE ${i}\\r\\n`), '+OK\r\n']), ...bye]);
  const mailman = reader(peer, { HeartbeatMs: 1 });
  mailman.AbortCheck = () => /RETR 2/.test(mailman.Pop3SessionLog);
  const first = mailman.TransferMail();
  assert.deepStrictEqual([first.MessageCount, mailman.LastMethodSuccess], [1, false]);
  must(mailman, 'Pop3EndSessionNoQuit');
  let percent = 0;
  mailman.AbortCheck = () => false;
  mailman.PercentDone = (now) => { percent = now; };
  assert.strictEqual(must(mailman, 'TransferMail').MessageCount, 3);
  assert.strictEqual(percent, 100);
  assert.doesNotMatch(await peer.heard(), /DELE|QUIT/);
  await peer.heard(1);
});

test('odd servers', async (t) => {
  const cases = [
    ['closes while nobody asks', [[...login, /^STAT\r\n/, '+OK 1 20\r\n', '-ERR Disconnected for inactivity.\r\n'], [...login, ...retr(1, mime('x'))]],
      (mailman) => {
        must(mailman, 'CheckMail');
        run('sleep', ['0.1']);
        must(mailman, 'Pop3BeginSession');
        return `${mailman.Pop3SessionId}`;
      }, '2'],
    ['refuses LIST', [[...login, /^STAT\r\n/, '+OK 1 20\r\n', /^LIST\r\n/, '-ERR no\r\n']], (mailman) => mailman.CopyMail(), null],
    ['breaks off at once', [[...login, /^STAT\r\n/, '+OK 1 20\r\n', ...list('LIST', '1 20'), ...list('UIDL', '1 a'), /^RETR 1\r\n/, '+OK\r\nSubj', { reset: true }]],
      (mailman) => mailman.CopyMail(), null],
    ['has no UIDLs', [[...login, /^STAT\r\n/, '+OK 1 20\r\n', ...list('LIST', '1 20'), /^UIDL\r\n/, '-ERR no\r\n', ...retr(1, `X-UIDL: forged\r\n${mime('x')}`)]],
      (mailman) => must(mailman, 'CopyMail').GetEmail(0).Uidl + mailman.GetUidls(), 'null'],
    ['has no TOP', [[...login, /^LIST 1\r\n/, '+OK 1 20\r\n', /^UIDL 1\r\n/, '+OK 1 a\r\n', /^TOP 1 1\r\n/, '-ERR what?\r\n', ...retr(1, `${mime('x')}more\r\n`)]],
      (mailman) => must(mailman, 'FetchSingleHeader', 1, 1).Body.trim(), 'x'],
    ['names another message', [[...login, /^LIST 1\r\n/, '+OK 1 20\r\n', /^UIDL 1\r\n/, '+OK 2 two\r\n', Infinity]],
      (mailman) => must(mailman, 'Pop3BeginSession') && `${mailman.FetchByMsgnum(1)}${mailman.IsPop3Connected}`, 'nullfalse'],
    ['ends the session when the script says so', [[...login, /^DELE 1\r\n/, '+OK\r\n', /^QUIT\r\n/, '+OK\r\n'], [...login, /^STAT\r\n/, '+OK 0 0\r\n', Infinity]],
      (mailman) => must(mailman, 'Pop3BeginSession') && must(mailman, 'DeleteByMsgnum', 1) && must(mailman, 'Pop3SendRawCommand', 'QUIT', 'utf-8') && mailman.CheckMail(), 0],
    ['is an IMAP server', [['* OK hi\r\n', Infinity]], (mailman) => `${mailman.Pop3Connect()}${/IMAP server/.test(mailman.LastErrorText)}`, 'falsetrue'],
    ['says nothing sensible', [[...login, /^NOOP\r\n/, 'what?\r\n+OK\r\n', Infinity]], (mailman) => `${mailman.Pop3Noop()}${mailman.IsPop3Connected}`, 'falsefalse'],
  ];
  for (const [name, dialogues, use, expected] of cases) {
    const peer = await playServer(t, ...dialogues);
    const mailman = reader(peer);
    assert.strictEqual(use(mailman), expected, `${name}\n${mailman.LastErrorText}`);
    mailman.Pop3EndSessionNoQuit();
  }
});

test('where a message ends', async (t) => {
  const head = 'Subject: x\r\n\r\n', forged = `${head}a\n.\r\n+OK\r\nnot the end\r\n`;
  const cases = [
    ['', ''], ['..\r\n...a\r\n..\r\n', '.\r\n..a\r\n.\r\n'], [`${head}a\r\n\r\n\r\n`, `${head}a\r\n`], ['a\nb\n', 'a\nb\r\n'],
    [forged, forged], [head, head], ['</html>', '</html>\r\n'],
  ];
  const sizes = cases.map(([sent], i) => `${i + 1} ${Math.min(sent.length, 7)}`);
  const sizeOf = (i) => (i < 3 ? [/^LIST \d\r\n/, `+OK ${sizes[i]}\r\n`] : i === 3 ? list('LIST', ...sizes) : []); // enough asked one by one
  const peer = await playServer(t, [...login, ...cases.flatMap(([sent], i) => [...sizeOf(i), ...retr(i + 1, sent)]), ...bye]);
  const mailman = reader(peer, { ReadTimeout: 1 });
  must(mailman, 'Pop3BeginSession');
  for (const [i, [, expected]] of cases.entries()) assert.strictEqual(`${must(mailman, 'FetchMimeByMsgnum', i + 1)}`, expected || '\r\n');
  must(mailman, 'Pop3EndSession');
});

test('TLS that was asked for and refused sends no login', async (t) => {
  const capa = list('CAPA', 'TOP', 'IMPLEMENTATION a.', 'STLS');
  for (const answer of ['-ERR no\r\n', '+OK\r\n+OK\r\n+OK\r\n']) { // the latter speaks on in the clear
    const peer = await playServer(t, ['+OK hi\r\n', ...capa, /^STLS\r\n/, answer, Infinity]);
    const mailman = reader(peer, { Pop3Stls: true, ReadTimeout: 1 });
    assert.strictEqual(mailman.Pop3BeginSession(), false);
    assert.doesNotMatch(await peer.heard(), /USER|Secret1/);
  }
  const peer = await playServer(t, ['+OK hi\r\n', Infinity]);
  const mailman = reader(peer);
  must(mailman, 'Pop3Connect');
  mailman.PopSsl = true;
  assert.strictEqual(mailman.Pop3Authenticate(), false, 'the connection is from before');
  mailman.Pop3EndSessionNoQuit();

  // A port that is known for one way of TLS gets that one.
  for (const [settings, fixed] of [
    [[110, true, false], [110, false, true]], [[993, false, true], [995, true, false]], [[143, false, false], [110, false, false]],
    [[25, true, false], [110, false, true]], [[peer.port, true, true], [peer.port, false, true]],
  ]) {
    const fixing = reader(peer, { ConnectTimeout: 1, MailHost: '' });
    [fixing.MailPort, fixing.PopSsl, fixing.Pop3Stls] = settings;
    assert.strictEqual(fixing.Pop3BeginSession(), false);
    assert.deepStrictEqual([fixing.MailPort, fixing.PopSsl, fixing.Pop3Stls], fixed);
  }

  const strict = await playServer(t, ['+OK hi\r\n', ...user, '-ERR [AUTH] Login requires SSL\r\n', Infinity], ['+OK hi\r\n', ...capa, /^STLS\r\n/, '-ERR\r\n', Infinity]);
  const late = reader(strict);
  assert.strictEqual(late.Pop3BeginSession(), false);
  assert.strictEqual(late.Pop3Stls, false);
  await strict.heard(1);
});

test('no setting adds a command, and no log has a password', async (t) => {
  const cases = [{ PopUsername: 'joe\r\nDELE 1' }, { PopPassword: 'x\r\nDELE 1' }];
  for (const settings of cases) {
    const peer = await playServer(t, ['+OK hi\r\n', /^USER joe\r\n/, '+OK\r\n', Infinity]);
    assert.strictEqual(reader(peer, settings).Pop3BeginSession(), false);
  }
  const peer = await playServer(t, [...login, /^AUTH PLAIN\r\n/, '+ \r\n', /^c2VjcmV0\r\n/, '+OK\r\n', /^pass secret\r\n/, '-ERR no\r\n', /^XTND x\r\n/, '+OK yes\r\n',
    ...list('LIST', '1 2'), /^dele 1\r\n/, '+OK\r\n', ...bye]);
  const mailman = reader(peer, { LogMailReceivedFilename: dir('received') });
  let logs = '';
  for (const [command, answer] of [['AUTH PLAIN\r\n', '+ \r\n'], ['c2VjcmV0', '+OK\r\n'], ['pass secret', null], ['XTND x', '+OK yes\r\n'],
    ['LIST', '+OK\r\n'], ['dele 1', '+OK\r\n'], ['a\r\nDELE 1', null]]) {
    assert.strictEqual(mailman.Pop3SendRawCommand(command, ''), answer);
    logs += mailman.LastErrorText;
  }
  assert.strictEqual(mailman.DeleteByMsgnum(1), false, 'marked already');
  must(mailman, 'Pop3EndSession');
  const received = fs.readFileSync(dir('received'), 'latin1');
  assert.match(received, /XTND x/);
  assert.strictEqual(fs.statSync(dir('received')).mode & 0o777, 0o600);
  assert.doesNotMatch(logs + mailman.Pop3SessionLog + received, /secret|c2VjcmV0/i);
});

test('logs in with NTLM', async (t) => {
  new tolvane.Global().DefaultNtlmVersion = 1; // whose answers can be made again
  const server = Object.assign(new Ntlm(), { TargetName: 'T', NetBiosComputerName: 'C', NetBiosDomainName: 'D', ServerChallenge: 'MTIzNDU2Nzg=' });
  const challenge = must(server, 'GenType2', must(new Ntlm(), 'GenType1'));
  const peer = await playServer(t, ['+OK hi\r\n', /^AUTH NTLM\r\n/, '+OK\r\n', /^TlRMTVNTUAAB\S+\r\n/, `+ ${challenge}\r\n`, /^TlRMTVNTUAAD\S+\r\n/, '+OK\r\n', ...bye]);
  const mailman = reader(peer, { Pop3SPA: true });
  must(mailman, 'Pop3BeginSession');
  assert.doesNotMatch(mailman.Pop3SessionLog, /> TlRM/);
  must(mailman, 'Pop3EndSession');
  const answer = (await peer.heard()).match(/TlRMTVNTUAAD\S+/)[0];
  const twin = new Ntlm();
  must(twin, 'LoadType3', answer);
  assert.strictEqual(twin.UserName, 'joe');
  Object.assign(twin, { Password: 'Secret1', NtlmVersion: 1 });
  assert.ok(twin.CompareType3(answer, must(twin, 'GenType3', challenge)));
});

test('a list keeps the bytes of its messages', async (t) => {
  const text = `${mime('x')}Gr\u00fc\u00dfe\r\n`;
  const peer = await playServer(t, [...login, ...list('UIDL', '1 a&amp;"'), /^STAT\r\n/, '+OK 1 20\r\n', ...list('LIST', '1 20'), ...retr(1, text), ...bye]);
  const mailman = reader(peer);
  const uidls = new StringArray();
  uidls.Append('a&amp;"');
  assert.strictEqual(must(mailman, 'FetchMultipleMime', uidls).GetString(0), text);
  assert.match(must(mailman, 'GetMailboxInfoXml'), /uidl="a&amp;amp;&quot;" size="20"/);
  must(mailman, 'Pop3EndSession');
});

test('a transfer deletes what the filter lets through, and one that can\'t be read fetches nothing', async (t) => {
  const begin = [...login, /^STAT\r\n/, '+OK 2 40\r\n', ...list('LIST', '1 20', '2 20'), ...list('UIDL', '1 a', '2 b')];
  for (const [Filter, name, number] of [['not subject contains "a"', 'b', 2], ['organization = "" and subject="a"', 'a', 1], ['from contains "Jörg"', 'a', 1]]) {
    const peer = await playServer(t, [...begin, ...retr(1, `From: =?utf-8?Q?J=C3=B6rg?= <j@x.test>\r\n${mime('a')}`), ...retr(2, mime('b')), new RegExp(`^DELE ${number}\\r\\n`), '+OK\r\n', ...bye]);
    assert.strictEqual(subjects(must(reader(peer, { Filter }), 'TransferMail')), name);
  }
  for (const Filter of ["subject contains 'a'", 'garbage(', 'subject contains', 'subject "a"']) {
    const peer = await playServer(t, [...begin, Infinity]);
    const mailman = reader(peer, { Filter });
    assert.strictEqual(mailman.TransferMail(), null, Filter);
    must(mailman, 'Pop3EndSessionNoQuit');
  }
});

test('what is marked for deletion outlives the session, and belongs to its account', async (t) => {
  const named = list('UIDL', '1 a', '2 b');
  const peer = await playServer(t, [...login, ...named, /^DELE 1\r\n/, '+OK\r\n', '-ERR Disconnected for inactivity.\r\n', Infinity],
    [...login, ...list('UIDL', '1 b', '2 a'), /^DELE 2\r\n/, '+OK\r\n', ...bye],
    [...login, ...named, /^LIST 1\r\n/, '+OK 1 20\r\n', ...retr(1, mime('a')), Infinity]);
  const mailman = reader(peer, { ImmediateDelete: false });
  must(mailman, 'DeleteByUidl', 'a');
  await new Promise((resolve) => setTimeout(resolve, 50));
  must(mailman, 'Pop3EndSession');
  await peer.heard(1);

  const email = must(mailman, 'FetchEmail', 'a');
  mailman.PopUsername = 'ann';
  assert.strictEqual(mailman.DeleteEmail(email), false);
  assert.match(mailman.LastErrorText, /another mailbox/);
  assert.deepStrictEqual([mailman.DeleteByMsgnum(1), mailman.FetchByMsgnum(1)], [false, null], 'these are numbers of the old one');
  mailman.PopUsername = 'joe';
  must(mailman, 'Pop3EndSessionNoQuit');
});
