'use strict';
// Files and directories over SFTP: OpenSSH's server, others, and one that does what no real one does.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
process.env.TZ = 'Asia/Kolkata'; // whose local time is not UTC
const { tolvane, must, scratch, run, freePort, serve, lacks } = require('../../support');
const plantTrees = require('./trees');
const { SFtp, Ssh, BinData, StringBuilder } = tolvane;

const skip = lacks('sshd');
const dir = scratch();
fs.chmodSync(dir(), 0o777);
run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', dir('host')]);

const servers = new Map();
async function sshd(t, subsystem = '/usr/lib/openssh/sftp-server', from = 'sshd') {
  const port = freePort();
  const config = dir(`sshd_config${port}`, `Port ${port}
ListenAddress 127.0.0.1
HostKey ${dir('host')}
Subsystem sftp ${subsystem}
UsePAM no
PidFile none
`);
  const server = await serve(t, ['/usr/sbin/sshd', '-D', '-e', '-f', config], { port, from, users: { joe: 'Secret1' }, home: dir() });
  servers.set(port, server);
  return port;
}

function connect(port, settings = {}) {
  const sftp = Object.assign(new SFtp(), { IdleTimeoutMs: 10e3, ...settings });
  must(sftp, 'Connect', '127.0.0.1', port);
  must(sftp, 'AuthenticatePw', 'joe', 'Secret1');
  must(sftp, 'InitializeSftp');
  return sftp;
}

// Bytes that repeat nowhere, so that a part in the wrong place shows.
function sample(size) {
  const bytes = Buffer.alloc(size);
  for (let i = 0; i + 4 <= size; i += 4) bytes.writeUInt32LE(Math.imul(i, 2654435761) >>> 0, i);
  return bytes;
}

const names = (listing) => Array.from({ length: listing.NumFilesAndDirs }, (_, i) => listing.GetFilename(i)).sort();

test('moves files and lists directories', { skip }, async (t) => {
  const sftp = connect(await sshd(t));
  assert.strictEqual(sftp.ProtocolVersion, 3);
  fs.mkdirSync(dir('tree'));
  fs.chmodSync(dir('tree'), 0o777);
  for (const size of [0, 1, 16371, 3000001]) {
    const content = sample(size);
    const local = dir('local.bin', content);
    must(sftp, 'UploadFileByName', 'tree/a b.bin', local);
    assert.strictEqual(sftp.XferByteCount64, size);
    assert.ok(fs.readFileSync(dir('tree/a b.bin')).equals(content), `upload of ${size} bytes`);
    must(sftp, 'DownloadFileByName', 'tree/a b.bin', dir('back.bin'));
    assert.strictEqual(sftp.XferByteCount, size);
    assert.ok(fs.readFileSync(dir('back.bin')).equals(content), `download of ${size} bytes`);
  }
  must(sftp, 'CreateDir', 'tree/sub');
  sftp.ReadDirMustMatch = ' ; '; // no pattern
  const handle = must(sftp, 'OpenDir', 'tree/');
  const listing = must(sftp, 'ReadDir', handle);
  must(sftp, 'CloseHandle', handle);
  assert.strictEqual(listing.OriginalPath, 'tree');
  assert.deepStrictEqual(names(listing), ['a b.bin', 'sub']);
  const file = listing.GetFileObject(names(listing)[0] === listing.GetFilename(0) ? 0 : 1);
  assert.deepStrictEqual([file.Filename, file.FileType, file.Size64, file.IsDirectory], ['a b.bin', 'regular', 3000001, false]);
  assert.strictEqual(listing.GetFileObject(2), null);
});

test('opens handles, reads and writes at positions', { skip }, async (t) => {
  const sftp = connect(await sshd(t));
  fs.writeFileSync(dir('numbers.txt'), '0123456789'.repeat(3));
  fs.chmodSync(dir('numbers.txt'), 0o666);
  let handle = must(sftp, 'OpenFile', 'numbers.txt', 'openExisting', 'readOnly'); // in the wrong order
  assert.strictEqual(must(sftp, 'ReadFileText', handle, 12, 'utf-8'), '012345678901');
  assert.strictEqual(must(sftp, 'ReadFileText32', handle, 5, 2, 'utf-8'), '56');
  assert.deepStrictEqual([sftp.LastReadNumBytes(handle), sftp.Eof(handle)], [12, false]);
  assert.strictEqual(must(sftp, 'ReadFileBytes64s', handle, '-1', 100).toString(), '234567890123456789');
  assert.deepStrictEqual([sftp.LastReadNumBytes(handle), sftp.Eof(handle), sftp.LastReadFailed(handle)], [18, true, false]);
  assert.strictEqual(must(sftp, 'ReadFileBytes', handle, 100).length, 0);
  assert.strictEqual(must(sftp, 'GetFileSize64', handle, false, true), 30);
  assert.strictEqual(sftp.WriteFileText(handle, 'utf-8', 'x'), false); // it is open for reading
  must(sftp, 'CloseHandle', handle);
  assert.deepStrictEqual([sftp.Eof(handle), sftp.ReadFileBytes(handle, 1).length, sftp.AccumulateBytes(handle, 1)], [true, 0, -1]);

  handle = must(sftp, 'OpenFile', 'numbers.txt', 'readWrite', 'openExisting');
  assert.strictEqual(sftp.WriteFileText(handle, 'iso-8859-1', 'Ж'), false); // which that charset lacks
  assert.strictEqual(sftp.WriteFileBytes64s(handle, '5,000', Buffer.from('x')), false);
  assert.deepStrictEqual([sftp.Add64('5000000000', '-1'), sftp.Add64(`${2n ** 63n - 1n}`, '1')], ['4999999999', null]);
  must(sftp, 'WriteFileText', handle, 'utf-8', 'ab'); // the first write appends
  must(sftp, 'WriteFileBytes64', handle, 1, Buffer.from('XY'));
  must(sftp, 'WriteFileText', handle, 'utf-8', 'Z');
  must(sftp, 'Fsync', handle);
  must(sftp, 'CloseHandle', handle);
  assert.strictEqual(fs.readFileSync(dir('numbers.txt'), 'utf8'), '0XYZ456789' + '0123456789'.repeat(2) + 'ab');

  const bytes = new BinData();
  bytes.AppendString('>', 'utf-8');
  must(sftp, 'DownloadBd', 'numbers.txt', bytes);
  assert.strictEqual(bytes.GetString('utf-8').slice(0, 5), '>0XYZ');
  const text = new StringBuilder();
  text.Append('grün');
  must(sftp, 'UploadSb', text, 'latin.txt', 'iso-8859-1', false);
  assert.deepStrictEqual(fs.readFileSync(dir('latin.txt')), Buffer.from('grün', 'latin1'));
  const back = new StringBuilder();
  must(sftp, 'DownloadSb', 'latin.txt', 'iso-8859-1', back);
  assert.strictEqual(back.GetAsString(), 'grün');
});

test('changes names, links, times and rights', { skip }, async (t) => {
  const sftp = Object.assign(connect(await sshd(t)), { UtcMode: true });
  must(sftp, 'UploadBd', new BinData(), 'one');
  must(sftp, 'CreateDir', 'folder');
  must(sftp, 'RenameFileOrDir', 'one', 'folder/two');
  must(sftp, 'SymLink', 'folder/two', 'link');
  must(sftp, 'HardLink', 'folder/two', 'hard');
  assert.strictEqual(must(sftp, 'ReadLink', 'link'), 'folder/two');
  assert.strictEqual(must(sftp, 'RealPath', 'folder/../link', ''), dir('folder/two'));
  assert.deepStrictEqual(['one', 'folder', 'folder/two'].map((path) => sftp.FileExists(path, true)), [0, 2, 1]);
  assert.deepStrictEqual([true, false].map((follow) => sftp.FileExists('link', follow)), [1, 3]);
  must(sftp, 'SetPermissions', 'link', false, 0o640);
  assert.strictEqual(sftp.GetFilePermissions('hard', true, false) & 0o777, 0o640);
  const date = 'Thu, 21 Mar 2019 10:15:00 GMT';
  must(sftp, 'SetLastModifiedTimeStr', 'hard', false, date);
  assert.strictEqual(sftp.SetLastModifiedTimeStr('hard', false, 'Fri, 01 Jan 1960 00:00:00 GMT'), false); // which would come out as 2096
  assert.strictEqual(fs.statSync(dir('hard')).mtimeMs, Date.parse(date));
  assert.strictEqual(must(sftp, 'GetFileLastModifiedStr', 'hard', true, false), date);
  const when = must(sftp, 'GetFileLastModifiedDt', 'hard', true, false);
  assert.strictEqual(when.GetAsUnixTime64(false), Date.parse(date) / 1000);
  const listed = () => {
    const listing = must(sftp, 'ReadDir', must(sftp, 'OpenDir', 'folder'));
    return listing.GetFileObject(names(listing).indexOf('two')).LastModifiedTimeStr;
  };
  const begin = 'Thu, 01 Jan 1970 00:00:00 GMT'; // a time like any other
  must(sftp, 'SetLastModifiedTimeStr', 'hard', false, begin);
  assert.strictEqual(listed(), begin);
  sftp.PreserveDate = true;
  must(sftp, 'DownloadFileByName', 'hard', dir('begin'));
  assert.strictEqual(fs.statSync(dir('begin')).mtimeMs, 0);
  sftp.UtcMode = false;
  assert.notStrictEqual(listed(), begin);
  assert.strictEqual(Date.parse(listed()), 0);
  assert.strictEqual(sftp.SetOwnerAndGroup('hard', false, 'joe', 'joe'), false); // names, in version 3
  const owner = must(sftp, 'GetFileOwner', 'hard', true, false);
  must(sftp, 'SetOwnerAndGroup', 'hard', false, owner, must(sftp, 'GetFileGroup', 'hard', true, false));
  for (const path of ['link', 'hard', 'folder/two']) must(sftp, 'RemoveFile', path);
  must(sftp, 'RemoveDir', 'folder');
  assert.strictEqual(sftp.RemoveDir('folder'), false);
  assert.strictEqual(sftp.GetFileLastModifiedDt('folder', true, false), null);
  assert.strictEqual(sftp.GetFileSize64('folder', true, false), -1);
});

test('resumes, keeps times, and reports what cannot be stored or read', { skip }, async (t) => {
  const sftp = Object.assign(connect(await sshd(t)), { PreserveDate: true });
  const content = sample(200000);
  const local = dir('whole.bin', content);
  fs.utimesSync(local, 1e9, 1e9);
  fs.writeFileSync(dir('part.bin'), content.subarray(0, 70000));
  fs.chmodSync(dir('part.bin'), 0o666);
  must(sftp, 'ResumeUploadFileByName', 'part.bin', local);
  assert.strictEqual(sftp.XferByteCount, 130000);
  assert.ok(fs.readFileSync(dir('part.bin')).equals(content));
  sftp.EnableCache = true; // what is remembered of a link or of a file that is gone does not count
  must(sftp, 'SymLink', 'part.bin', 'part.link');
  assert.deepStrictEqual([false, true].map((follow) => sftp.FileExists('part.link', follow)), [3, 1]);
  assert.strictEqual(sftp.GetFileSize64('part.bin', true, false), content.length);
  must(sftp, 'CloseHandle', must(sftp, 'OpenFile', 'part.bin', 'writeOnly', 'createTruncate'));
  assert.strictEqual(sftp.GetFileSize64('part.bin', true, false), 0);
  must(sftp, 'RemoveFile', 'part.bin');
  must(sftp, 'ResumeUploadFileByName', 'part.bin', local);
  assert.ok(fs.readFileSync(dir('part.bin')).equals(content));
  sftp.EnableCache = false;
  fs.writeFileSync(dir('back.part'), content.subarray(0, 199999));
  must(sftp, 'ResumeDownloadFileByName', 'part.bin', dir('back.part'));
  assert.strictEqual(sftp.XferByteCount, 1);
  assert.ok(fs.readFileSync(dir('back.part')).equals(content));
  must(sftp, 'ResumeDownloadFileByName', 'part.bin', dir('back.part'));
  for (const size of [70000, 200000, 250000]) { // what is there may be another file, such as that of last month
    fs.writeFileSync(dir('back.part'), Buffer.alloc(size, 'old'));
    must(sftp, 'ResumeDownloadFileByName', 'part.bin', dir('back.part'));
    assert.ok(fs.readFileSync(dir('back.part')).equals(content));
    if (size > content.length) continue;
    fs.writeFileSync(dir('part.bin'), Buffer.alloc(size, 'old'));
    must(sftp, 'ResumeUploadFileByName', 'part.bin', local);
    assert.ok(fs.readFileSync(dir('part.bin')).equals(content));
  }
  fs.writeFileSync(dir('emptied.log'), '');
  must(sftp, 'ResumeDownloadFileByName', 'emptied.log', dir('back.part'));
  assert.strictEqual(fs.statSync(dir('back.part')).size, 0);
  must(sftp, 'UploadFileByName', 'dated.bin', local);
  must(sftp, 'DownloadFileByName', 'dated.bin', dir('dated.back'));
  assert.deepStrictEqual(['part.bin', 'dated.bin', 'dated.back'].map((name) => fs.statSync(dir(name)).mtimeMs), [1e12, 1e12, 1e12]);

  must(sftp, 'DownloadFileByName', '/proc/uptime', dir('uptime')); // its size is 0
  assert.match(fs.readFileSync(dir('uptime'), 'latin1'), /^[\d.]+ [\d.]+\n$/);
  assert.strictEqual(sftp.UploadFileByName('/dev/full', local), false);
  assert.strictEqual(sftp.DownloadFileByName('/proc', dir('folder.bin')), false);
  assert.strictEqual(sftp.DownloadFileByName('dated.bin', '/dev/full'), false);
  fs.writeFileSync(dir('kept.txt'), 'older copy');
  assert.strictEqual(sftp.DownloadFileByName('missing', dir('kept.txt')), false);
  assert.strictEqual(fs.readFileSync(dir('kept.txt'), 'utf8'), 'older copy');
  assert.strictEqual(sftp.FileExists('dated.bin', true), 1); // the session goes on
});

// What each mode moves: of files that are missing on the other side, newer there, or of another size.
const syncModes = {
  Download: { 0: 'missing newer older size', 1: 'missing', 2: 'missing newer', 3: 'newer', 5: 'missing size', 6: 'missing newer size', 4: null },
  Upload: { 0: 'missing newer older size', 1: 'missing', 2: 'missing newer', 3: 'newer', 4: 'missing size', 5: 'missing newer size', 6: null },
};
test('brings trees into line', { skip }, async (t) => {
  const sftp = connect(await sshd(t));
  for (const [direction, modes] of Object.entries(syncModes)) {
    for (const [mode, expected] of Object.entries(modes)) {
      const root = `${direction}${mode}`;
      plantTrees(dir, root, direction, 'deep/er');
      if (direction === 'Upload') must(sftp, 'SyncTreeUpload', dir(`${root}/seed`), `${root}/to`, 0, true);
      const roots = [`${root}/from`, dir(`${root}/to`)];
      if (direction === 'Upload') roots.splice(0, 2, dir(`${root}/from`), `${root}/to/`);
      sftp.SyncMustNotMatch = '*.tmp';
      assert.strictEqual(sftp[`SyncTree${direction}`](...roots, +mode, true), expected !== null, `${root}: ${sftp.LastErrorText}`);
      const moved = fs.readdirSync(dir(`${root}/to/deep/er`)).filter((name) => fs.readFileSync(dir(`${root}/to/deep/er/${name}`), 'utf8') === 'new');
      assert.deepStrictEqual(moved.sort(), (expected || '').split(' ').filter(Boolean).sort(), root);
      assert.deepStrictEqual(sftp.SyncedFiles.split('\r\n').filter(Boolean).sort(), moved.map((name) => `deep/er/${name}`), root);
    }
  }
  // Mode 99 removes from the server what is not here, but not for the sake of a folder that is missing.
  assert.strictEqual(sftp.SyncTreeDownload('Download0/from', dir('nowhere'), 99, true), false);
  must(sftp, 'SyncTreeDownload', 'Download0/from', dir('Download1/to'), 99, true);
  assert.deepStrictEqual(fs.readdirSync(dir('Download0/from/deep/er')), ['missing', 'newer', 'older', 'size', 'skipped.tmp']);
  fs.rmSync(dir('Download1/to/deep/er/older'));
  must(sftp, 'SyncTreeDownload', 'Download0/from', dir('Download1/to'), 99, true);
  assert.strictEqual(sftp.SyncedFiles, 'deep/er/older');

  // A file that cannot be read here leaves the one on the server alone.
  fs.chmodSync(dir('locked/a', 'new'), 0);
  fs.chmodSync(dir('kept/a', 'older copy'), 0o666);
  const isRoot = process.geteuid() === 0;
  if (isRoot) process.seteuid(65534);
  try {
    assert.strictEqual(sftp.SyncTreeUpload(dir('locked'), 'kept', 0, true), false);
    sftp.SyncDirectives = 'UploadIgnoreLocalOpenFailures';
    must(sftp, 'SyncTreeUpload', dir('locked'), 'kept', 0, true);
  } finally {
    if (isRoot) process.seteuid(0);
  }
  assert.strictEqual(fs.readFileSync(dir('kept/a'), 'utf8'), 'older copy');
});

test('speaks every version of the protocol', { skip: lacks('gesftpserver') }, async (t) => {
  const content = sample(100000);
  const local = dir('versions.bin', content);
  fs.utimesSync(local, 1e9, 1e9);
  fs.chmodSync(local, 0o750);
  for (const version of [3, 4, 5, 6]) {
    // The server takes the version that it is asked for, so the question is changed on its way.
    const script = dir(`version${version}.sh`, `{
  head -c 9 >/dev/null
  printf '\\0\\0\\0\\5\\1\\0\\0\\0\\${version}'
  exec cat
} | /usr/libexec/gesftpserver`);
    const port = await sshd(t, `sh ${script}`, 'gesftpserver');
    const sftp = connect(port, { ForceV3: false, PreserveDate: true, UtcMode: true });
    assert.strictEqual(sftp.ProtocolVersion, version);
    const folder = `version${version}`;
    must(sftp, 'CreateDir', folder);
    must(sftp, 'UploadFileByName', `${folder}/a`, local);
    must(sftp, 'DownloadFileByName', `${folder}/a`, dir('versions.back'));
    assert.ok(fs.readFileSync(dir('versions.back')).equals(content));
    assert.deepStrictEqual([dir(`${folder}/a`), dir('versions.back')].map((file) => fs.statSync(file).mtimeMs), [1e12, 1e12]);
    assert.strictEqual(fs.statSync(dir(`${folder}/a`)).mode & 0o777, 0o750);
    must(sftp, 'SetPermissions', `${folder}/a`, false, 0o640);
    must(sftp, 'SetLastAccessTimeStr', `${folder}/a`, false, 'Thu, 21 Mar 2019 10:15:00 +0100');
    assert.strictEqual(fs.statSync(dir(`${folder}/a`)).atimeMs, Date.parse('2019-03-21T09:15:00Z'));
    must(sftp, 'SymLink', ...(version < 6 ? ['a', `${folder}/link`].reverse() : ['a', `${folder}/link`])); // as this server has it
    assert.strictEqual(must(sftp, 'ReadLink', `${folder}/link`), 'a');
    must(sftp, 'RenameFileOrDir', `${folder}/link`, `${folder}/b`);
    const handle = must(sftp, 'OpenDir', folder);
    const listing = must(sftp, 'ReadDir', handle);
    assert.deepStrictEqual(names(listing), ['a', 'b']);
    const file = listing.GetFileObject(listing.GetFilename(0) === 'a' ? 0 : 1);
    assert.deepStrictEqual([file.IsRegular, file.Size64, file.Permissions & 0o777], [true, 100000, 0o640]);
    fs.mkdirSync(dir(`${folder}.tree`));
    must(sftp, 'SyncTreeDownload', folder, dir(`${folder}.tree`), 2, true);
    assert.strictEqual(sftp.SyncedFiles, 'a');
    must(sftp, 'SyncTreeUpload', dir(`${folder}.tree`), folder, 2, true);
    assert.strictEqual(sftp.SyncedFiles, '');
    assert.strictEqual(sftp.GetFileSize64(`${folder}/none`, true, false), -1);
  }
});

// Does what its files' names say. It runs in a process of its own.
function oddServer() {
  const number = (n) => Buffer.from([n >>> 24, n >>> 16, n >>> 8, n]);
  const text = (s) => Buffer.concat([number(Buffer.byteLength(s)), Buffer.from(s)]);
  const send = (type, ...parts) => {
    const body = Buffer.concat(parts);
    process.stdout.write(Buffer.concat([number(body.length + 1), Buffer.from([type]), body]));
  };
  const content = Buffer.from(Array.from({ length: 100000 }, (_, i) => (i * 7 + (i >> 8)) & 255));
  const listings = {};
  let numLooks = 0;
  function answer(type, body) {
    if (type === 1) return send(2, number(3));
    const id = body.subarray(0, 4);
    const name = body.subarray(8, 8 + body.readUInt32BE(4)).toString();
    const rest = body.subarray(8 + name.length);
    const status = (code) => send(101, id, number(code), text('as told'), text(''));
    const attributes = (size, mode) => Buffer.concat([number(5), number(0), number(size), number(mode)]);
    if (type === 3 || type === 11) return send(102, id, text(name));
    if (type === 4) return status(name === 'quota' ? 15 : 0);
    if (type === 7 && name.includes('new')) return status(2);
    if (type === 7 && name === 'unclear/there' && ++numLooks === 1) return status(4);
    if (type === 14) return status(0), status(0);
    if (type === 6) return status(name === 'full' && rest.readUInt32BE(4) > 50000 ? 4 : 0);
    if (type === 7 || type === 8 || type === 17) return send(105, id, name === 'short' ? number(0) : attributes(name === 'grown' ? 50000 : content.length, 0o100644));
    if (type === 12 && name === 'endless') return send(104, id, number(1), text('x'.repeat(3e6)), text(''), number(0));
    if (type === 12) {
      if (listings[name]) return status(1);
      listings[name] = true;
      const names = ['..', '../up', 'a/b', 'a\\b', '', '/tmp/x', 'good'];
      return send(104, id, number(names.length), ...names.flatMap((n) => [text(n), text(n), attributes(content.length, 0o100644)]));
    }
    if (type === 13) return name === 'late' ? setTimeout(status, 700, 0) : status(2);
    if (type !== 5) return status(8);
    const offset = rest.readUInt32BE(4);
    const length = Math.min(rest.readUInt32BE(8), name === 'short' ? 1000 : Infinity);
    if (name === 'disorder' && offset === 0) return setTimeout(send, 100, 103, id, text2(content.subarray(0, length)));
    if (name === 'fails' && offset > 50000) return status(4);
    if (offset >= (name === 'shrinks' ? 60000 : content.length)) return status(1);
    return send(103, id, text2(content.subarray(offset, offset + length)));
  }
  const text2 = (bytes) => Buffer.concat([number(bytes.length), bytes]);
  let pending = Buffer.alloc(0);
  process.stdin.on('data', (data) => {
    pending = Buffer.concat([pending, data]);
    while (pending.length >= 4 && pending.length >= 4 + pending.readUInt32BE(0)) {
      const end = 4 + pending.readUInt32BE(0);
      answer(pending[4], pending.subarray(5, end));
      pending = pending.subarray(end);
    }
  });
}

test('survives a server that breaks its word', { skip }, async (t) => {
  const port = await sshd(t, `${process.execPath} ${dir('odd.js', `(${oddServer})()`)}`);
  const sftp = connect(port);
  const content = Buffer.from(Array.from({ length: 100000 }, (_, i) => (i * 7 + (i >> 8)) & 255));
  const local = dir('odd.bin', content);
  // Short answers, and a size that nobody tells; answers in another order; a file that has grown since it told its size.
  for (const name of ['short', 'disorder', 'grown']) {
    must(sftp, 'DownloadFileByName', name, dir('short.bin'));
    assert.ok(fs.readFileSync(dir('short.bin')).equals(content), name);
  }
  for (const name of ['fails', 'shrinks']) assert.strictEqual(sftp.DownloadFileByName(name, dir('bad.bin')), false, name);
  for (const name of ['full', 'quota']) assert.strictEqual(sftp.UploadFileByName(name, local), false, name);
  must(sftp, 'UploadFileByName', 'good', local);
  // What can't be read may be another file, so nothing is added to it.
  for (const way of ['Upload', 'Download']) {
    assert.strictEqual(sftp[`Resume${way}FileByName`]('fails', local), false, way);
    assert.match(sftp.LastErrorText, /could not be compared/);
  }
  const handle = must(sftp, 'OpenFile', 'fails', 'readOnly', 'openExisting');
  const bytes = new BinData();
  assert.strictEqual(sftp.ReadFileBd(handle, 100000, bytes), false); // the next read goes on behind what has come
  assert.ok(bytes.NumBytes > 0 && bytes.NumBytes === sftp.LastReadNumBytes(handle));

  const endless = must(sftp, 'OpenDir', 'endless');
  assert.strictEqual(sftp.ReadDir(endless), null);
  assert.match(sftp.LastErrorText, /listing is too large/);

  // An answer that comes too late is not that to a later question.
  sftp.IdleTimeoutMs = 300;
  assert.strictEqual(sftp.RemoveFile('late'), false);
  sftp.IdleTimeoutMs = 5000;
  assert.strictEqual(sftp.RemoveFile('other'), false);
  assert.strictEqual(sftp.FileExists('good', true), 1);
  must(sftp, 'CreateDir', 'answered twice');
  assert.strictEqual(sftp.RemoveFile('other'), false);

  // A file that the server fails to find once is not missing; and there are servers that set no times.
  for (const name of ['there', 'new']) dir(`unclear/${name}`, name);
  must(sftp, 'SyncTreeUpload', dir('unclear'), 'unclear', 1, true);
  assert.strictEqual(sftp.SyncedFiles, 'new');

  fs.mkdirSync(dir('inner/most'), { recursive: true });
  assert.strictEqual(sftp.SyncTreeDownload('any', dir('inner/most'), 0, true), false);
  assert.match(sftp.LastErrorText, /notMoved: a\/b/);
  assert.deepStrictEqual([fs.readdirSync(dir('inner')), fs.readdirSync(dir('inner/most'))], [['most'], ['good']]);
});

test('refuses a login script that prints, and starts anew after an end or an abort', { skip }, async (t) => {
  const port = await sshd(t, 'echo Welcome; exec /usr/lib/openssh/sftp-server');
  const sftp = Object.assign(new SFtp(), { IdleTimeoutMs: 20e3 });
  assert.strictEqual(sftp.DownloadFileByName('a', dir('a')), false);
  assert.match(sftp.LastErrorText, /Must first connect to the SSH server/);
  must(sftp, 'Connect', 'sftp://127.0.0.1', port);
  assert.strictEqual(sftp.InitializeSftp(), false);
  assert.match(sftp.LastErrorText, /Not yet authenticated/);
  assert.strictEqual(sftp.AuthenticatePw('joe', 'wrong'), false);
  assert.strictEqual(sftp.AuthFailReason, 5);
  must(sftp, 'AuthenticatePw', 'joe', 'Secret1');
  assert.strictEqual(sftp.InitializeSftp(), false);
  assert.match(sftp.LastErrorText, /Welcome/);

  const other = await sshd(t);
  const outer = new Ssh();
  assert.strictEqual(sftp.ConnectThroughSsh(outer, '127.0.0.1', other), false);
  must(outer, 'Connect', '127.0.0.1', port);
  must(outer, 'AuthenticatePw', 'joe', 'Secret1');
  const inner = new SFtp();
  must(inner, 'ConnectThroughSsh', outer, '127.0.0.1', other);
  assert.match(inner.ServerIdentifier, /^SSH-2.0-OpenSSH/);
  must(sftp, 'ConnectThroughSsh', outer, '127.0.0.1', other);
  must(sftp, 'AuthenticatePw', 'joe', 'Secret1');
  must(sftp, 'InitializeSftp');
  assert.strictEqual(sftp.InitializeSftp(), false);

  const big = dir('big.bin', sample(20e6));
  sftp.PercentDone = (percent) => percent > 20;
  assert.strictEqual(sftp.UploadFileByName('big.up', big), false);
  assert.strictEqual(sftp.IsConnected, false);
  sftp.PercentDone = () => {};
  must(sftp, 'Connect', '127.0.0.1', other);
  must(sftp, 'AuthenticatePw', 'joe', 'Secret1');
  must(sftp, 'InitializeSftp');
  const task = sftp.DownloadFileByNameAsync('big.bin', dir('big.back'));
  await new Promise((resolve) => assert.ok(task.Run(resolve)));
  assert.strictEqual(task.GetResultBool(), true, task.ResultErrorText);
  assert.ok(fs.readFileSync(dir('big.back')).equals(fs.readFileSync(big)));
  sftp.KeepSessionLog = true;
  sftp.PercentDone = (percent) => percent > 20;
  assert.strictEqual(sftp.DownloadFileByName('big.bin', dir('big.back')), false);
  sftp.PercentDone = () => {};
  assert.strictEqual(sftp.FileExists('big.bin', true), 1); // the session goes on
  assert.match(sftp.SessionLog, /SSH_FXP_CLOSE/);
  sftp.Disconnect();
  assert.deepStrictEqual([sftp.IsConnected, sftp.FileExists('big.bin', true)], [false, -1]);
});

test('a cut connection fails the call, and other threads can end it', { skip }, async (t) => {
  const content = sample(8e6);
  fs.writeFileSync(dir('slow.bin'), content);
  const port = await sshd(t);
  const begin = async (sftp) => {
    const received = () => fs.statSync(dir('.slow.back.unfinished'), { throwIfNoEntry: false })?.size || 0;
    dir('slow.back', 'older copy');
    sftp.BandwidthThrottleDown = 2e6;
    const task = sftp.DownloadFileByNameAsync('slow.bin', dir('slow.back'));
    const ended = new Promise((resolve) => assert.ok(task.Run(resolve)));
    while (received() < 1e5) await new Promise((resolve) => setTimeout(resolve, 10));
    return async () => {
      await ended;
      assert.strictEqual(task.GetResultBool(), false);
      assert.ok(received() < content.length);
      assert.strictEqual(fs.readFileSync(dir('slow.back'), 'utf8'), 'older copy');
    };
  };
  let sftp = connect(port);
  let failed = await begin(sftp);
  sftp.AbortCurrent = true;
  await failed();
  sftp.BandwidthThrottleDown = 0;
  sftp.InitializeSftp(); // the session has ended if the abort came while a request was being sent
  must(sftp, 'ResumeDownloadFileByName', 'slow.bin', dir('slow.back'));
  assert.ok(fs.readFileSync(dir('slow.back')).equals(content));

  failed = await begin(sftp);
  sftp.Disconnect();
  await failed();
  assert.strictEqual(sftp.IsConnected, false);

  // A progress function may do so, and ask something afterwards.
  sftp = connect(port, { PercentDone: (percent) => { if (percent > 20) sftp.Disconnect(), sftp.FileExists('slow.bin', true); } });
  assert.strictEqual(sftp.DownloadFileByName('slow.bin', dir('ended.back')), false);
  assert.strictEqual(sftp.IsConnected, false);

  sftp = connect(port);
  failed = await begin(sftp);
  await servers.get(port).stop();
  await failed();
  assert.strictEqual(sftp.FileExists('slow.bin', true), -1);
  assert.match(sftp.LastErrorText, /Must first connect/);
});
