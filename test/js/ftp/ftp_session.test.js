'use strict';
// Ftp2 with servers that play their parts: late, odd and hostile ones.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { tolvane, scratch, must, dataFile, freePort, playServer, untilWaiting } = require('../../support');
const { Ftp2 } = tolvane;

const dir = scratch();
const pem = Object.fromEntries(['cert', 'key'].map((name, i) => [name, fs.readFileSync(dataFile(`pki/signers/rsa.${['pem', 'key'][i]}`))]));
const login = ['220 hello\r\n', /^USER joe\r\n/, '331 go on\r\n', /^PASS Secret1\r\n/, '230 in\r\n'];
const quiet = { AutoFeat: false, AutoSyst: false, AutoOptsUtf8: false };

// One dialogue with a client, behind the login.
async function session(t, steps, settings = {}) {
  const peer = await playServer(t, [...login, ...steps, Infinity]);
  const ftp = Object.assign(new Ftp2(), quiet, { Hostname: '127.0.0.1', Port: peer.port, Username: 'joe', Password: 'Secret1', ReadTimeout: 5, KeepSessionLog: true }, settings);
  must(ftp, 'Connect');
  return { ftp, peer };
}

// The data connection of a passive transfer, which brings `text`. It listens until somebody has called.
const offers = (text, before = '') => [/^PASV\r\n/, `async (peer) => {
  const server = require('net').createServer((socket) => { socket.on('error', () => {}); socket.end(Buffer.from(${JSON.stringify(text)}, 'latin1')); server.close(); });
  await new Promise((listening) => server.listen(0, '127.0.0.1', listening));
  const port = server.address().port;
  await peer.send('${before}227 (127,0,0,1,' + (port >> 8) + ',' + (port & 255) + ')\\r\\n');
}`];
// A function step travels as its text.
const steps = (...list) => list.flat().map((step) => (typeof step === 'string' && step.startsWith('async (peer)') ? Object.assign(() => {}, { toString: () => step }) : step));

test('no command reads the answer to an earlier one', async (t) => {
  const cases = {
    late: [[/^NOOP\r\n/, 1500, '200 late\r\n'], { ReadTimeout: 1 }],
    malformed: [[/^NOOP\r\n/, 'hello\r\n250 ok\r\n'], {}],
    'too long': [[/^NOOP\r\n/, `200-${'x'.repeat(1.2e6)}\r\n`], {}],
    'closing': [[/^NOOP\r\n/, '421 bye\r\n'], {}],
  };
  for (const [name, [dialogue, settings]] of Object.entries(cases)) {
    const { ftp } = await session(t, dialogue, settings);
    assert.strictEqual(ftp.Noop(), false, name);
    assert.strictEqual(ftp.DeleteRemoteFile('a'), false, name);
    assert.match(ftp.LastErrorText, /Not connected/, name);
    assert.strictEqual(ftp.IsConnected, false);
  }
  // In pieces, after provisional ones, and with one that nobody has asked for.
  const { ftp } = await session(t, [/^NOOP\r\n/, '150 a\r\n12', 20, '0 b\r\n200-c\r\n 200 d\n20', 20, '0 e\r\n', '250 extra\r\n', /^DELE a\r\n/, '550 no\r\n']);
  must(ftp, 'Noop');
  assert.strictEqual(ftp.LastReply, '200-c\r\n 200 d\r\n200 e');
  await new Promise((resolve) => setTimeout(resolve, 100));
  assert.strictEqual(ftp.DeleteRemoteFile('a'), false);
  assert.strictEqual(ftp.LastReply, '550 no');
});

test('an abort ends the wait, and the session', async (t) => {
  const { ftp } = await session(t, [/^NOOP\r\n/]);
  const task = ftp.NoopAsync();
  const ended = new Promise((resolve) => task.Run(resolve));
  await untilWaiting(task);
  assert.strictEqual(ftp.Hostname, '127.0.0.1'); // properties answer meanwhile
  ftp.AbortCurrent = true;
  await ended;
  assert.strictEqual(task.GetResultBool(), false);
  assert.strictEqual(ftp.IsConnected, false);
});

test('a refused login is told apart from a refused connection', async (t) => {
  const peer = await playServer(t, [...login.slice(0, 4), '530 no\r\n', Infinity]);
  const ftp = Object.assign(new Ftp2(), quiet, { Hostname: '127.0.0.1', Username: 'joe', Password: 'Secret1' });
  for (const [port, reached] of [[peer.port, true], [await freePort(), false]]) {
    ftp.Port = port;
    assert.strictEqual(ftp.Connect(), false);
    assert.deepStrictEqual([ftp.ConnectFailReason, ftp.ConnectVerified, ftp.LoginVerified], [7, reached, false]);
  }
});

test('a refused TLS never goes on in the clear', async (t) => {
  const refuses = [
    [['220 hi\r\n', /^AUTH TLS\r\n/, '502 no\r\n', Infinity], { AuthTls: true }],
    [['220 hi\r\n', /^AUTH TLS\r\n/, '502 no\r\n', /^AUTH SSL\r\n/, '502 no\r\n', Infinity], { AuthTls: true, AuthSsl: true }],
    [['220 hi\r\n', /^AUTH TLS\r\n/, '234 go\r\n331 password?\r\n', Infinity], { AuthTls: true, ReadTimeout: 1, IdleTimeoutMs: 1000 }],
  ];
  for (const [dialogue, settings] of refuses) {
    const peer = await playServer(t, dialogue);
    const ftp = Object.assign(new Ftp2(), quiet, { Hostname: 'localhost', Port: peer.port, Username: 'joe', Password: 'Secret1' }, settings);
    assert.strictEqual(ftp.Connect(), false);
    assert.notStrictEqual(ftp.ConnectFailReason, 0);
    assert.doesNotMatch(await peer.heard(), /USER|PASS/);
  }
  // The same for data: the listing isn't even asked for.
  const peer = await playServer(t, ['220 hi\r\n', /^AUTH TLS\r\n/, '234 go\r\n', { tls: pem }, ...login.slice(1), /^PBSZ 0\r\n/, '200 ok\r\n', /^PROT P\r\n/, '534 no\r\n', Infinity]);
  const ftp = Object.assign(new Ftp2(), quiet, { Hostname: '127.0.0.1', Port: peer.port, Username: 'joe', Password: 'Secret1', AuthTls: true });
  must(ftp, 'Connect');
  assert.strictEqual(ftp.GetDirCount(), -1);
  assert.match(ftp.LastErrorText, /refuses the protection/);
  const { ftp: clear } = await session(t, [], { DataProtection: 'private' });
  assert.strictEqual(clear.GetDirCount(), -1);
});

test('no name adds a command, or loses a letter', async (t) => {
  const { ftp, peer } = await session(t, [/^DELE b \r\n/, '250 ok\r\n', /^SITE x\r\n/, '200 ok\r\n']);
  for (const name of ['a\r\nDELE b', 'a\nDELE b', 'a\rb']) {
    assert.strictEqual(ftp.DeleteRemoteFile(name), false);
    assert.strictEqual(ftp.RenameRemoteFile('a', name), false);
    assert.strictEqual(ftp.Quote(`NOOP ${name}`), false);
    assert.strictEqual(ftp.PutFileFromTextData(name, 'x', 'utf-8'), false);
  }
  ftp.CommandCharset = 'iso-8859-1';
  assert.strictEqual(ftp.DeleteRemoteFile('Жa'), false);
  must(ftp, 'DeleteRemoteFile', 'b ');
  must(ftp, 'Site', 'x \r\n');
  ftp.Disconnect();
  assert.deepStrictEqual((await peer.heard()).split('\r\n').slice(2), ['DELE b ', 'SITE x', 'QUIT', '']);
});

test('names from a server stay in the local folder', async (t) => {
  const list = ['../out', '/etc/x', 'a\\..\\b', '..', 'good'].map((name) => `-rw-r--r-- 1 a b 4 Jan  1  2020 ${name}\r\n`).join('');
  const transfer = (command, text) => steps(offers(text), command, '150 here\r\n226 done\r\n');
  const { ftp, peer } = await session(t, [
    /^PWD\r\n/, '257 "/home"\r\n', /^CWD \/home\r\n/, '250 ok\r\n', /^SYST\r\n/, '502 no\r\n', /^TYPE I\r\n/, '200 ok\r\n', ...transfer(/^LIST\r\n/, list),
    /^MDTM good\r\n/, '213 20200101000000\r\n', ...transfer(/^RETR good\r\n/, 'text'),
    /^CWD \/home\r\n/, '250 ok\r\n', ...transfer(/^LIST\r\n/, list), ...transfer(/^RETR good\r\n/, 'text'),
  ]);
  assert.strictEqual(ftp.DownloadTree(dir('in/tree')), false);
  assert.match(ftp.LastErrorText, /Unsafe name in listing/);
  assert.strictEqual(ftp.SyncedFiles, 'good');
  assert.strictEqual(ftp.MGetFiles('*', dir('in/files')), -1);
  assert.deepStrictEqual(fs.readdirSync(dir('in'), { recursive: true }).sort(), ['files', 'files/good', 'tree', 'tree/good']);
  ftp.Disconnect();
  await peer.heard();
});

test('a data connection that breaks off is not the end of a file', async (t) => {
  const type = [/^TYPE I\r\n/, '200 ok\r\n'];
  const retr = (text, announced) => steps(offers(text), /^RETR a\r\n/, `150 a${announced}\r\n226 done\r\n`);
  const { ftp } = await session(t, [...type, ...retr('half', ' (8 bytes)'), ...retr('halfhalf', ' (8 bytes)'), ...retr('half', '')]);
  assert.strictEqual(ftp.GetFile('a', dir('cut')), false);
  assert.match(ftp.LastErrorText, /closed before the whole file/);
  assert.strictEqual(ftp.PartialTransfer, true);
  for (const text of ['halfhalf', 'half']) assert.strictEqual(must(ftp, 'GetRemoteFileTextData', 'a'), text);

  // Nor does it tell whether what is there is the same file, which a transfer that is continued wants to know.
  dir('same', 'here');
  for (const [method, ...args] of [['PutFile', dir('same'), 'a'], ['GetFile', 'a', dir('same')]]) {
    const { ftp: again } = await session(t, [...type, /^SIZE a\r\n/, '213 4\r\n', ...steps(offers('th'), /^RETR a\r\n/, '150 a\r\n426 broken\r\n')]);
    again.RestartNext = true;
    assert.strictEqual(again[method](...args), false, method);
    assert.match(again.LastErrorText, /could not be compared/);
  }

  // The next synchronisation fetches it, whether it goes by what is missing, or by what is newer.
  const line = '-rw-r--r-- 1 a b 8 Jan  1  2020 a\r\n';
  const list = steps(offers(line), /^LIST\r\n/, '150 here\r\n226 done\r\n');
  const home = [/^CWD \/\r\n/, '250 ok\r\n'];
  const start = [/^PWD\r\n/, '257 "/"\r\n', ...home];
  const first = [...start, /^SYST\r\n/, '502 no\r\n', ...type];
  const fetch = (text) => [...list, /^MDTM a\r\n/, '213 20200101000000\r\n', ...retr(text, ' (8 bytes)'), ...home];
  for (const mode of [1, 2]) {
    const { ftp: mirror } = await session(t, [...first, ...fetch('half'), ...start, ...fetch('halfhalf')]);
    const root = dir(`mode${mode}`);
    assert.strictEqual(mirror.SyncLocalTree(root, mode), false);
    assert.match(mirror.LastErrorText, /notMoved: a[^]*Not all of the file/);
    assert.deepStrictEqual(fs.readdirSync(root), []);
    must(mirror, 'SyncLocalTree', root, mode);
    assert.strictEqual(fs.readFileSync(`${root}/a`, 'utf8'), 'halfhalf');
  }

  // Nor is a file up to date when the connection broke off at the question.
  for (const [method, time] of [['SyncRemoteTree', 1.5e9], ['SyncLocalTree', 1.9e9]]) {
    const { ftp: mirror } = await session(t, [...first, ...list, /^MDTM a\r\n/, '421 bye\r\n']);
    fs.utimesSync(dir('asked/a', 'halfhalf'), time, time);
    assert.strictEqual(mirror[method](dir('asked'), 2), false, method);
    assert.match(mirror.LastErrorText, /connection to the FTP server is lost/);
  }
});

test('under TLS the data has to say that it is complete, unless this server never does', async (t) => {
  // The same data connection, under TLS. The other side closes it with or without the message that ends the session.
  const secured = (text, isProper) => steps(offers(text)).map((step) => (typeof step !== 'function' ? step : Object.assign(() => {}, {
    toString: () => `${step}`.replace(/socket\.end\(.*?'latin1'\)\)/, `{
      const secure = new (require('tls').TLSSocket)(socket, { isServer: true, key: ${JSON.stringify(`${pem.key}`)}, cert: ${JSON.stringify(`${pem.cert}`)} });
      secure.on('error', () => {});
      secure.write('${text}', () => { ${isProper ? 'secure' : 'socket'}.end(); });
    }`),
  })));
  const begin = ['220 hi\r\n', /^AUTH TLS\r\n/, '234 go\r\n', { tls: pem }, ...login.slice(1), /^PBSZ 0\r\n/, '200 ok\r\n', /^PROT P\r\n/, '200 ok\r\n', /^TYPE I\r\n/, '200 ok\r\n'];
  const moves = (command) => [command, '150 here\r\n226 done\r\n'];
  const get = (isProper) => [...secured('text', isProper), ...moves(/^RETR a\r\n/)];
  const size = (answer) => [/^SIZE a\r\n/, `${answer}\r\n`];
  const cases = [[[...get(false), ...size('213 4')], true], [[...get(false), ...size('213 8')], false], [[...get(false), ...size('500 no')], true],
    [[...get(true)], true], [[...get(false), ...size('500 no')], false]]; // since it did better before
  const peer = await playServer(t, [...begin, ...cases.flatMap(([dialogue]) => dialogue), Infinity]);
  const ftp = Object.assign(new Ftp2(), quiet, { Hostname: '127.0.0.1', Port: peer.port, Username: 'joe', Password: 'Secret1', AuthTls: true, ReadTimeout: 5 });
  must(ftp, 'Connect');
  for (const [dialogue, isWhole] of cases) {
    ftp.GetRemoteFileTextData('a');
    assert.strictEqual(ftp.LastMethodSuccess, isWhole, `${dialogue.at(-1)} ${ftp.LastErrorText}`);
  }
});

test('half a listing is asked for again, once', async (t) => {
  const names = (text) => steps(offers(text), /^NLST\r\n/, '150 here\r\n226 done\r\n');
  const { ftp } = await session(t, [/^TYPE I\r\n/, '200 ok\r\n', ...names('a\r\nb'), ...names('a\r\nbc\r\n'), ...names('a'), ...names('a'), ...names('a\r\nb')]);
  assert.deepStrictEqual([1, 2, 3].map(() => must(ftp, 'NlstXml', '*')), ['<name>a</name><name>bc</name>', '<name>a</name>', '<name>a</name><name>b</name>'].map((found) => `<nlst>${found}</nlst>`));
});

test('a folder is not empty because nobody can read its listing', async (t) => {
  const list = (text) => steps(offers(text), /^LIST\r\n/, '150 here\r\n226 done\r\n');
  const { ftp } = await session(t, [/^TYPE I\r\n/, '200 ok\r\n', ...list('   2243   04-12-95   13:11  CONFIG.SYS\r\n'), ...list('total 0\r\n')]);
  assert.strictEqual(ftp.GetDirCount(), -1);
  assert.match(ftp.LastErrorText, /unknown form/);
  assert.strictEqual(ftp.GetDirCount(), 0);
});

test('a listing does not fill the memory', async (t) => {
  for (const [bytes, why] of [["Buffer.alloc(1e7, 'a\\n')", /too many lines/], ['Buffer.alloc(2.7e8)', /listing is too large/]]) {
    const [command, offer] = steps(offers('text'));
    const large = Object.assign(() => {}, { toString: () => `${offer}`.replace(`Buffer.from("text", 'latin1')`, bytes) });
    const dialogue = [/^TYPE I\r\n/, '200 ok\r\n', command, large, /^LIST\r\n/, '150 here\r\n226 done\r\n', /^NOOP\r\n/, '200 ok\r\n'];
    const { ftp } = await session(t, dialogue, { ReadTimeout: 60 });
    assert.strictEqual(ftp.GetDirCount(), -1);
    assert.match(ftp.LastErrorText, why);
    must(ftp, 'Noop');
  }
});

test('a small packed file does not fill the memory', async (t) => {
  const [command, offer] = steps(offers('text'));
  const packed = Object.assign(() => {}, { toString: () => `${offer}`.replace(`Buffer.from("text", 'latin1')`, "require('zlib').deflateSync(Buffer.alloc(3e8))") });
  const { ftp } = await session(t, [/^MODE Z\r\n/, '200 ok\r\n', /^TYPE I\r\n/, '200 ok\r\n', command, packed, /^RETR a\r\n/, '150 here\r\n226 done\r\n'], { ReadTimeout: 60 });
  must(ftp, 'SetModeZ');
  assert.strictEqual(ftp.GetRemoteFileBinaryData('a').length, 0);
  assert.match(ftp.LastErrorText, /unpacked data are too large/);
});

test('a server sends nobody to other machines', async (t) => {
  // It names an address of its own network, or one of somebody else. The data comes from the server all the same.
  for (const [settings, address] of [[{}, '8,8,8,8'], [{ PassiveUseHostAddr: false }, '127,0,0,1']]) {
    const [command, offer] = steps(offers('data'));
    const other = Object.assign(() => {}, { toString: () => `${offer}`.replace("'227 (127,0,0,1,", `'227 (${address},`) });
    const { ftp } = await session(t, [/^TYPE I\r\n/, '200 ok\r\n', command, other, /^RETR a\r\n/, '150 x\r\n226 y\r\n'], settings);
    assert.strictEqual(must(ftp, 'GetRemoteFileTextData', 'a'), 'data');
  }
});

test('one-time passwords and accounts', async (t) => {
  // RFC 2289: "This is a test.", seed TeSt, count 0 with MD5.
  const peer = await playServer(t, ['220 hi\r\n', /^USER joe\r\n/, '331 otp-md5 0 TeSt ext\r\n', /^PASS 9E87 6134 D904 99DD\r\n/i, '332 account?\r\n', /^ACCT sales\r\n/, '230 in\r\n', Infinity],
    ['220 hi\r\n', /^USER joe\r\n/, '331 otp-md5 999999999 TeSt\r\n', Infinity]);
  const ftp = Object.assign(new Ftp2(), quiet, { Hostname: '127.0.0.1', Port: peer.port, Username: 'joe', Password: 'This is a test.', Account: 'sales', KeepSessionLog: true });
  must(ftp, 'Connect');
  assert.match(ftp.SessionLog, /PASS \*{4}\r\n[^]*ACCT \*{4}\r\n/);
  assert.strictEqual(ftp.Connect(), false); // a count that would take minutes
});

test('FTP proxies', async (t) => {
  const userPass = (user, pass) => [new RegExp(`^USER ${user}\r\n`), '331 ?\r\n', new RegExp(`^PASS ${pass}\r\n`), '230 ok\r\n'];
  const host = 'ftp.example.com:2121';
  const methods = {
    1: [...userPass('pu', 'pp'), new RegExp(`^SITE ${host}\r\n`), '220 ok\r\n', ...userPass('joe', 'Secret1')],
    2: [...userPass('pu', 'pp'), ...userPass(`joe@${host}`, 'Secret1')],
    3: userPass(`joe@${host}`, 'Secret1'),
    4: [...userPass('pu', 'pp'), new RegExp(`^OPEN ${host}\r\n`), '220 ok\r\n', ...userPass('joe', 'Secret1')],
    5: userPass(`joe@pu@${host}`, 'Secret1@pp'),
    6: [...userPass(`pu@${host}`, 'pp'), ...userPass('joe', 'Secret1')],
    7: [new RegExp(`^USER joe@${host} pu\r\n`), '331 ?\r\n', /^PASS Secret1\r\n/, '332 ?\r\n', /^ACCT pp\r\n/, '230 ok\r\n'],
    8: [new RegExp(`^OPEN ${host}\r\n`), '220 ok\r\n', ...userPass('joe', 'Secret1')],
  };
  const settings = { Hostname: 'ftp.example.com', Port: 2121, Username: 'joe', Password: 'Secret1', ProxyHostname: '127.0.0.1', ProxyUsername: 'pu', ProxyPassword: 'pp', ReadTimeout: 5 };
  for (const [method, dialogue] of Object.entries(methods)) {
    const peer = await playServer(t, ['220 proxy\r\n', ...dialogue, Infinity]);
    const ftp = Object.assign(new Ftp2(), quiet, settings, { ProxyPort: peer.port, ProxyMethod: Number(method) });
    must(ftp, 'Connect');
    assert.strictEqual(ftp.LoginVerified, true);
  }
  const refuses = (user) => ['220 proxy\r\n', new RegExp(`^USER ${user}\r\n`), '530 no\r\n', Infinity];
  const peer = await playServer(t, refuses('joe@.*'), refuses('pu'), ['220 proxy\r\n', ...methods[2], Infinity]);
  const ftp = Object.assign(new Ftp2(), quiet, settings, { ProxyPort: peer.port });
  assert.strictEqual(ftp.DetermineProxyMethod(), 2);
  assert.deepStrictEqual([ftp.ProxyMethod, ftp.IsConnected], [2, true]);
  ftp.ProxyPort = freePort();
  assert.strictEqual(ftp.DetermineProxyMethod(), -1);
});

test('settings are tidied, secrets stay secret', () => {
  const ftp = new Ftp2();
  Object.assign(ftp, { Hostname: ' FTP://Example.com/ ', ProxyHostname: 'http://Proxy/', CommandCharset: ' UTF8', CrlfMode: 9, DataProtection: ' Clear ', ForcePortIpAddress: 'bind-1.2.3.4', ProgressMonSize64: 5e9, Password: 'Secret1' });
  assert.deepStrictEqual([ftp.Hostname, ftp.ProxyHostname, ftp.CommandCharset, ftp.CrlfMode, ftp.DataProtection, ftp.ForcePortIpAddress, ftp.ProgressMonSize, ftp.Password],
    ['example.com', 'proxy', 'utf-8', 0, 'clear', '1.2.3.4', -1, 'Secret1']);
  ftp.DataProtection = 'nonsense';
  assert.deepStrictEqual([ftp.DataProtection, ftp.IdleTimeoutMs, ftp.ReadTimeout, ftp.Username], ['clear', 60000, 60, 'anonymous']);
  assert.deepStrictEqual([ftp.SetOption('microsoft-tls-1.2-workaround'), ftp.SetOption('x')], [true, false]);
  assert.strictEqual(ftp.Noop(), false);
  assert.match(ftp.LastErrorText, /Not connected\./);
});
