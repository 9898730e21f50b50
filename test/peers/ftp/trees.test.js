'use strict';
// Ftp2: directories with all that they hold, against real servers.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const path = require('node:path');
const { scratch, must, lacks } = require('../../support');
const { start, connect } = require('./servers');

const dir = scratch();
// Every server may change what is written here, whoever it runs as.
const write = (root, files) => {
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    fs.writeFileSync(path.join(root, name), text);
  }
  for (const entry of ['', ...fs.readdirSync(root, { recursive: true })]) fs.chmodSync(path.join(root, entry), 0o777);
  return root;
};
const read = (root) => Object.fromEntries(fs.readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  .map((entry) => [path.relative(root, path.join(entry.parentPath, entry.name)), fs.readFileSync(path.join(entry.parentPath, entry.name), 'utf8')]).sort());
const synced = (ftp) => ftp.SyncedFiles.split('\r\n').filter(Boolean).sort();
const old = new Date('2020-01-02T03:04:05Z');

for (const name of ['vsftpd', 'proftpd', 'pureftpd']) {
  test(`${name}: trees go there and back, and are deleted`, { skip: lacks(name) }, async (t) => {
    const server = await start(name, t);
    const files = { '.hidden': 'h', 'a.txt': 'a', 'sub/Ж b.txt': 'b', 'sub/deep/er/c': 'c' };
    const local = write(dir(`${name}-out`), files);
    fs.mkdirSync(path.join(local, 'empty'));
    const ftp = connect(server, { AuthTls: name === 'proftpd' });
    const home = ftp.GetCurrentRemoteDir();
    must(ftp, 'PutTree', local);
    assert.deepStrictEqual([read(server.root), synced(ftp)], [files, Object.keys(files).sort()]);
    assert.ok(fs.existsSync(path.join(server.root, 'empty')));
    must(ftp, 'DownloadTree', dir(`${name}-in`));
    assert.deepStrictEqual(read(dir(`${name}-in`)), files);
    assert.match(must(ftp, 'DirTreeXml'), /<dir name="deep"><dir name="er"><file name="c" size="1" modified="20..-..-..T..:..:..Z"\/><\/dir><\/dir>/);

    // What a link leads to is somebody else's.
    const outside = write(dir(`${name}-outside`), { keep: 'k' });
    fs.symlinkSync(outside, path.join(server.root, 'sub', 'link'));
    must(ftp, 'DeleteTree');
    assert.deepStrictEqual([fs.readdirSync(server.root), read(outside), ftp.GetCurrentRemoteDir()], [[], { keep: 'k' }, home]);
  });

  test(`${name}: only what a mode says is brought into line`, { skip: lacks(name) }, async (t) => {
    const server = await start(name, t);
    const ftp = connect(server);
    const files = { same: '1', 'd/newer': 'new', 'd/bigger': 'bigger', 'd/missing': 'm' };
    const fill = (root, which) => {
      fs.rmSync(root, { recursive: true, force: true });
      write(root, which);
      for (const file of Object.keys(which)) fs.utimesSync(path.join(root, file), old, old);
      return root;
    };
    const expected = {
      up: { 0: ['d/bigger', 'd/missing', 'd/newer', 'same'], 1: ['d/missing'], 2: ['d/missing', 'd/newer'], 3: ['d/newer'], 4: ['d/bigger', 'd/missing'], 5: ['d/bigger', 'd/missing', 'd/newer'] },
      down: { 0: ['d/bigger', 'd/missing', 'd/newer', 'same'], 1: ['d/missing'], 2: ['d/missing', 'd/newer'], 3: ['d/newer'], 5: ['d/bigger', 'd/missing'], 6: ['d/bigger', 'd/missing', 'd/newer'] },
    };
    const remote = path.join(server.root, 'r'), local = dir(`${name}-sync`);
    for (const [way, modes] of Object.entries(expected)) {
      const [from, to] = way === 'up' ? [local, remote] : [remote, local];
      for (const [mode, moved] of Object.entries(modes)) {
        fill(from, files);
        fs.utimesSync(path.join(from, 'd/newer'), new Date(), new Date());
        fill(to, { same: '1', 'd/newer': 'old', 'd/bigger': 'big' });
        must(ftp, 'ChangeRemoteDir', 'r');
        if (way === 'up') {
          must(ftp, 'SyncRemoteTree2', local, Number(mode), true, true);
          assert.deepStrictEqual([ftp.SyncPreview.trim().split('\r\n').sort(), ftp.SyncedFiles], [moved, ''], `preview ${mode}`);
        }
        must(ftp, way === 'up' ? 'SyncRemoteTree' : 'SyncLocalTree', local, Number(mode));
        assert.deepStrictEqual(synced(ftp), moved, `${way} ${mode}`);
        must(ftp, 'ChangeRemoteDir', '..');
      }
    }
    // A second round moves nothing, since the files have the times of the server.
    must(ftp, 'ChangeRemoteDir', 'r');
    must(ftp, 'SyncRemoteTree', local, 5);
    assert.deepStrictEqual(synced(ftp), []);
    assert.strictEqual(ftp.SyncLocalTree(local, 4), false);

    // A mistyped folder deletes nothing.
    for (const wrong of [dir('mistyped'), '', path.join(local, 'same')]) {
      assert.strictEqual(ftp.SyncDeleteRemote(wrong), false);
      assert.strictEqual(ftp.DeleteMatching(''), -1);
    }
    assert.deepStrictEqual([Object.keys(read(remote)).length, fs.existsSync(dir('mistyped'))], [4, false]);
    fs.rmSync(path.join(local, 'd/bigger'));
    fs.rmSync(path.join(local, 'same'));
    ftp.SyncMustNotMatch = 'sa*';
    must(ftp, 'SyncDeleteRemote', local);
    assert.deepStrictEqual(Object.keys(read(remote)), ['d/missing', 'd/newer', 'same']);
  });
}

test('a plan is carried out, and goes on after a break', { skip: lacks('proftpd') }, async (t) => {
  const server = await start('proftpd', t);
  const ftp = connect(server);
  const files = { 'a,b/c,d.txt': '1', 'e\\f': '2' };
  const local = write(dir('plan'), files);
  const plan = must(ftp, 'CreatePlan', local);
  assert.ok(plan.includes(`d,a\\,b\r\np,${local}/e\\f,e\\f\r\n`) || plan.includes('d,a\\,b\r\n'));
  const done = dir('done');
  fs.renameSync(path.join(local, 'e\\f'), dir('away'));
  assert.strictEqual(ftp.PutPlan(plan, done), false);
  fs.renameSync(dir('away'), path.join(local, 'e\\f'));
  must(ftp, 'PutPlan', plan, done);
  assert.deepStrictEqual(read(server.root), files);
  ftp.ClearSessionLog();
  must(ftp, 'PutPlan', plan, done);
  assert.strictEqual(ftp.SessionLog, '');
  // A folder that could not be made is not done.
  const deep = 'd,not yet/deep\r\n';
  assert.strictEqual(ftp.PutPlan(deep, done), false);
  fs.mkdirSync(path.join(server.root, 'not yet'));
  must(ftp, 'PutPlan', deep, done);
  assert.ok(fs.existsSync(path.join(server.root, 'not yet/deep')));
  assert.strictEqual(ftp.PutPlan('c,nowhere\r\nd,x\r\n', ''), false);
  assert.ok(!fs.existsSync(path.join(server.root, 'x')));

  const many = write(dir('many'), { '1.txt': 'one', '2.txt': 'two', '3.bin': 'x' });
  assert.strictEqual(ftp.MPutFiles(`${many}/*.txt`), 2);
  assert.strictEqual(ftp.MGetFiles('?.txt', dir('got')), 2);
  assert.deepStrictEqual(read(dir('got')), { '1.txt': 'one', '2.txt': 'two' });
  assert.strictEqual(ftp.MPutFiles(`${many}/none/*`), -1);
});
