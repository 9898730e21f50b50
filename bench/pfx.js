'use strict';
// Opening PFX files beside Node, which does it with OpenSSL when it makes a TLS context.
const tls = require('node:tls');
const { tolvane, run, must } = require('../test/support');
const { certFile } = require('../test/js/pki/certs');
const { compare } = require('./bench');

const server = ['-in', certFile('server'), '-inkey', certFile('server', 'key')];
for (const [name, options] of [
  ['AES, 2048 rounds', '-iter 2048'],
  ['AES, 600,000 rounds', '-iter 600000'],
  ['3DES, 2048 rounds', '-keypbe PBE-SHA1-3DES -certpbe PBE-SHA1-3DES -macalg sha1'],
]) {
  const pfx = run('openssl', ['pkcs12', '-export', '-password', 'pass:secret', ...server, ...options.split(' ')]);
  compare(`PFX, ${name} / Node`, {},
    () => must(new tolvane.Pfx(), 'LoadPfxBytes', pfx, 'secret'),
    () => tls.createSecureContext({ pfx, passphrase: 'secret' }));
}
