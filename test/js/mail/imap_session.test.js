'use strict';
// Imap as scripts use it until a mailbox is open: connecting, logging in, IDLE, raw commands. The servers play their parts.
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { tolvane, must, dataFile, playServer } = require('../../support');
const { Imap, SecureString } = tolvane;

const pem = Object.fromEntries(['cert', 'key'].map((name, i) => [name, fs.readFileSync(dataFile(`pki/signers/rsa.${['pem', 'key'][i]}`))]));
const finished = (task) => new Promise((resolve) => assert.ok(task.Run(resolve)));
const base64 = (text) => Buffer.from(text).toString('base64');

// One dialogue with a client. Tags are counted from aaab on.
async function session(t, steps, settings = {}, greeting = '* OK hello\r\n') {
  const peer = await playServer(t, [greeting, ...steps]);
  const imap = Object.assign(new Imap(), { Port: peer.port, ReadTimeout: 5, KeepSessionLog: true }, settings);
  return { imap, peer, connected: imap.Connect('127.0.0.1') };
}

test('only the tagged line decides about a login', async (t) => {
  const cram = crypto.createHmac('md5', 'Secret1').update('<1@x>').digest('hex');
  const cases = [
    ['LOGIN', [/^aaab LOGIN "joe" "Secret1"\r\n/, '* OK wait\r\n* CAPABILITY x\r\naaab OK in\r\n'], true],
    ['LOGIN', [/^aaab LOGIN "joe" "Secret1"\r\n/, '* OK wait\r\naaab NO [AUTH] wrong\r\n'], false],
    ['PLAIN', [/^aaab AUTHENTICATE PLAIN\r\n/, '+\r\n', `=${base64('\0joe\0Secret1')}\r\n`, 'aaab OK in\r\n'], true],
    ['PLAIN', [/^aaab AUTHENTICATE PLAIN\r\n/, 'aaab NO never heard of it\r\n'], false],
    ['CRAM-MD5', [/^aaab AUTHENTICATE CRAM-MD5\r\n/, `+ ${base64('<1@x>')}\r\n`, `=${base64(`joe ${cram}`)}\r\n`, '* OK Waiting\r\naaab NO wrong\r\n'], false],
    ['CRAM-MD5', [/^aaab AUTHENTICATE CRAM-MD5\r\n/, `+ ${base64('<1@x>')}\r\n`, `=${base64(`joe ${cram}`)}\r\n`, '* CAPABILITY x\r\naaab OK in\r\n'], true],
    ['xoauth2', [/^aaab AUTHENTICATE XOAUTH2 (\S+)\r\n/, '+ e30=\r\n', /^\r\n/, 'aaab NO token\r\n'], false],
    ['XOAUTH2', [new RegExp(`^aaab AUTHENTICATE XOAUTH2 ${base64('user=joe\x01auth=Bearer Secret1\x01\x01')}\r\n`), 'aaab OK in\r\n'], true],
    ['NTLM', [/^aaab AUTHENTICATE NTLM\r\n/, 'aaab BAD what\r\n'], false],
    ['DIGEST-MD5', [/^aaab AUTHENTICATE DIGEST-MD5\r\n/, `+ ${base64('realm="x",nonce="n",qop="auth",algorithm=md5-sess,charset=utf-8')}\r\n`, /^\S+\r\n/,
      `+ ${base64('rspauth=00000000000000000000000000000000')}\r\n`], false],
  ];
  for (const [method, steps, ok] of cases) {
    const expected = steps.map((step) => (typeof step === 'string' && step.startsWith('=') ? new RegExp(`^${step.slice(1).replace(/[+]/g, '\\+')}`) : step));
    const { imap, peer } = await session(t, [...expected, Infinity], { AuthMethod: method });
    assert.strictEqual(imap.Login('joe', 'Secret1'), ok, `${method}\n${imap.LastErrorText}`);
    assert.deepStrictEqual([imap.IsLoggedIn(), imap.LoggedInUser], [ok, ok ? 'joe' : ''], method);
    assert.match(imap.LastResponse, /^(aaab|\*|\+) /m);
    if (!ok && /^aaab/m.test(imap.LastResponse)) assert.match(imap.LastErrorText, /aaab (NO|BAD) /, `${method}: why`);
    for (const log of [imap.SessionLog, imap.LastErrorText, imap.LastCommand]) assert.doesNotMatch(log, /Secret1|U2VjcmV0|user=joe/, method);
    imap.Disconnect();
    await peer.heard();
  }
});

test('names, passwords and raw commands stay what they are', async (t) => {
  const { imap, peer } = await session(t, [/^aaab LOGIN "jo\\"e" "a\\\\\\"b"\r\n/, 'aaab OK [CAPABILITY IMAP4rev1] in\r\n', /^aaac NOOP\r\n/,
    '* OK [CLOSED] bye\r\naaac NO [TRYCREATE] no\r\n', /^aaad X\0Y\r\n/, 'aaad BAD x\r\n', /^aaae login joe Secret1\r\n/, 'aaae OK\r\n',
    /^aaaf CHECK\r\nx LOGIN a \{7\}\r\nSecret1\r\n/, 'x OK\r\naaaf OK\r\n',
    // A server that refuses a literal would take its lines for commands.
    /^aaag APPEND gone \{9\}\r\n/, 'aaag NO [TRYCREATE] no\r\n', /^aaah APPEND b \{9\}\r\n$/, '+ go\r\n', /^A: 1\r\n\r\n \r\n$/, 'aaah OK\r\n',
    /^aaai APPEND b \{9\+\}\r\nA: 1\r\n\r\n \r\n$/, 'aaai OK\r\n']);
  assert.strictEqual(imap.Login('joe\r\naaax DELETE a', 'Secret1'), false);
  assert.strictEqual(imap.Login('joe', 'Secret1\r\naaax DELETE a'), false);
  const [login, password] = ['jo"e', 'a\\"b'].map((text) => {
    const secure = new SecureString();
    must(secure, 'Append', text);
    return secure;
  });
  const sent = [];
  imap.ProgressInfo = (name, value) => sent.push(`${name} ${value.trim()}`);
  must(imap, 'LoginSecure', login, password);
  assert.strictEqual(imap.LastResponseCode, 'CAPABILITY IMAP4rev1');
  assert.deepStrictEqual(sent, ['ImapCmdSent aaab LOGIN ...', 'ImapCmdResp aaab OK [CAPABILITY IMAP4rev1] in']);
  assert.strictEqual(imap.Noop(), false);
  assert.strictEqual(imap.LastResponseCode, 'TRYCREATE');
  assert.match(`${must(imap, 'SendRawCommandB', ' [replace-nulls]X<NULL>Y ')}`, /^aaad BAD/);
  assert.match(must(imap, 'SendRawCommand', 'login joe Secret1'), /^aaae OK/);
  assert.strictEqual(imap.LastCommand, 'aaae login ...');
  must(imap, 'SendRawCommandC', Buffer.from('[replace-nulls]CHECK\r\nx LOGIN a {7}\r\nSecret1'));
  assert.strictEqual(imap.LastCommand, 'aaaf [replace-nulls]CHECK\r\nx LOGIN ...');
  assert.match(must(imap, 'SendRawCommand', 'APPEND gone {9}\r\nA: 1\r\n\r\n '), /^aaag NO/);
  assert.match(must(imap, 'SendRawCommand', 'APPEND b {9}\r\nA: 1\r\n\r\n '), /aaah OK/);
  assert.match(`${must(imap, 'SendRawCommandC', Buffer.from('APPEND b {9+}\r\nA: 1\r\n\r\n \r\n'))}`, /aaai OK/);
  assert.doesNotMatch(imap.SessionLog + imap.LastErrorText + sent, /Secret1/);
  await peer.heard();
});

test('TLS begins when the server agrees, and nothing from before counts', async (t) => {
  const tls = { tls: { cert: pem.cert, key: pem.key } };
  const secured = await session(t, [/^aaab STARTTLS\r\n/, 'aaab OK go\r\naaac OK forged\r\n', tls, /^aaac LOGIN .*\r\n/, 'aaac NO no\r\n'], { StartTls: true }, '* PREAUTH x\r\n');
  assert.ok(secured.connected, secured.imap.LastErrorText);
  assert.ok(must(secured.imap, 'GetSslServerCert').SubjectCN);
  assert.strictEqual(secured.imap.Login('joe', 'x'), false);
  assert.match(secured.imap.TlsVersion, /^TLS 1/);
  Object.assign(secured.imap, { StartTls: false, Port: (await playServer(t, ['* OK\r\n', Infinity])).port });
  must(secured.imap, 'Connect', '127.0.0.1');
  assert.deepStrictEqual([secured.imap.TlsVersion, secured.imap.TlsCipherSuite], ['', '']);

  const refused = await session(t, [/^aaab STARTTLS\r\n/, 'aaab NO never\r\n', Infinity], { StartTls: true });
  assert.strictEqual(refused.connected, false);
  assert.match(refused.imap.LastErrorText, /STARTTLS refused\./);
  assert.deepStrictEqual([refused.imap.IsConnected(), refused.imap.Login('joe', 'Secret1')], [false, false]);
  assert.doesNotMatch(await refused.peer.heard(), /joe/);

  const plain = await session(t, [Infinity], {}, '* OK [CAPABILITY IMAP4rev1 LOGINDISABLED] x\r\n');
  assert.strictEqual(plain.imap.Login('joe', 'Secret1'), false);
  assert.match(plain.imap.LastErrorText, /no LOGIN without TLS/);
  plain.imap.Disconnect();
  assert.strictEqual(await plain.peer.heard(), '');

  for (const greeting of ['* BYE too many\r\n', '+OK POP3 ready\r\n']) {
    const { connected, imap } = await session(t, [], {}, greeting);
    assert.deepStrictEqual([connected, imap.LastResponse], [false, greeting]);
  }
});

test('AutoFix mends ports, and never takes TLS away', () => {
  const cases = [ // port, Ssl, StartTls; what they become
    [[995, false, true], [993, true, false]], [[110, false, false], [143, false, false]], [[143, true, false], [143, false, true]],
    [[587, false, false], [587, false, false]],
  ];
  for (const [[Port, Ssl, StartTls], fixed] of cases) {
    const imap = Object.assign(new Imap(), { Port, Ssl, StartTls, ConnectTimeout: 1 });
    assert.strictEqual(imap.Connect('127.0.0.1'), false);
    assert.deepStrictEqual([imap.Port, imap.Ssl, imap.StartTls], fixed);
  }
  const imap = Object.assign(new Imap(), { Port: 995, AutoFix: false });
  assert.strictEqual(imap.Connect('127.0.0.1'), false);
  assert.match(imap.LastErrorText, /Port 995 is the POP3 SSL\/TLS port, not IMAP\./);
});

test('a new connection knows nothing of the last one', async (t) => {
  const { imap } = await session(t, [/^aaab LOGIN .*\r\n/, 'aaab OK\r\n', Infinity]);
  must(imap, 'Login', 'joe', 'x');
  imap.Port = (await playServer(t, ['* OK again\r\n', Infinity])).port;
  must(imap, 'Connect', '127.0.0.1');
  assert.deepStrictEqual([imap.IsConnected(), imap.IsLoggedIn(), imap.LoggedInUser, imap.Noop()], [true, false, '', false]);
  assert.match(imap.LastErrorText, /Connected to an IMAP server, but not logged in\./);
  imap.AuthMethod = 'none';
  must(imap, 'Login', '', '');
  assert.ok(imap.IsLoggedIn());
});

test('a session is logged in until it ends, whatever a second login is told', async (t) => {
  const { imap, peer } = await session(t, [/^aaab LOGIN .*\r\n/, 'aaab OK\r\n', /^aaac LOGIN .*\r\n/, 'aaac BAD you are here\r\n', /^aaad NOOP\r\n/, 'aaad OK\r\n']);
  must(imap, 'Login', 'joe', 'x');
  assert.strictEqual(imap.Login('joe', 'x'), false);
  must(imap, 'Noop');
  await peer.heard(); // and then the server hangs up
  while (imap.IsConnected()) await new Promise((resolve) => setTimeout(resolve, 5));
  assert.strictEqual(imap.IsLoggedIn(), false);
});

test('a login that the server has done, or a raw command, counts', async (t) => {
  const ready = await session(t, [/^aaab SELECT .*\r\n/, 'aaab OK\r\n', Infinity], {}, '* PREAUTH joe\r\n');
  must(ready.imap, 'Login', 'joe', 'x');
  must(ready.imap, 'SelectMailbox', 'INBOX');
  const raw = await session(t, [/^aaab login .*\r\n/, 'aaab OK\r\n', /^aaac NOOP\r\n/, 'aaac OK\r\n', Infinity]);
  must(raw.imap, 'SendRawCommand', 'login joe x');
  must(raw.imap, 'Noop');
});

test('a call that waits blocks nobody, and Disconnect ends it', async (t) => {
  const { imap } = await session(t, [Infinity], { ReadTimeout: 60 });
  const task = imap.CapabilityAsync();
  const ended = finished(task);
  while (imap.LastCommand === '') await new Promise((resolve) => setTimeout(resolve, 5));
  assert.ok(imap.IsConnected());
  assert.ok(imap.Disconnect());
  await ended;
  assert.strictEqual(task.GetResultString() || null, null);
  assert.strictEqual(imap.IsConnected(), false);
});

test('a time-out ends the session, so that no call reads an old answer', async (t) => {
  const { imap } = await session(t, [/^aaab CAPABILITY\r\n/, '* CAPABILITY x\r\n', Infinity], { ReadTimeout: 1 });
  assert.strictEqual(imap.Capability(), null);
  assert.deepStrictEqual([imap.IsConnected(), imap.Capability()], [false, null]);
});

test('IdleCheck waits for news, and not for signs of life', async (t) => {
  const { imap } = await session(t, [/^aaab LOGIN .*\r\n/, 'aaab OK\r\n', /^aaac SELECT .*\r\n/, 'aaac OK\r\n', /^aaad IDLE\r\n/, '+ idling\r\n* OK Still here\r\n',
    300, '* 3 EXISTS\r\n* OK Still here\r\n', /^DONE\r\n/, 'aaad OK\r\n']);
  must(imap, 'Login', 'joe', 'x');
  must(imap, 'SelectMailbox', 'INBOX');
  must(imap, 'IdleStart');
  assert.strictEqual(must(imap, 'IdleCheck', 4000), '<idle><exists>3</exists></idle>');
  assert.strictEqual(must(imap, 'IdleCheck', 0), '<idle></idle>');
  const task = imap.IdleCheckAsync(600000), ended = finished(task);
  while (task.Status !== 'running') await new Promise((resolve) => setTimeout(resolve, 5));
  await new Promise((resolve) => setTimeout(resolve, 50));
  must(imap, 'IdleDone');
  await ended;
});

test('settings', () => {
  const imap = new Imap();
  assert.deepStrictEqual([imap.Port, imap.AuthMethod, imap.SearchCharset, imap.SeparatorChar, imap.AppendSeen, imap.AutoFix, imap.AutoDownloadAttachments, imap.ReadTimeout],
    [143, 'LOGIN', 'UTF-8', '.', true, true, true, 60]);
  for (const [name, value, kept] of [['SendBufferSize', 0, 65535], ['SendBufferSize', 299, 300], ['SendBufferSize', 3000001, 3000000],
    ['SearchCharset', ' utf-8 ', 'UTF-8'], ['SeparatorChar', ' ', '.'], ['ReadTimeout', 90, 90]]) {
    imap[name] = value;
    assert.strictEqual(imap[name], kept, name);
  }
  assert.ok(imap.HasCapability('idle', '* CAPABILITY IMAP4rev1 IDLE\r\naaab OK\r\n'));
  assert.ok(!imap.HasCapability('IDL', '* CAPABILITY IMAP4rev1 IDLE\r\naaab OK\r\n'));
});
