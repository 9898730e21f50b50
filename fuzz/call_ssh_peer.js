'use strict';
// The SSH server for fuzz/call_peers.js: it lets everybody in, has a few files, and copies back what it gets.
const { createPrivateKey } = require('node:crypto');
const { Server, utils } = require('ssh2');
const { data, files } = require('./call_values');

const pick = (list) => list[Math.floor(Math.random() * list.length)];
const { STATUS_CODE } = utils.sftp;
const attributes = (path) => ({ mode: /dir|^\/?$|\.$/.test(path) ? 0o40755 : 0o100644, uid: 0, gid: 0, size: 12, atime: 1e9, mtime: 1e9 });

function serveFiles(sftp) {
  const open = new Map(); // by their handles: files with a content, directories with names
  const give = (id, what) => {
    const handle = Buffer.from(`${open.size}`);
    open.set(`${handle}`, what);
    sftp.handle(id, handle);
  };
  const answers = {
    OPEN: (id) => give(id, data(pick(files))),
    OPENDIR: (id) => give(id, ['a.txt', 'dir', '..', pick(files)]),
    READ(id, handle, offset, length) {
      const part = open.get(`${handle}`).subarray(offset, offset + length);
      return part.length ? sftp.data(id, part) : sftp.status(id, STATUS_CODE.EOF);
    },
    READDIR(id, handle) {
      const names = open.get(`${handle}`).splice(0);
      return names.length ? sftp.name(id, names.map((filename) => ({ filename, longname: filename, attrs: attributes(filename) }))) : sftp.status(id, STATUS_CODE.EOF);
    },
    REALPATH: (id, path) => sftp.name(id, [{ filename: path || '/', longname: '', attrs: {} }]),
    READLINK: (id) => sftp.name(id, [{ filename: 'a.txt', longname: '', attrs: {} }]),
    FSTAT: (id) => sftp.attrs(id, attributes('a.txt')),
  };
  answers.STAT = answers.LSTAT = (id, path) => sftp.attrs(id, attributes(path));
  for (const request of ['WRITE', 'CLOSE', 'FSETSTAT', 'SETSTAT', 'REMOVE', 'MKDIR', 'RMDIR', 'RENAME', 'SYMLINK']) {
    answers[request] = (id) => sftp.status(id, STATUS_CODE.OK);
  }
  for (const request in answers) {
    sftp.on(request, (id, ...args) => {
      try {
        answers[request](id, ...args);
      } catch { // such as a file that is read as a directory
        sftp.status(id, STATUS_CODE.FAILURE);
      }
    });
  }
}

// As scp does it: each line, and the end of a file, is answered with a zero.
function copyFile(stream, isSent) {
  const rest = isSent ? ['C0644 12 a.txt\n', 'Hello world!\0'] : [];
  if (!isSent) stream.write('\0');
  stream.on('data', (bytes) => {
    if (!isSent) stream.write('\0'.repeat(bytes.toString('latin1').match(/\n|\0$/g)?.length || 0));
    else if (rest.length) stream.write(rest.shift());
    else end(stream);
  }).on('end', () => end(stream));
}

function end(stream) {
  stream.exit(0);
  stream.end();
}

function serveSession(accept) {
  const session = accept();
  for (const request of ['pty', 'env', 'window-change', 'signal', 'x11', 'auth-agent']) session.on(request, (agree) => agree?.());
  session.on('shell', (agree) => {
    const stream = agree();
    stream.pipe(stream);
  }).on('exec', (agree, refuse, { command }) => {
    const stream = agree();
    if (/^scp /.test(command)) return copyFile(stream, / -\w*f/.test(command));
    stream.write(data(pick(files)));
    stream.stderr.write('\x1b[31merror\x1b[0m\r\n');
    return end(stream);
  }).on('sftp', (agree) => serveFiles(agree()));
}

const key = createPrivateKey(data('test/data/tls/peer.key')).export({ type: 'pkcs1', format: 'pem' });
module.exports = new Server({ hostKeys: [key] }, (client) => {
  client.on('error', () => {}).on('authentication', (login) => login.accept()).on('session', serveSession).on('tcpip', (accept) => {
    const stream = accept();
    stream.pipe(stream);
  });
});
