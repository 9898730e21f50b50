'use strict';
// SFtp: trees that are synchronised again and again, also after a call that broke off.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const path = require('node:path');
const { builder, tolvane, must, lacks } = require('../../support');
const { dir, startSshd, logIn } = require('./ssh_peer');

const connect = (port) => {
  const sftp = Object.assign(logIn(port, new tolvane.SFtp()), { EnableCompression: false });
  must(sftp, 'InitializeSftp');
  return sftp;
};
const plant = (root, files) => {
  fs.mkdirSync(dir(root), { recursive: true, mode: 0o777 });
  fs.chmodSync(dir(root), 0o777);
  for (const [name, [text, mode, time]] of Object.entries(files)) {
    const file = dir(`${root}/${name}`, text);
    fs.chmodSync(path.dirname(file), 0o777);
    fs.chmodSync(file, mode);
    fs.utimesSync(file, time, time);
  }
  return dir(root);
};
const seen = (root) => Object.fromEntries(fs.readdirSync(root, { recursive: true }).sort().map((name) => {
  const { mode, mtimeMs } = fs.statSync(path.join(root, name));
  return [name, fs.statSync(path.join(root, name)).isFile() ? [fs.readFileSync(path.join(root, name), 'utf8').slice(0, 9), mode & 0o777, Math.floor(mtimeMs / 1000)] : mode & 0o777];
}));

test('both ways keep times, rights and names, and move nothing twice', { skip: lacks('sshd') }, async (t) => {
  const sftp = connect((await startSshd(t)).port);
  const files = { 'id_rsa': ['key', 0o600, 1e9], 'run.sh': ['run', 0o755, 1.1e9], 'deep/Ж b': ['b', 0o644, 1.2e9], 'big': ['x'.repeat(1e5), 0o640, 1.3e9], '.x.unfinished': ['half', 0o644, 1e9] };
  const local = plant('there/from', files);
  fs.mkdirSync(`${local}/.ssh`, { mode: 0o700 });
  fs.writeFileSync(`${local}/.ssh/config`, '', { mode: 0o600 });
  const [remote, back] = [plant('there/to', {}), dir('there/back')];
  process.umask(0o022);
  must(sftp, 'SyncTreeUpload', local, remote, 2, true);
  must(sftp, 'SyncTreeDownload', remote, back, 2, true);
  const expected = seen(local);
  delete expected['.x.unfinished'];
  for (const copy of [seen(remote), seen(back)]) {
    delete copy.deep;
    assert.deepStrictEqual(copy, Object.fromEntries(Object.entries(expected).filter(([name]) => name !== 'deep')));
  }
  must(sftp, 'SyncTreeUpload', back, remote, 5, true);
  assert.strictEqual(sftp.SyncedFiles, '');
  must(sftp, 'SyncTreeDownload', remote, local, 6, true);
  assert.strictEqual(sftp.SyncedFiles, '');
});

test('what breaks off never has the name of the file', { skip: lacks('sshd') }, async (t) => {
  const server = await startSshd(t);
  const big = 'new'.repeat(1e6);
  for (const way of ['Upload', 'Download']) {
    const [from, to] = [plant(`${way}/from`, { big: [big, 0o644, 1.5e9] }), plant(`${way}/to`, {})];
    const sync = (sftp) => sftp[`SyncTree${way}`](from, to, 2, true);
    const sftp = connect(server.port);
    must(sftp, `SyncTree${way}`, plant(`${way}/older`, { big: ['old', 0o644, 1e9] }), to, 0, true);
    sftp.PercentDone = (percent) => percent > 20;
    sftp.HeartbeatMs = 1;
    let numLooks = 0;
    sftp.AbortCheck = () => way === 'Download' && ++numLooks > 3;
    assert.strictEqual(sync(sftp), false, `${way}: ${sftp.LastErrorText}`);
    assert.deepStrictEqual(seen(to).big, ['old', 0o644, 1e9], way);
    must(connect(server.port), `SyncTree${way}`, from, to, 2, true);
    assert.deepStrictEqual([fs.readdirSync(to), fs.readFileSync(`${to}/big`, 'utf8') === big], [['big'], true], way);
  }
});

test('two clients that send the same file at once do not mix it up', { skip: lacks('sshd') }, async (t) => {
  const { port } = await startSshd(t);
  const from = ['a', 'b'].map((text) => plant(`both/${text}`, { big: [text.repeat(4e6), 0o644, 1e9] }));
  const to = plant('both/to', {});
  const scp = () => {
    const client = new tolvane.Scp();
    must(client, 'UseSsh', logIn(port));
    return client;
  };
  const one = scp(); // whose calls run side by side
  for (const make of [connect, scp, () => one]) {
    const clients = from.map(() => make(port));
    for (let i = 0; i < 4; i++) {
      await Promise.all(clients.map((client, k) => new Promise((resolve) => {
        client.SyncTreeUploadAsync(from[k], to, 0, true).Run((task) => resolve(assert.ok(task.GetResultBool(), task.ResultErrorText)));
      })));
      const big = fs.readFileSync(`${to}/big`);
      assert.deepStrictEqual([fs.readdirSync(to), big.length, new Set(big).size], [['big'], 4e6, 1]);
    }
  }

  // What another client still writes is no part of ours.
  const other = connect(port);
  const handle = must(other, 'OpenFile', `${to}/.big.unfinished`, 'writeOnly', 'createNew');
  must(other, 'WriteFileText', handle, 'utf-8', 'half');
  must(connect(port), 'SyncTreeUpload', from[0], to, 0, true);
  must(other, 'WriteFileText', handle, 'utf-8', ' and half');
  assert.ok(fs.readFileSync(`${to}/big`).equals(fs.readFileSync(`${from[0]}/big`)));
});

test('one file that cannot be moved keeps no other back', { skip: lacks('sshd') }, async (t) => {
  const sftp = connect((await startSshd(t)).port);
  const files = { a: ['a', 0o644, 1e9], 'locked/b': ['b', 0o600, 1e9], c: ['c', 0o644, 1e9], 'Ж': ['d', 0o644, 1e9] };
  const remote = plant('some/remote', files);
  fs.chmodSync(`${remote}/locked/b`, 0);
  fs.symlinkSync('nowhere', `${remote}/dangling`);
  assert.strictEqual(sftp.SyncTreeDownload(remote, dir('some/local'), 0, true), false);
  assert.match(sftp.LastErrorText, /notMoved: locked\/b/);
  assert.deepStrictEqual(fs.readdirSync(dir('some/local')).sort(), ['a', 'c', 'locked', 'Ж']);
  sftp.FilenameCharset = 'iso-8859-1';
  assert.strictEqual(sftp.SyncTreeUpload(dir('some/local'), plant('some/to', {}), 0, true), false);
  assert.match(sftp.LastErrorText, /notMoved: Ж/);
  assert.deepStrictEqual(fs.readdirSync(dir('some/to')).sort(), ['a', 'c', 'locked']);
  // A disk that is not mounted asks for no deletion.
  fs.rmdirSync(dir('some/local/locked'));
  fs.symlinkSync('/nowhere/disk', dir('some/local/locked'));
  assert.strictEqual(sftp.SyncTreeDownload(remote, dir('some/local'), 99, true), false);
  assert.deepStrictEqual(fs.readdirSync(`${remote}/locked`), ['b']);
});

test('a file of somebody else that all may write gets the new content', { skip: lacks('sshd') }, async (t) => {
  const sftp = connect((await startSshd(t)).port);
  const remote = plant('shared/remote', { small: ['old', 0o666, 1e9], big: ['old', 0o666, 1e9] });
  const files = { small: ['new', 0o644, 1e9], big: ['new'.repeat(1e4), 0o644, 1e9] };
  must(sftp, 'SyncTreeUpload', plant('shared/local', files), remote, 0, true);
  assert.deepStrictEqual(sftp.SyncedFiles.split('\r\n').sort(), ['big', 'small']);
  for (const [name, [text]] of Object.entries(files)) assert.strictEqual(fs.readFileSync(`${remote}/${name}`, 'utf8'), text);
  // Nor does the beginning of it stay for ever, when a connection was lost.
  must(sftp, 'UploadSb', builder('ne'), `${remote}/.big.unfinished`, 'utf-8', false);
  must(sftp, 'SyncTreeUpload', dir('shared/local'), remote, 0, true);
  assert.deepStrictEqual(fs.readdirSync(remote).sort(), ['big', 'small']);
});
