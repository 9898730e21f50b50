'use strict';
// Crypt2 beside Node's crypto, as a script calls them.
const crypto = require('node:crypto');
const tolvane = require('..');
const { compare } = require('./bench');

const [key, iv, large] = [32, 16, 64 << 10].map((n) => crypto.randomBytes(n));
const text = 'The quick brown fox jumps over the lazy dog';
const crypt = Object.assign(new tolvane.Crypt2(), { HashAlgorithm: 'sha256', SecretKey: key, IV: iv });
crypt.SetMacKeyBytes(key);
const encrypted = crypt.EncryptStringENC(text);

function shortCalls(name, ours, theirs) {
  const calls = 20000;
  const repeat = (call) => () => {
    for (let i = 0; i < calls; i++) call();
  };
  compare(`${name} / Node`, { calls }, repeat(ours), repeat(theirs));
}

shortCalls('HashStringENC', () => crypt.HashStringENC(text), () => crypto.createHash('sha256').update(text).digest('base64'));
shortCalls('MacStringENC', () => crypt.MacStringENC(text), () => crypto.createHmac('sha256', key).update(text).digest('base64'));
shortCalls('EncryptStringENC', () => crypt.EncryptStringENC(text), () => {
  const cipher = crypto.createCipheriv('aes-256-cbc', key, iv);
  return cipher.update(text, 'utf8', 'base64') + cipher.final('base64');
});
shortCalls('DecryptStringENC', () => crypt.DecryptStringENC(encrypted), () => {
  const cipher = crypto.createDecipheriv('aes-256-cbc', key, iv);
  return cipher.update(encrypted, 'base64', 'utf8') + cipher.final('utf8');
});
compare('Pbkdf2, 200,000 rounds / Node', {}, () => crypt.Pbkdf2('password', 'utf-8', 'sha256', '00112233', 200000, 256, 'hex'),
  () => crypto.pbkdf2Sync('password', 'salt', 200000, 32, 'sha256'));
// Buffers of many megabytes would measure how each side gets fresh pages from the system, not its cipher.
const rounds = 200;
const often = (call) => () => {
  for (let i = 0; i < rounds; i++) call();
};
for (const mode of ['cbc', 'gcm']) {
  crypt.CipherMode = mode;
  compare(`EncryptBytes, ${mode}, 64 KB / Node`, { bytes: large.length * rounds, turns: 30 }, often(() => crypt.EncryptBytes(large)),
    often(() => crypto.createCipheriv(`aes-256-${mode}`, key, iv).update(large)));
}
