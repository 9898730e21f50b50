'use strict';
// Signed and encrypted tokens beside the package jose.
const crypto = require('node:crypto');
const jose = require('jose');
const tolvane = require('..');
const { compareAsync } = require('./bench');

const { Jwe, Jwt, JsonObject, PrivateKey, PublicKey } = tolvane;
const claims = { sub: '1234567890', name: 'Joe Doe', iat: 1516239022, exp: 4102444800 };
const jwt = new Jwt();

async function side(name, calls, ours, theirs) {
  const check = (ok) => {
    if (!ok) throw new Error(`${name} failed: ${jwt.LastErrorText}`);
  };
  await compareAsync(`${name} / jose`, { calls }, () => {
    for (let i = 0; i < calls; i++) check(ours());
  }, async () => {
    for (let i = 0; i < calls; i++) check(await theirs());
  });
}

async function main() {
  const json = JSON.stringify(claims);
  const password = 'a password of 32 bytes, or more..', secret = Buffer.from(password);
  const token = jwt.CreateJwt('HS256', json, password);
  await side('HS256 token', 5000, () => jwt.CreateJwt('HS256', json, password),
    () => new jose.SignJWT(claims).setProtectedHeader({ alg: 'HS256', typ: 'JWT' }).sign(secret));
  await side('HS256 token, check', 5000, () => jwt.VerifyJwt(token, password) && jwt.IsTimeValid(token, 0), () => jose.jwtVerify(token, secret));

  for (const [alg, type, options] of [['RS256', 'rsa', { modulusLength: 2048 }], ['ES256', 'ec', { namedCurve: 'P-256' }]]) {
    const pair = crypto.generateKeyPairSync(type, options);
    const [pkcs8, spki] = [pair.privateKey.export({ type: 'pkcs8', format: 'pem' }), pair.publicKey.export({ type: 'spki', format: 'pem' })];
    const [privateKey, publicKey] = [new PrivateKey(), new PublicKey()];
    privateKey.LoadPem(pkcs8);
    publicKey.LoadFromString(spki);
    const [theirPrivate, theirPublic] = [await jose.importPKCS8(pkcs8, alg), await jose.importSPKI(spki, alg)];
    const signed = jwt.CreateJwtPk(alg, json, privateKey);
    await side(`${alg} token`, 500, () => jwt.CreateJwtPk(alg, json, privateKey),
      () => new jose.SignJWT(claims).setProtectedHeader({ alg, typ: 'JWT' }).sign(theirPrivate));
    await side(`${alg} token, check`, 2000, () => jwt.VerifyJwtPk(signed, publicKey) && jwt.IsTimeValid(signed, 0), () => jose.jwtVerify(signed, theirPublic));
  }

  const content = 'The quick brown fox jumps over the lazy dog. '.repeat(1111111), bytes = content.length;
  const jwe = new Jwe(), header = new JsonObject(), key = crypto.randomBytes(32);
  header.Load('{"alg":"dir","enc":"A256GCM"}');
  jwe.SetProtectedHeader(header);
  jwe.SetWrappingKey(0, key.toString('hex'), 'hex');
  const encrypted = jwe.Encrypt(content, 'utf-8');
  await compareAsync('50 MB encrypted / jose', { bytes, turns: 2 }, () => jwe.Encrypt(content, 'utf-8'),
    () => new jose.CompactEncrypt(Buffer.from(content)).setProtectedHeader({ alg: 'dir', enc: 'A256GCM' }).encrypt(key));
  await compareAsync('50 MB decrypted / jose', { bytes, turns: 2 }, () => {
    if (!jwe.LoadJwe(encrypted) || jwe.Decrypt(0, 'utf-8').length !== bytes) throw new Error(jwe.LastErrorText);
  }, async () => Buffer.from((await jose.compactDecrypt(encrypted, key)).plaintext).toString());
}
main();
