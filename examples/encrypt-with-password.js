'use strict';
// Encrypts a text with a password, and shows that a changed message is refused:  node encrypt-with-password.js TEXT PASSWORD
const { Crypt2 } = require('tolvane');

function cipherFor(password, salt, iv) {
  const crypt = Object.assign(new Crypt2(), { CryptAlgorithm: 'aes', CipherMode: 'gcm', KeyLength: 256, Charset: 'utf-8' });
  crypt.SetEncodedKey(crypt.Pbkdf2(password, 'utf-8', 'sha256', salt, 600000, 256, 'base64'), 'base64');
  crypt.SetEncodedIV(iv, 'base64');
  return crypt;
}

function encrypt(text, password) {
  const [salt, iv] = [16, 12].map((size) => new Crypt2().GenRandomBytesENC(size));
  const crypt = cipherFor(password, salt, iv);
  return { salt, iv, data: crypt.EncryptStringENC(text), tag: crypt.GetEncodedAuthTag('base64') };
}

function decrypt({ salt, iv, data, tag }, password) {
  const crypt = cipherFor(password, salt, iv);
  crypt.SetEncodedAuthTag(tag, 'base64');
  return crypt.DecryptStringENC(data); // null when the password is wrong or anything was changed
}

const [text, password] = process.argv.slice(2);
const message = encrypt(text, password);
console.log(message);
console.log('decrypted:', decrypt(message, password));
console.log('with another password:', decrypt(message, `${password}?`));
