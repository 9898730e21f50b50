'use strict';
// Ftp2: trees that are synchronised again and again, with servers and files that are no textbook cases.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const path = require('node:path');
const { tolvane, scratch, must, lacks } = require('../../support');
const { start, connect } = require('./servers');

const dir = scratch();
const plant = (root, files, time = 1e9) => {
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    fs.writeFileSync(path.join(root, name), text);
    fs.utimesSync(path.join(root, name), time, time);
  }
  for (const entry of ['', ...fs.readdirSync(root, { recursive: true })]) fs.chmodSync(path.join(root, entry), 0o777);
  return root;
};
const seen = (root) => Object.fromEntries(fs.readdirSync(root, { recursive: true }).sort().filter((name) => fs.statSync(path.join(root, name)).isFile())
  .map((name) => [name, [fs.readFileSync(path.join(root, name), 'utf8').slice(0, 9), Math.floor(fs.statSync(path.join(root, name)).mtimeMs / 1000)]]));

for (const [name, settings] of [['vsftpd', {}], ['vsftpd', { use_localtime: 'YES' }], ['proftpd', {}], ['pureftpd', {}]]) {
  const zone = settings.use_localtime ? 'Asia/Tokyo' : '';
  test(`${name} ${zone}: times stay, so nothing is moved twice, and the newer one wins`, { skip: lacks(name) }, async (t) => {
    const before = process.env.TZ;
    if (zone) process.env.TZ = zone; // of the server
    const server = await start(name, t, settings);
    if (zone) before === undefined ? delete process.env.TZ : process.env.TZ = before;
    const now = Math.floor(Date.now() / 1000);
    const local = plant(dir(`${name}${zone}`), { a: 'one', 'sub/b': 'two', '.hidden': 'h' }, now - 5000);
    const ftp = connect(server, { AutoSyst: false });
    must(ftp, 'SyncRemoteTree', local, 2);
    assert.deepStrictEqual(seen(server.root), seen(local));
    for (const method of ['SyncLocalTree', 'SyncRemoteTree']) {
      must(ftp, method, local, 2);
      assert.strictEqual(ftp.SyncedFiles, '', method);
    }
    plant(server.root, { a: 'newer there', '.hidden': 'newer there' }, now - 1000);
    plant(local, { 'sub/b': 'newer here' }, now - 1000);
    must(ftp, 'SyncLocalTree', local, 2);
    must(ftp, 'SyncRemoteTree', local, 2);
    assert.deepStrictEqual([seen(local).a[0], seen(server.root)], ['newer the', seen(local)]);
    for (const [oldest, files] of [['Tue, 20 Jan 2099 10:00:00 GMT', {}], ['', seen(local)]]) {
      const late = dir(`${name}${zone}-late`);
      ftp.SetOldestDateStr(oldest);
      must(ftp, 'SyncLocalTree', late, 1);
      assert.deepStrictEqual(seen(late), files);
    }
    assert.deepStrictEqual(fs.readdirSync(server.root).filter((file) => file.includes('unfinished')), []);
  });
}

for (const name of ['vsftpd', 'proftpd', 'pureftpd']) {
  test(`${name}: two clients that send the same tree at once lose nothing`, { skip: lacks(name) }, async (t) => {
    const server = await start(name, t);
    const local = plant(dir(`${name}-both`), Object.fromEntries(Array.from({ length: 20 }, (_, i) => [`f${i}`, 'x'.repeat(i * 40000)])));
    const clients = [connect(server), connect(server)];
    must(clients[0], 'PutTree', local);
    for (let i = 0; i < 6; i++) {
      await Promise.all(clients.map((ftp) => new Promise((resolve) => {
        ftp.PutTreeAsync(local).Run((task) => resolve(assert.ok(task.GetResultBool(), task.ResultErrorText)));
      })));
      assert.deepStrictEqual(fs.readdirSync(server.root).sort(), fs.readdirSync(local).sort());
      assert.deepStrictEqual(seen(server.root), seen(local));
    }
  });
}

test('what breaks off never has the name of the file', { skip: lacks('proftpd') }, async (t) => {
  const server = await start('proftpd', t);
  const local = plant(dir('broken'), { big: 'new'.repeat(3e6) });
  const ftp = connect(server);
  must(ftp, 'PutFileFromTextData', 'big', 'old', 'utf-8');
  ftp.PercentDone = (percent) => percent > 20;
  assert.strictEqual(ftp.SyncRemoteTree(local, 0), false);
  assert.strictEqual(seen(server.root).big[0], 'old');
  must(connect(server), 'SyncRemoteTree', local, 0);
  assert.deepStrictEqual([fs.readdirSync(server.root), seen(server.root)], [['big'], seen(local)]);

  fs.writeFileSync(`${local}/big`, 'old');
  const other = connect(server, { HeartbeatMs: 1 });
  let numLooks = 0;
  other.AbortCheck = () => ++numLooks > 2;
  assert.strictEqual(other.SyncLocalTree(local, 0), false);
  assert.strictEqual(fs.readFileSync(`${local}/big`, 'utf8'), 'old');
  must(connect(server), 'SyncLocalTree', local, 0);
  assert.deepStrictEqual([fs.readdirSync(local), seen(local)], [['big'], seen(server.root)]);
});

test('a file is that file in any charset, and links to what is not there ask for nothing', { skip: lacks('proftpd') }, async (t) => {
  const server = await start('proftpd', t);
  const ftp = connect(server);
  fs.writeFileSync(Buffer.concat([Buffer.from(`${server.root}/`), Buffer.from('\xe4.txt', 'latin1')]), 'old');
  const local = plant(dir('charset'), { 'ä.txt': 'new' }, 1.9e9);
  must(ftp, 'SyncRemoteTree', local, 2);
  assert.deepStrictEqual(fs.readdirSync(server.root, 'latin1'), ['\xe4.txt']);
  assert.strictEqual(must(ftp, 'GetRemoteFileTextData', must(ftp, 'GetFilename', 0)), 'new');
  must(ftp, 'RenameRemoteFile', 'ä.txt', 'ü.txt');
  assert.deepStrictEqual(fs.readdirSync(server.root), ['ü.txt']);

  plant(`${server.root}/archive`, { a: 'a' });
  fs.symlinkSync('/nowhere/disk', path.join(local, 'archive'));
  assert.strictEqual(ftp.SyncDeleteRemote(local), false);
  assert.match(ftp.LastErrorText, /notMoved: archive/);
  assert.ok(fs.existsSync(`${server.root}/archive/a`));

  // This server takes the byte FF for the beginning of an order.
  const old = connect(server, { CommandCharset: 'windows-1251', AutoFeat: false });
  for (const file of ['Пя.txt', 'Пяя.txt']) must(old, 'PutFileFromTextData', file, file, 'utf-8');
  must(old, 'DeleteRemoteFile', 'Пяя.txt');
  assert.strictEqual(must(old, 'GetRemoteFileTextData', 'Пя.txt'), 'Пя.txt');
  must(old, 'Disconnect');
  old.AutoFeat = true;
  must(old, 'Connect');
  assert.strictEqual(old.CommandCharset, 'utf-8');
  old.AutoFeat = false;
  must(old, 'Connect');
  assert.strictEqual(old.CommandCharset, 'windows-1251');
});

for (const name of ['vsftpd', 'proftpd']) {
  test(`${name}: a link on the server counts as the file that it leads to`, { skip: lacks(name) }, async (t) => {
    const server = await start(name, t);
    plant(server.root, { 'disk/report': 'old' }, 1e9);
    fs.symlinkSync('disk/report', path.join(server.root, 'report')); // later than both files, and of another size
    const local = plant(dir(`${name}-link`), { report: 'new' }, 1.1e9);
    const ftp = connect(server);
    must(ftp, 'SyncRemoteTree', local, 2);
    assert.strictEqual(seen(server.root)['disk/report'][0], 'new');
    must(ftp, 'SyncRemoteTree', local, 5);
    assert.strictEqual(ftp.SyncedFiles, '');
    fs.symlinkSync('disk', path.join(server.root, 'folder'));
    must(ftp, 'GetDirCount'); // which tells the size and the time of the link
    must(ftp, 'GetLastModifiedTimeByNameStr', 'folder');
    assert.deepStrictEqual([ftp.GetSizeByName('report'), Date.parse(ftp.GetLastModifiedTimeByNameStr('report'))], [3, 1.1e12]);
  });
}

test('what is continued is what was begun', { skip: lacks('proftpd') }, async (t) => {
  const server = await start('proftpd', t);
  const ftp = connect(server);
  const [today, past] = ['today'.repeat(1000), Date.now() / 1000 - 1e5];
  const local = plant(dir('continued'), { report: today, copy: 'yesterday' });
  plant(server.root, { report: 'yesterday', long: 'x'.repeat(3e7) }, past);
  fs.utimesSync(`${local}/report`, new Date(), new Date());
  must(ftp, 'LargeFileUpload', `${local}/report`, 'report', 1000);
  assert.strictEqual(fs.readFileSync(`${server.root}/report`, 'utf8'), today);
  // Nor is the beginning of a file what another one has left under its name, though that came later.
  const older = plant(dir('older'), { past: 'longer ago'.repeat(1000) }, past);
  must(ftp, 'LargeFileUpload', `${older}/past`, 'report', 5000);
  assert.strictEqual(fs.readFileSync(`${server.root}/report`, 'utf8'), 'longer ago'.repeat(1000));

  // What cannot be continued ends the wish to continue, which would else hit a later file.
  for (const [method, ...args] of [['PutTree', older], ['PutFileFromTextData', 'text', 'a', 'utf-8'], ['GetRemoteFileTextData', 'report']]) {
    ftp.RestartNext = true;
    must(ftp, method, ...args);
    assert.strictEqual(ftp.RestartNext, false, method);
  }
  ftp.RestartNext = true;
  assert.deepStrictEqual([ftp.PutFile(dir('missing'), 'a'), ftp.RestartNext], [false, false]);
  ftp.CommandCharset = 'iso-8859-1';
  for (const [method, ...args] of [['PutFile', `${local}/report`, 'Ж'], ['GetFile', 'Ж', `${local}/report`]]) {
    ftp.RestartNext = true;
    assert.deepStrictEqual([ftp[method](...args), ftp.RestartNext], [false, false], method);
  }
  ftp.CommandCharset = 'utf-8';

  // An older copy is no part of the file whose download broke off.
  let numLooks = 0;
  Object.assign(ftp, { HeartbeatMs: 1, AbortCheck: () => ++numLooks > 2 });
  assert.strictEqual(ftp.GetFile('long', `${local}/copy`), false);
  assert.strictEqual(fs.readFileSync(`${local}/copy`, 'utf8'), 'yesterday');
  ftp.AbortCheck = () => {};
  const goOn = (whole) => {
    if (!ftp.IsConnected) must(ftp, 'Connect');
    ftp.RestartNext = true;
    must(ftp, 'GetFile', 'long', `${local}/copy`);
    assert.ok(fs.readFileSync(`${local}/copy`, 'utf8') === whole);
    assert.deepStrictEqual(fs.readdirSync(local).sort(), ['copy', 'report']);
  };
  goOn('x'.repeat(3e7));

  // Nor is what came before the file has changed.
  numLooks = 0;
  ftp.AbortCheck = () => ++numLooks > 2;
  assert.strictEqual(ftp.GetFile('long', `${local}/copy`), false);
  ftp.AbortCheck = () => {};
  plant(server.root, { long: 'y'.repeat(4e7) }, Date.now() / 1000 + 1);
  goOn('y'.repeat(4e7));

  // Nor is it what another file had there, however old that one is.
  numLooks = 0;
  ftp.AbortCheck = () => ++numLooks > 2;
  assert.strictEqual(ftp.GetFile('long', `${local}/copy`), false);
  ftp.AbortCheck = () => {};
  plant(server.root, { long: 'z'.repeat(4e7) }, past);
  goOn('z'.repeat(4e7));
  for (const text of ['first', 'second one', 'third one!']) {
    ftp.RestartNext = true;
    must(ftp, 'PutFile', `${plant(dir('others'), { file: text }, past)}/file`, 'latest');
    assert.strictEqual(fs.readFileSync(`${server.root}/latest`, 'utf8'), text);
  }
});

test('a log that grows meanwhile is continued, too', { skip: lacks('vsftpd') }, async (t) => {
  const server = await start('vsftpd', t);
  const ftp = connect(server, { BandwidthThrottleUp: 4e6 });
  const log = `${plant(dir('log'), { log: 'line\n'.repeat(2e5) })}/log`;
  plant(server.root, { log: 'line\n' });
  ftp.RestartNext = true;
  const task = ftp.PutFileAsync(log, 'log');
  const ended = new Promise((resolve) => task.Run(resolve));
  while (fs.statSync(`${server.root}/log`).size < 100) await new Promise((resolve) => setTimeout(resolve, 1));
  fs.appendFileSync(log, 'last line\n');
  await ended;
  assert.ok(task.GetResultBool(), task.ResultErrorText);
  assert.ok(fs.readFileSync(log).equals(fs.readFileSync(`${server.root}/log`)));
});

test('a folder that the server lists only in part is emptied all the same', { skip: lacks('pureftpd') }, async (t) => {
  const server = await start('pureftpd', t, { '-L': '10:3' });
  const fill = () => plant(server.root, Object.fromEntries(Array.from({ length: 35 }, (_, i) => [`f${i}`, 'x'])));
  fill();
  const ftp = connect(server);
  assert.deepStrictEqual([ftp.GetDirCount(), ftp.DownloadTree(dir('part')), ftp.DeleteMatching('*')], [-1, false, 35]);
  assert.strictEqual(ftp.PutFileFromTextData(' a', 'x', 'utf-8'), false); // it makes "_a" of that
  fill();
  must(ftp, 'DeleteTree');
  assert.deepStrictEqual(fs.readdirSync(server.root), []);
});

test('after a port for TLS the next server may speak in the clear', { skip: lacks('vsftpd') }, async (t) => {
  const server = await start('vsftpd', t);
  const ftp = Object.assign(new tolvane.Ftp2(), { Hostname: '127.0.0.1', Port: 990 });
  assert.deepStrictEqual([ftp.Connect(), ftp.Ssl], [false, true]);
  must(Object.assign(ftp, server.login), 'Connect');
  assert.strictEqual(ftp.Ssl, false);
});
