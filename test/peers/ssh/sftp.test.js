'use strict';
// Files and directories over SFTP: OpenSSH's server, others, and one that does what no real one does.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { tolvane, must, scratch, run, freePort, serve, lacks } = require('../../support');
const { SFtp, BinData, StringBuilder, QxDateTime } = tolvane;

const skip = lacks('sshd');
const dir = scratch();
fs.chmodSync(dir(), 0o777);
run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', dir('host')]);

async function sshd(t, subsystem = '/usr/lib/openssh/sftp-server', from = 'sshd') {
  const port = freePort();
  const config = dir(`sshd_config${port}`, `Port ${port}
ListenAddress 127.0.0.1
HostKey ${dir('host')}
Subsystem sftp ${subsystem}
UsePAM no
PidFile none
`);
  await serve(t, ['/usr/sbin/sshd', '-D', '-e', '-f', config], { port, from, users: { joe: 'Secret1' }, home: dir() });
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
  const handle = must(sftp, 'OpenDir', 'tree/');
  const listing = must(sftp, 'ReadDir', handle);
  must(sftp, 'CloseHandle', handle);
  assert.strictEqual(listing.OriginalPath, 'tree');
  assert.deepStrictEqual(names(listing), ['a b.bin', 'sub']);
  const file = listing.GetFileObject(names(listing)[0] === listing.GetFilename(0) ? 0 : 1);
  assert.deepStrictEqual([file.Filename, file.FileType, file.Size64, file.IsDirectory], ['a b.bin', 'regular', 3000001, false]);
  assert.strictEqual(listing.GetFileObject(2), null);
});
