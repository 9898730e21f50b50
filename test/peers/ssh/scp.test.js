'use strict';
// Files and trees with the "scp" of a real server.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { tolvane, must, scratch, run, freePort, serve, lacks } = require('../../support');
const plantTrees = require('./trees');
const { Scp, Ssh, BinData } = tolvane;

const skip = lacks('sshd');
const dir = scratch();
fs.chmodSync(dir(), 0o777);
run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', dir('host')]);

// With a command, the server runs that instead of what it is asked for.
async function connect(t, forced, settings) {
  const port = freePort();
  const config = dir(`sshd_config${port}`, `Port ${port}
ListenAddress 127.0.0.1
HostKey ${dir('host')}
UsePAM no
PidFile none
${forced ? `ForceCommand ${forced}` : ''}
`);
  const smallDisk = 'mkdir /run/small && mount -t tmpfs -o size=4M,mode=777 tmpfs /run/small && exec "$0" "$@"';
  await serve(t, ['sh', '-c', smallDisk, '/usr/sbin/sshd', '-D', '-e', '-f', config], { port, from: 'sshd', users: { joe: 'Secret1' }, home: dir() });
  const ssh = Object.assign(new Ssh(), { IdleTimeoutMs: 10e3, ...settings });
  must(ssh, 'Connect', '127.0.0.1', port);
  must(ssh, 'AuthenticatePw', 'joe', 'Secret1');
  const scp = new Scp();
  assert.strictEqual(scp.DownloadFile('a', dir('a')), false);
  assert.match(scp.LastErrorText, /Must call UseSsh first/);
  must(scp, 'UseSsh', ssh);
  return scp;
}

test('copies files, whatever their names are', { skip }, async (t) => {
  const scp = await connect(t);
  fs.mkdirSync(dir('names'));
  fs.chmodSync(dir('names'), 0o777);
  const names = ['plain.txt', 'a b', "it's", '$(touch hacked)', '-v', ';x', '*', '"quoted"', 'grün', '`id`', '~'];
  for (const name of names) {
    const content = `${name} `.repeat(20000);
    const local = dir('local', content);
    must(scp, 'UploadFile', local, `names/${name}`);
    assert.strictEqual(fs.readFileSync(dir(`names/${name}`), 'utf8'), content);
    must(scp, 'DownloadFile', `names/${name}`, dir('back'));
    assert.strictEqual(fs.readFileSync(dir('back'), 'utf8'), content);
  }
  assert.deepStrictEqual(fs.readdirSync(dir('names')).sort(), names.slice().sort());
  must(scp, 'UploadString', '-in home', '', 'utf-8');
  assert.strictEqual(must(scp, 'DownloadString', '-in home', 'utf-8'), '');
  must(scp, 'UploadString', '~/names/home', 'x', 'utf-8');
  assert.deepStrictEqual(['names/home', '~/names/home'].map((path) => must(scp, 'DownloadString', path, 'utf-8')), ['x', 'x']);

  scp.UnixPermOverride = 'rwx';
  assert.strictEqual(scp.UnixPermOverride, '');
  scp.UnixPermOverride = '750';
  must(scp, 'UploadBinaryEncoded', 'names/bytes', '00ff0a', 'hex');
  assert.strictEqual(fs.statSync(dir('names/bytes')).mode & 0o777, 0o750);
  const bytes = new BinData();
  bytes.AppendByte(1);
  must(scp, 'DownloadBd', 'names/bytes', bytes);
  assert.strictEqual(bytes.GetEncoded('hex').toLowerCase(), '0100ff0a');

  // A failure leaves what is there, and many of them use up no channels.
  fs.writeFileSync(dir('kept'), 'older copy');
  for (let i = 0; i < 15; i++) assert.strictEqual(scp.DownloadFile('missing', dir('kept')), false);
  assert.match(scp.LastErrorText, /No such file/);
  assert.strictEqual(fs.readFileSync(dir('kept'), 'utf8'), 'older copy');
  assert.strictEqual(scp.DownloadFile('names', dir('kept')), false);
  assert.strictEqual(scp.UploadFile(dir('local'), '/dev/full/'), false);
  assert.strictEqual(scp.UploadFile(dir('local'), 'nowhere/'), false);
  assert.strictEqual(scp.DownloadFile('names/plain.txt', '/dev/full'), false);
  must(scp, 'DownloadFile', 'names/plain.txt', dir('back'));
});

test('a letter whose bytes look like quotes stays in its word', { skip }, async (t) => {
  const scp = await connect(t, '', { ReqExecCharset: 'iso-2022-jp' });
  const name = Buffer.from("\x1b$B';id>x;'\x1b(B");
  fs.writeFileSync(Buffer.concat([Buffer.from(dir('/')), name]), 'kept');
  assert.strictEqual(must(scp, 'DownloadString', new TextDecoder('iso-2022-jp').decode(name), 'utf-8'), 'kept');
  assert.strictEqual(fs.existsSync(dir('x')), false);
});

const modes = {
  Download: { 0: 'missing newer older size', 1: 'missing', 2: 'missing newer', 3: 'newer', 5: 'missing size', 6: 'missing newer size' },
  Upload: { 0: 'missing newer older size', 1: 'missing', 2: 'missing newer', 3: 'newer', 4: 'missing size', 5: 'missing newer size' },
};
test('brings trees into line', { skip }, async (t) => {
  const scp = await connect(t);
  for (const [direction, expectations] of Object.entries(modes)) {
    for (const [mode, expected] of Object.entries(expectations)) {
      const root = `${direction}${mode}`;
      plantTrees(dir, root, direction, 'deep/a b');
      if (direction === 'Upload') must(scp, 'SyncTreeUpload', dir(`${root}/seed`), `${root}/to`, 0, true);
      scp.SyncMustNotMatch = '*.tmp';
      const roots = [`${root}/from`, dir(`${root}/to`)];
      if (direction === 'Upload') roots.splice(0, 2, dir(`${root}/from`), `${root}/to`);
      must(scp, `SyncTree${direction}`, ...roots, +mode, true);
      const moved = fs.readdirSync(dir(`${root}/to/deep/a b`)).filter((name) => fs.readFileSync(dir(`${root}/to/deep/a b/${name}`), 'utf8') === 'new');
      assert.deepStrictEqual(moved.sort(), expected.split(' ').sort(), root);
      assert.deepStrictEqual(scp.SyncedFiles.split('\r\n').sort(), moved.map((name) => `deep/a b/${name}`), root);
      for (const name of moved) assert.strictEqual(fs.statSync(dir(`${root}/to/deep/a b/${name}`)).mtimeMs, 1e12);
    }
  }
  assert.deepStrictEqual([scp.SyncTreeUpload(dir('Upload0/from'), 'Upload0/to', 6, true), scp.SyncTreeDownload('Upload0/to', dir('Upload0/from'), 4, true)], [false, false]);
  scp.SyncMustMatchDir = 'deep;a b'; // which is not what the target is called
  must(scp, 'SyncTreeUpload', dir('Upload1/from'), 'Upload1/to', 1, true);
  assert.strictEqual(scp.SyncedFiles, '');
  must(scp, 'SyncTreeDownload', 'Upload1/to', dir('filtered'), 0, true);
  assert.deepStrictEqual(fs.readdirSync(dir('filtered')), ['deep']);
  scp.SyncMustMatchDir = '';
  assert.strictEqual(scp.SyncTreeUpload(dir('Upload0/from'), 'nowhere', 0, true), false);
  assert.strictEqual(fs.existsSync(dir('nowhere')), false);
  assert.strictEqual(scp.SyncTreeDownload('nowhere', dir('new'), 0, true), false);
  must(scp, 'SyncTreeDownload', 'Upload0/from', dir('flat'), 0, false);
  assert.deepStrictEqual(fs.readdirSync(dir('flat')), []);
});

test('keeps a hostile server inside the folder, and notices one that stops', { skip }, async (t) => {
  const lines = (text) => `printf '${text}'; sleep 1`;
  fs.mkdirSync(dir('inner/most'), { recursive: true });
  let scp = await connect(t, lines('D0755 0 root\\nC0644 2 ../up\\nC0644 2 ..\\nD0755 0 ..\\nC0644 3 good\\nabc\\0E\\n'));
  assert.strictEqual(scp.SyncTreeDownload('any', dir('inner/most'), 0, true), false);
  assert.match(scp.LastErrorText, /notMoved: \.\.\/up/);
  assert.deepStrictEqual([fs.readdirSync(dir('inner')), fs.readdirSync(dir('inner/most'))], [['most'], ['good']]);
  for (const text of ['D0755 0 root\\nC0644 3 cut\\nab', 'D0755 0 root\\nC0644 3 cut\\nabc\\0', 'Welcome\\n', 'C0644 -1 x\\n', 'C0644 x\\n']) {
    scp = await connect(t, `printf '${text}'`);
    assert.strictEqual(scp.SyncTreeDownload('any', dir('inner/most'), 0, true), false, text);
  }
});

test('what cannot be moved keeps nothing else back, and what breaks off has no name', { skip }, async (t) => {
  const scp = await connect(t, '', { ReqExecCharset: 'iso-8859-1' });
  const [local, back] = [dir('left/local'), dir('left/back')];
  fs.mkdirSync(`${local}/deep`, { recursive: true });
  for (const [name, mode] of [['ä b', 0o600], ['run', 0o755], ['Ж', 0o644], ['deep/c', 0o640]]) {
    fs.writeFileSync(`${local}/${name}`, name);
    fs.chmodSync(`${local}/${name}`, mode);
  }
  fs.mkdirSync(dir('left/there'));
  fs.chmodSync(dir('left/there'), 0o777);
  assert.strictEqual(scp.SyncTreeUpload(local, 'left/there', 2, true), false);
  assert.match(scp.LastErrorText, /notMoved: Ж/);
  assert.deepStrictEqual(fs.readdirSync(dir('left/there'), 'latin1').sort(), ['deep', 'run', '\xe4 b']);
  fs.writeFileSync(dir('left/there/locked'), 'x', { mode: 0 });
  assert.strictEqual(scp.SyncTreeDownload('left/there', back, 2, true), false);
  assert.match(scp.LastErrorText, /locked: Permission denied/);
  assert.deepStrictEqual(['ä b', 'run', 'deep/c'].map((name) => [fs.readFileSync(`${back}/${name}`, 'utf8'), fs.statSync(`${back}/${name}`).mode & 0o777]),
    [['ä b', 0o600], ['run', 0o755], ['deep/c', 0o640]]);
  // What nobody may read is not missing.
  must(scp, 'UploadString', 'left/there/hidden', 'kept', 'utf-8');
  fs.chmodSync(dir('left/there/hidden'), 0);
  fs.writeFileSync(`${local}/hidden`, 'new');
  assert.strictEqual(scp.SyncTreeUpload(local, 'left/there', 1, true), false);
  assert.match(scp.LastErrorText, /notMoved: hidden/);
  assert.strictEqual(fs.readFileSync(dir('left/there/hidden'), 'utf8'), 'kept');
  fs.rmSync(`${local}/hidden`);
  must(scp, 'UploadString', 'left\\there\\x.txt', 'x', 'utf-8');
  assert.ok(fs.existsSync(dir('left/there/x.txt')));

  fs.writeFileSync(`${local}/big`, 'new'.repeat(3e6));
  fs.rmSync(`${local}/Ж`);
  must(scp, 'UploadString', 'left/there/big', 'old', 'utf-8');
  scp.PercentDone = (percent) => percent > 20;
  assert.strictEqual(scp.SyncTreeUpload(local, 'left/there', 0, true), false);
  assert.strictEqual(fs.readFileSync(dir('left/there/big'), 'utf8'), 'old');
  scp.PercentDone = () => {};
  const rights = () => fs.statSync(dir('left/there/run')).mode & 0o777;
  fs.chmodSync(dir('left/there/run'), 0o640);
  must(scp, 'SyncTreeUpload', local, 'left/there', 0, true);
  assert.strictEqual(rights(), 0o640); // what is replaced keeps them
  scp.UnixPermOverride = '604';
  must(scp, 'SyncTreeUpload', local, 'left/there', 0, true);
  assert.strictEqual(rights(), 0o604);
  assert.strictEqual(fs.statSync(dir('left/there/big')).size, 9e6);
  assert.deepStrictEqual(fs.readdirSync(dir('left/there')).filter((name) => name.includes('unfinished')), []);

  assert.strictEqual(scp.SyncTreeUpload(local, '/run/small', 0, true), false); // has room for all but one
  assert.deepStrictEqual(scp.SyncedFiles.split('\r\n').sort(), ['deep/c', 'run', 'ä b']);
});

test('two that send to one folder at the same time take nothing from each other', { skip }, async (t) => {
  const scp = await connect(t);
  fs.mkdirSync(dir('both'));
  fs.chmodSync(dir('both'), 0o777);
  const names = (side) => [...Array(50).keys()].map((i) => `${side}${i}`);
  for (const name of [...names('a'), ...names('b')]) dir(`both-${name[0]}/${name}`, name.repeat(10000));
  for (let i = 0; i < 3; i++) {
    const tasks = ['a', 'b'].map((side) => scp.SyncTreeUploadAsync(dir(`both-${side}`), 'both', 0, true));
    await Promise.all(tasks.map((task) => new Promise((resolve) => task.Run(resolve))));
    assert.deepStrictEqual(tasks.map((task) => task.GetResultBool()), [true, true], tasks[1].ResultErrorText);
    assert.deepStrictEqual(fs.readdirSync(dir('both')).sort(), [...names('a'), ...names('b')].sort());
    for (const name of fs.readdirSync(dir('both'))) fs.rmSync(dir(`both/${name}`));
  }
  // A folder that the other one has made since the server looked is there at the second look.
  const server = String.raw`[ "$SSH_ORIGINAL_COMMAND" = sh ] && exit; printf '\0'; while read -r line; do case $line$n in D*x) n=; printf '\0';; D*) n=x; printf '\1scp: d: File exists\n';; *) printf '\0';; esac; done`;
  fs.mkdirSync(dir('one/d'), { recursive: true });
  must(await connect(t, server), 'SyncTreeUpload', dir('one'), 'both', 0, true);
});
