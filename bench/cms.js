'use strict';
// Signed and enveloped messages from file to file, beside `openssl cms`. The argument is the size in MB for detached
// signatures. The other rows take a fifth of it, since OpenSSL would need a minute for them.
const { randomBytes } = require('node:crypto');
const { truncateSync } = require('node:fs');
const { scratch, run } = require('../test/support');
const { certFile, keyFile, crypt, signer, sender, recipient } = require('../test/js/pki/signers');
const { compare } = require('./bench');

let bytes = Number(process.argv[2] ?? 300) * 1e6;
const dir = scratch();
const [data, message, out] = [dir('data', randomBytes(bytes)), dir('message'), dir('out')];
const key = ['-inkey', keyFile('rsa')];
const signing = ['-sign', '-md', 'sha256', '-signer', certFile('rsa'), ...key, '-in', data];
const checking = ['-verify', '-noverify', '-in', message];

function row(name, object, method, paths, args) {
  const ours = () => {
    if (!object[method](...paths)) throw new Error(object.LastErrorText);
  };
  const theirs = () => run('openssl', ['cms', '-binary', '-inform', 'DER', '-outform', 'DER', '-out', out, ...args]);
  compare(`${name} / openssl cms`, { bytes, turns: 3 }, ours, theirs);
}

row('sign detached', signer('rsa'), 'CreateP7S', [data, message], signing);
row('verify detached', crypt(), 'VerifyP7S', [data, message], [...checking, '-content', data, '-out', '/dev/null']);
bytes /= 5;
truncateSync(data, bytes);
row('sign opaque', signer('rsa'), 'CreateP7M', [data, message], [...signing, '-nodetach']);
row('verify opaque', crypt(), 'VerifyP7M', [message, out], checking);
row('encrypt', sender(['rsa']), 'QxEncryptFile', [data, message], ['-encrypt', '-aes256', '-in', data, certFile('rsa')]);
row('decrypt', recipient('rsa'), 'QxDecryptFile', [message, out], ['-decrypt', ...key, '-in', message]);
