'use strict';
// Key files and the class Rsa beside Node's crypto, which is OpenSSL.
const crypto = require('node:crypto');
const tolvane = require('..');
const { compare } = require('./bench');

function side(name, calls, ours, theirs) {
  const repeat = (work) => () => {
    for (let i = 0; i < calls; i++) if (!work()) throw new Error(`${name} failed`);
  };
  compare(`${name} / Node`, { calls }, repeat(ours), repeat(theirs));
}

const { privateKey, publicKey } = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 });
const pem = privateKey.export({ type: 'pkcs8', format: 'pem' });
const spki = publicKey.export({ type: 'spki', format: 'pem' });
const encrypted = privateKey.export({ type: 'pkcs8', format: 'pem', cipher: 'aes-256-cbc', passphrase: 'secret' });
const [key, open, rsa] = [new tolvane.PrivateKey(), new tolvane.PublicKey(), new tolvane.Rsa()];

side('read private PEM', 200, () => key.LoadPem(pem), () => crypto.createPrivateKey(pem));
side('read public PEM', 200, () => open.LoadFromString(spki), () => crypto.createPublicKey(spki));
side('read encrypted PEM', 50, () => key.LoadEncryptedPem(encrypted, 'secret'), () => crypto.createPrivateKey({ key: encrypted, passphrase: 'secret' }));
side('write private PEM', 200, () => key.GetPkcs8Pem(), () => privateKey.export({ type: 'pkcs8', format: 'pem' }));

rsa.ImportPrivateKey(pem);
const data = Buffer.alloc(100);
const signature = rsa.SignBytes(data, 'sha256');
side('RSA-2048 sign', 200, () => rsa.SignBytes(data, 'sha256'), () => crypto.sign('sha256', data, privateKey));
side('RSA-2048 check', 2000, () => rsa.VerifyBytes(data, 'sha256', signature), () => crypto.verify('sha256', data, publicKey, signature));
rsa.OaepPadding = true;
const cipherText = rsa.EncryptBytes(data, false);
side('RSA-2048 OAEP encrypt', 2000, () => rsa.EncryptBytes(data, false), () => crypto.publicEncrypt(publicKey, data));
side('RSA-2048 OAEP decrypt', 200, () => rsa.DecryptBytes(cipherText, true), () => crypto.privateDecrypt(privateKey, cipherText));

const prng = new tolvane.Prng();
side('32 random bytes', 20000, () => prng.GenRandomBytes(32), () => crypto.randomBytes(32));
