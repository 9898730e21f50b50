'use strict';
// Key files in both directions between SshKey on one side, and ssh-keygen and puttygen on the other.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must, newKey } = require('../../support');

const dir = scratch();
const PASSWORD = 'secret';
fs.writeFileSync(dir('password'), PASSWORD);
fs.writeFileSync(dir('none'), '');

// The key of a private or public file as ssh-keygen sees it: type and blob.
const publicHalf = (text, password = '') => {
  fs.writeFileSync(dir('theirs'), text, { mode: 0o600 });
  return `${run('ssh-keygen', ['-y', '-P', password, '-f', dir('theirs')])}`.split(' ', 2).join(' ').trim();
};
const blobOf = (line) => line.split(' ', 2).join(' ').trim();
const read = (name) => fs.readFileSync(dir(name), 'utf8');

function load(method, text, password = PASSWORD) {
  const key = new tolvane.SshKey();
  key.Password = password;
  must(key, method, text);
  return key;
}

for (const [type, ...options] of [['rsa', '-b', '2048'], ['dsa'], ['ecdsa', '-b', '384'], ['ed25519']]) {
  test(`files of ${type} keys`, () => {
    const name = `id_${type}`;
    run('ssh-keygen', ['-q', '-t', type, ...options, '-N', PASSWORD, '-C', 'my comment', '-f', dir(name)]);
    const line = read(`${name}.pub`).trim(), expected = blobOf(line);

    const key = load('FromOpenSshPrivateKey', read(name));
    assert.deepStrictEqual([key.IsRsaKey, key.IsDsaKey, key.IsPrivateKey, key.Comment],
      [type === 'rsa', type === 'dsa', true, 'my comment']);
    assert.strictEqual(must(key, 'ToOpenSshPublicKey'), line);
    if (type !== 'ed25519') { // whose fingerprint has a form of its own
      const [bits, md5] = `${run('ssh-keygen', ['-l', '-E', 'md5', '-f', dir(name)])}`.split(' ');
      assert.strictEqual(must(key, 'GenFingerprint').replace(/^\S+ /, ''), `${bits} ${md5.slice(4)}`);
    }

    // What we write.
    if (type !== 'ed25519') {
      assert.strictEqual(publicHalf(must(key, 'ToOpenSshPrivateKey', false)), expected);
      assert.strictEqual(publicHalf(must(key, 'ToOpenSshPrivateKey', true), PASSWORD), expected);
    }
    fs.writeFileSync(dir('rfc'), must(key, 'ToRfc4716PublicKey'));
    assert.strictEqual(blobOf(`${run('ssh-keygen', ['-i', '-f', dir('rfc')])}`), expected);
    for (const encrypt of [false, true]) {
      fs.writeFileSync(dir('ppk'), must(key, 'ToPuttyPrivateKey', encrypt));
      const back = run('puttygen', [dir('ppk'), '-L', '--old-passphrase', dir(encrypt ? 'password' : 'none')]);
      assert.strictEqual(blobOf(`${back}`), expected);
    }

    // What they write.
    for (const options of [['--ppk-param', 'version=2', '--new-passphrase', dir('password')], ['--new-passphrase', dir('none')]]) {
      run('puttygen', [dir(name), '-O', 'private', '-o', dir('out'), '--old-passphrase', dir('password'), ...options]);
      for (const method of ['FromPuttyPrivateKey', 'FromOpenSshPrivateKey'])
        for (const textOrPath of [read('out'), dir('out')]) assert.strictEqual(must(load(method, textOrPath), 'ToOpenSshPublicKey'), line);
    }
    if (type !== 'ed25519') {
      run('ssh-keygen', ['-q', '-p', '-m', 'PEM', '-P', PASSWORD, '-N', PASSWORD, '-f', dir(name)]);
      assert.strictEqual(blobOf(must(load('FromOpenSshPrivateKey', read(name)), 'ToOpenSshPublicKey')), expected);
      assert.strictEqual(blobOf(must(load('FromXml', must(key, 'ToXml')), 'ToOpenSshPublicKey')), expected);
      must(key, 'FromOpenSshPrivateKey', read(name)); // which has no comment
      assert.strictEqual(key.Comment, '');
    }
    const option = 'command="say \\"ssh-rsa\\" twice",no-pty';
    for (const [method, text] of [
      ['FromOpenSshPublicKey', line], ['FromOpenSshPublicKey', dir('ssh-keys/joe.pub', line)], ['FromOpenSshPublicKey', `${option} ${line}`],
      ['FromOpenSshPublicKey', `ssh-1.example.com,[::1]:2222 ${line}`],
      ['FromRfc4716PublicKey', read('rfc')],
      ['FromOpenSshPublicKey', dir(`${'long names/'.repeat(20)}joe.pub`, line)], ['FromRfc4716PublicKey', dir(`${'long names/'.repeat(20)}rfc`, read('rfc'))],
    ]) {
      const open = load(method, text);
      assert.strictEqual(open.IsPrivateKey, false);
      assert.strictEqual(must(open, 'ToOpenSshPublicKey'), line);
      assert.strictEqual(open.ToOpenSshPrivateKey(false), null);
    }
  });
}

test('a comment as PuTTY writes it on Windows', () => {
  run('sh', ['-c', 'puttygen -q -t rsa -b 1024 -C "$(printf "b\\374ro")" -o "$0" --new-passphrase "$1" --ppk-param version=2', dir('ansi'), dir('password')]);
  assert.strictEqual(load('FromPuttyPrivateKey', dir('ansi')).Comment, 'büro');
});

test('new keys, and what is refused', () => {
  const key = new tolvane.SshKey();
  assert.deepStrictEqual([key.GenFingerprint(), key.ToOpenSshPublicKey(), key.IsPrivateKey], [null, null, false]);
  must(key, 'GenerateRsaKey', 1020, 3);
  assert.match(must(key, 'GenFingerprint'), /^ssh-rsa 1024 /);
  assert.strictEqual(publicHalf(must(key, 'ToOpenSshPrivateKey', false)), must(key, 'ToOpenSshPublicKey'));
  assert.strictEqual(key.GenerateRsaKey(100, 65537), false);
  assert.match(key.LastErrorText, /invalid modulus size/);
  must(key, 'GenerateDsaKey', 1024);
  assert.strictEqual(publicHalf(must(key, 'ToOpenSshPrivateKey', false)), must(key, 'ToOpenSshPublicKey'));

  key.Password = PASSWORD;
  const encrypted = must(key, 'ToOpenSshPrivateKey', true);
  for (const [password, text, hint] of [
    ['', encrypted, /Did you forget to set the Password/],
    ['wrong', encrypted, /Check the password/],
    ['', '-----BEGIN PUBLIC KEY-----\nAAAA\n-----END PUBLIC KEY-----\n', /actually a public key/],
    ['', 'ssh-rsa AAAAB3Nza joe@host', /actually a public key/],
    ['', dir('missing'), /Perhaps a file path was passed/],
  ]) {
    key.Password = password;
    assert.strictEqual(key.FromOpenSshPrivateKey(text), false);
    assert.match(key.LastErrorText, hint);
  }
});

test('files for private keys are for their owner alone', () => {
  const key = new tolvane.SshKey();
  must(key, 'GenerateRsaKey', 1024, 65537);
  const mode = (name) => fs.statSync(dir(name)).mode & 0o777;
  const text = must(key, 'ToOpenSshPrivateKey', false);
  must(key, 'SaveText', text, dir('private'));
  assert.strictEqual(mode('private'), 0o600);
  const ec = newKey('ec', { namedCurve: 'P-256' }).export({ type: 'sec1', format: 'pem' });
  for (const make of [['GenerateRsaKey', 1024, 65537], ['GenerateDsaKey', 1024], ['FromOpenSshPrivateKey', ec]]) {
    must(key, ...make);
    for (const [form, ...how] of [['ToXml'], ['ToPuttyPrivateKey', false], ['ToOpenSshPublicKey']]) {
      must(key, 'SaveText', must(key, form, ...how), dir(form));
      assert.strictEqual(mode(form), form.includes('Public') ? 0o666 & ~process.umask() : 0o600, `${make[0]} ${form}`);
    }
  }
  assert.strictEqual(must(key, 'LoadText', dir('private')), text);
  fs.writeFileSync(dir('utf8'), '\uFEFFä');
  assert.strictEqual(must(key, 'LoadText', dir('utf8')), 'ä');
  fs.writeFileSync(dir('utf16'), '\uFEFFä', 'utf16le');
  assert.strictEqual(must(key, 'LoadText', dir('utf16')), 'ä');
});
