'use strict';
// Ftp2 with vsftpd, ProFTPD and Pure-FTPd: every road for the data, and what each of them does in its own way.
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');
const { tolvane, scratch, must, lacks, freePort, serve } = require('../../support');
const { start, connect } = require('./servers');

const dir = scratch();
const content = crypto.randomBytes(300001);
const names = ['vsftpd', 'proftpd', 'pureftpd'];

for (const name of names) {
  test(`${name}: files pass every road unchanged`, { skip: lacks(name) }, async (t) => {
    const server = await start(name, t);
    const roads = {
      passive: {},
      active: { Passive: false },
      EPSV: { UseEpsv: true },
      'AUTH TLS': { AuthTls: true },
      'AUTH TLS, active': { AuthTls: true, Passive: false },
      'AUTH TLS, data in the clear': { AuthTls: true, DataProtection: 'clear' },
    };
    for (const [road, settings] of Object.entries(roads)) {
      const ftp = connect(server, settings);
      const file = `${road} Жü.bin`;
      must(ftp, 'PutFileFromBinaryData', file, content);
      must(ftp, 'PutFileFromBinaryData', 'empty', Buffer.alloc(0));
      assert.ok(fs.readFileSync(path.join(server.root, file)).equals(content), road);
      assert.ok(must(ftp, 'GetRemoteFileBinaryData', file).equals(content), road);
      assert.deepStrictEqual([ftp.GetSizeByName(file), ftp.GetSizeByName('empty')], [300001, 0]);
      assert.deepStrictEqual([ftp.GetRemoteFileBinaryData('missing').length, ftp.LastMethodSuccess], [0, false]);
      const secured = /PROT P\r\n2/.test(ftp.SessionLog);
      assert.deepStrictEqual([ftp.TlsVersion !== '', secured], [!!settings.AuthTls, !!settings.AuthTls && !settings.DataProtection], road);
      assert.doesNotMatch(ftp.SessionLog + ftp.LastErrorText, /Secret1/);
      must(ftp, 'Disconnect');
    }
  });

  test(`${name}: files by index, dates, renames and deletions`, { skip: lacks(name) }, async (t) => {
    const server = await start(name, t);
    const ftp = connect(server);
    must(ftp, 'CreateRemoteDir', 'sub dir');
    must(ftp, 'PutFileFromTextData', 'a;b.txt', 'one', 'utf-8');
    must(ftp, 'SetRemoteFileDateTimeStr', 'Thu, 02 Jan 2020 03:04:05 GMT', 'a;b.txt');
    fs.symlinkSync('sub dir', path.join(server.root, 'link'));
    const found = {};
    for (let i = 0; i < ftp.GetDirCount(); ++i) {
      found[ftp.GetFilename(i)] = [ftp.GetIsDirectory(i), ftp.GetSize(i)];
    }
    assert.deepStrictEqual(found['a;b.txt'], [false, 3]);
    assert.ok(found['sub dir'][0] && found.link[0]);
    const home = must(ftp, 'GetCurrentRemoteDir');
    assert.match(ftp.GetLastModifiedTimeByNameStr('a;b.txt'), /^Thu, 02 Jan 2020/);
    must(ftp, 'RenameRemoteFile', 'a;b.txt', 'c.txt');
    assert.deepStrictEqual(['*.txt', '*.zip'].map((pattern) => ftp.NlstXml(pattern)), ['<nlst><name>c.txt</name></nlst>', '<nlst></nlst>']);
    Object.assign(ftp, { PreferNlst: true, ListPattern: 'c*' });
    assert.deepStrictEqual([ftp.GetFilename(0), ftp.GetSize(0)], ['c.txt', 3]);
    Object.assign(ftp, { PreferNlst: false, ListPattern: '*' });
    must(ftp, 'ChangeRemoteDir', 'sub dir');
    assert.deepStrictEqual([ftp.GetDirCount(), ftp.GetCurrentRemoteDir(), ftp.NlstXml('*')], [0, path.join(home, 'sub dir'), '<nlst></nlst>']);
    must(ftp, 'ChangeRemoteDir', '..');
    assert.strictEqual(ftp.DeleteMatching('*.txt'), 1);
    must(ftp, 'RemoveRemoteDir', 'sub dir');
    assert.deepStrictEqual(fs.readdirSync(server.root), ['link']);
  });

  test(`${name}: a partial file is continued, both ways`, { skip: lacks(name) }, async (t) => {
    const server = await start(name, t);
    const ftp = connect(server);
    const local = dir(`${name}.bin`, content.subarray(0, 100000));
    fs.writeFileSync(path.join(server.root, 'whole'), content);
    for (let i = 0; i < 2; ++i) { // the second time nothing is missing
      ftp.RestartNext = true;
      must(ftp, 'GetFile', 'whole', local);
      assert.ok(fs.readFileSync(local).equals(content));
      assert.strictEqual(ftp.RestartNext, false);
    }
    const there = path.join(server.root, 'part');
    fs.writeFileSync(there, content.subarray(0, 5));
    fs.chmodSync(there, 0o666);
    ftp.RestartNext = true;
    must(ftp, 'PutFile', local, 'part');
    assert.ok(fs.readFileSync(there).equals(content));
    must(ftp, 'AppendFileFromTextData', 'part', '+', 'utf-8');
    fs.appendFileSync(local, '+ and more');
    fs.utimesSync(local, 1e9, 1e9);
    must(ftp, 'LargeFileUpload', local, 'part', 4);
    assert.ok(fs.readFileSync(there).equals(fs.readFileSync(local)));
    assert.strictEqual(ftp.AsyncBytesSent, 9); // in three pieces
    // A refusal leaves an existing local file alone.
    assert.strictEqual(ftp.GetFile('missing', local), false);
    assert.strictEqual(fs.statSync(local).size, 300011);
  });
}

test('a script may look at the connection while a task uses it', { skip: lacks('vsftpd') }, async (t) => {
  const server = await start('vsftpd', t);
  fs.writeFileSync(path.join(server.root, 'a'), content);
  for (const AuthTls of [false, true]) {
    const ftp = Object.assign(new tolvane.Ftp2(), server.login, { AuthTls, ReadTimeout: 10 });
    for (const make of [() => ftp.ConnectAsync(), () => ftp.GetFileAsync('a', dir('a'))]) {
      const task = make();
      let isOver = false;
      task.Run(() => { isOver = true; });
      for (; !isOver; await new Promise(setImmediate)) ftp.IsConnected || ftp.CheckConnection();
      assert.ok(task.GetResultBool(), task.ResultErrorText);
    }
    assert.deepStrictEqual([ftp.IsConnected, ftp.CheckConnection()], [true, true]);
  }
});

test('vsftpd: implicit TLS', { skip: lacks('vsftpd') }, async (t) => {
  const server = await start('vsftpd', t, { implicit_ssl: 'YES', force_anon_logins_ssl: 'YES', force_anon_data_ssl: 'YES' });
  const ftp = connect(server, { Ssl: true });
  must(ftp, 'PutFileFromBinaryData', 'a', content);
  assert.ok(must(ftp, 'GetRemoteFileBinaryData', 'a').equals(content));
  assert.strictEqual(ftp.GetSslServerCert().SubjectCN, 'localhost');
  assert.strictEqual(ftp.SslServerCertVerified, false);
});

test('the control connection goes back to clear text, and data stays protected', { skip: lacks('proftpd') || lacks('pureftpd') }, async (t) => {
  for (const name of ['proftpd', 'pureftpd']) {
    const ftp = connect(await start(name, t), { AuthTls: true });
    must(ftp, 'ClearControlChannel');
    must(ftp, 'PutFileFromBinaryData', 'a', content);
    must(ftp, 'Noop');
    assert.ok(must(ftp, 'GetRemoteFileBinaryData', 'a').equals(content));
  }
});

test('ProFTPD: compressed data, checksums and text files', { skip: lacks('proftpd') }, async (t) => {
  const server = await start('proftpd', t);
  const ftp = connect(server, { AuthSsl: true, AutoXcrc: true });
  assert.strictEqual(ftp.HasModeZ, true);
  const text = content.toString('hex'); // this server fails with what shrinks much more, whoever sends it
  must(ftp, 'SetModeZ');
  must(ftp, 'PutFileFromTextData', 'a "b" c', text, 'utf-8');
  assert.match(ftp.LastErrorText, /XCRC enabled/);
  must(ftp, 'PutFileFromBinaryData', 'none', Buffer.alloc(0));
  assert.strictEqual(must(ftp, 'GetRemoteFileTextData', 'a "b" c'), text);
  assert.strictEqual(must(ftp, 'GetRemoteFileTextData', 'none'), '');
  assert.strictEqual(ftp.GetDirCount(), 2);
  must(ftp, 'Quote', 'MODE S');
});

test('IPv6, SOCKS and HTTP proxies carry the data too', { skip: lacks('proftpd') || lacks('microsocks') || lacks('tinyproxy') }, async (t) => {
  const overV6 = await start('proftpd', t, { UseIPv6: 'on', DefaultAddress: '::1' });
  overV6.login.Hostname = '::1';
  const server = await start('proftpd', t);
  const [socks, http] = [freePort(), freePort()];
  await serve(t, ['microsocks', '-i', '127.0.0.1', '-p', socks], { port: socks, from: 'microsocks' });
  const config = dir('tinyproxy.conf', `Port ${http}\nListen 127.0.0.1\nTimeout 60\nAllow 127.0.0.1\n`);
  await serve(t, ['tinyproxy', '-d', '-c', config], { port: http, from: 'tinyproxy' });
  const roads = [
    [overV6, {}], [overV6, { Passive: false }],
    [server, { SocksHostname: '127.0.0.1', SocksPort: socks, SocksVersion: 5, Passive: false }],
    [server, { HttpProxyHostname: '127.0.0.1', HttpProxyPort: http }],
  ];
  for (const [peer, settings] of roads) {
    const ftp = connect(peer, { AuthTls: true, ...settings });
    must(ftp, 'PutFileFromBinaryData', 'a', content);
    assert.ok(must(ftp, 'GetRemoteFileBinaryData', 'a').equals(content));
  }
});
