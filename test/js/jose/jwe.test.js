'use strict';
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const zlib = require('node:zlib');
const { tolvane, must } = require('../../support.js');
const { BinData, Jwe, JsonObject, PrivateKey, PublicKey, StringBuilder } = tolvane;

const b64 = (bytes) => Buffer.from(bytes).toString('base64url');
const json = (value) => {
  const object = new JsonObject();
  must(object, 'Load', JSON.stringify(value));
  return object;
};
const encryptor = (header, keys = []) => {
  const jwe = new Jwe();
  if (header) must(jwe, 'SetProtectedHeader', json(header));
  keys.forEach((key, i) => assert.strictEqual(jwe.SetWrappingKey(i, key.toString('hex'), 'hex'), key.length > 0));
  return jwe;
};
const key16 = Buffer.alloc(16, 1), key32 = Buffer.alloc(32, 2);

test('the example of RFC 7516', () => {
  const jwe = new Jwe();
  must(jwe, 'SetWrappingKey', 0, 'GawgguFyGrWKav7AX4VKUg', 'base64url');
  must(jwe, 'LoadJwe', ' eyJhbGciOiJBMTI4S1ciLCJlbmMiOiJBMTI4Q0JDLUhTMjU2In0.6KB707dM9YTIgHtLvtgWQ8mKwboJW3of9locizkDTHzBC2IlrT1oOQ.' +
    'AxY8DCtDaGlsbGljb3RoZQ.KDlTtXchhZTGufMYmOYGS4HffxPSUrfmqCHXaI9wOGY.U0m_YmjN04DJvceFICbCVQ\n');
  assert.strictEqual(must(jwe, 'Decrypt', 0, 'utf-8'), 'Live long and prosper.');
});

// An object that node:crypto encrypted with AES-GCM under a direct key.
function gcm({ header = { alg: 'dir', enc: 'A128GCM' }, key = key16, iv = Buffer.alloc(12, 3), cut = 0, content = 'x' }) {
  const head = b64(JSON.stringify(header));
  const cipher = crypto.createCipheriv(`aes-${key.length * 8}-gcm`, key, iv).setAAD(Buffer.from(head));
  const body = Buffer.concat([cipher.update(content), cipher.final()]);
  return [head, '', b64(iv), b64(body), b64(cipher.getAuthTag().subarray(0, 16 - cut))].join('.');
}

test('what decryption refuses', () => {
  const decrypt = (text, key) => {
    const jwe = encryptor(null, [key]);
    must(jwe, 'LoadJwe', text);
    const before = new BinData();
    const done = jwe.DecryptBd(0, before);
    assert.strictEqual(before.NumBytes, done ? 1 : 0);
    return done;
  };
  const cbcKey = Buffer.concat([key16, key16]);
  const cbc = must(encryptor({ alg: 'dir', enc: 'A128CBC-HS256' }, [cbcKey]), 'Encrypt', 'x', 'utf-8');
  const part = (text, i, change) => text.split('.').map((p, j) => (i === j ? b64(change(Buffer.from(p, 'base64url'))) : p)).join('.');
  for (const [what, text, key, ok] of [
    ['nothing', gcm({}), key16, true],
    ['a tag of 12 bytes', gcm({ cut: 4 }), key16, false],
    ['no tag', gcm({ cut: 16 }), key16, false],
    ['an IV of 8 bytes', gcm({ iv: Buffer.alloc(8) }), key16, false],
    ['no IV', part(gcm({ iv: Buffer.alloc(12) }), 2, () => ''), key16, false],
    ['a critical extension', gcm({ header: { alg: 'dir', enc: 'A128GCM', crit: ['x'] } }), key16, false],
    ['an empty key', gcm({ key: Buffer.alloc(16) }), Buffer.alloc(0), false],
    ['a short key', gcm({ key: Buffer.alloc(16) }), Buffer.alloc(15), false],
    ['nothing, with CBC', cbc, cbcKey, true],
    ['a cut tag of CBC', part(cbc, 4, (tag) => tag.subarray(0, 8)), cbcKey, false],
    ['a longer tag of CBC', part(cbc, 4, (tag) => Buffer.concat([tag, tag])), cbcKey, false],
    ['a changed text', part(cbc, 3, (body) => body.map((b) => b ^ 1)), cbcKey, false],
    ['an IV of 15 bytes', part(cbc, 2, (iv) => iv.subarray(1)), cbcKey, false],
  ]) {
    assert.strictEqual(decrypt(text, key), ok, what);
  }
  for (const [enc, key] of [['A128GCM', Buffer.alloc(0)], ['A256GCM', Buffer.alloc(5)], ['A128CBC-HS256', key16]])
    assert.strictEqual(encryptor({ alg: 'dir', enc }, [key]).Encrypt('x', 'utf-8'), null);
});

test('nothing tells a wrong RSA padding from a wrong key', () => {
  const pair = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 });
  const [privateKey, publicKey] = [new PrivateKey(), new PublicKey()];
  must(privateKey, 'LoadPem', pair.privateKey.export({ type: 'pkcs8', format: 'pem' }));
  must(publicKey, 'LoadFromString', pair.publicKey.export({ type: 'spki', format: 'pem' }));
  const jwe = encryptor({ alg: 'RSA1_5', enc: 'A128CBC-HS256' });
  must(jwe, 'SetPublicKey', 0, publicKey);
  must(jwe, 'SetPrivateKey', 0, privateKey);
  const text = must(jwe, 'Encrypt', 'x', 'utf-8');
  must(jwe, 'LoadJwe', text);
  assert.strictEqual(must(jwe, 'Decrypt', 0, 'utf-8'), 'x');
  const wrap = (bytes, padding) => crypto.publicEncrypt({ key: pair.publicKey, padding }, bytes);
  const logs = [wrap(Buffer.alloc(32), crypto.constants.RSA_PKCS1_PADDING), wrap(Buffer.alloc(5), crypto.constants.RSA_PKCS1_PADDING),
    wrap(Buffer.alloc(256, 1), crypto.constants.RSA_NO_PADDING)].map((encryptedKey) => {
    const parts = text.split('.');
    parts[1] = b64(encryptedKey);
    must(jwe, 'LoadJwe', parts.join('.'));
    assert.strictEqual(jwe.Decrypt(0, 'utf-8'), null);
    return jwe.LastErrorText;
  });
  assert.ok(logs[0].includes('The HMAC auth tag does not match.'));
  assert.ok(logs.every((log) => log === logs[0]), logs.join('\n'));
});

test('the forms, and what each keeps', () => {
  const dir = { alg: 'dir', enc: 'A256GCM' };
  const shape = (text) => (text.startsWith('{') ? Object.keys(JSON.parse(text)).join() : `${text.split('.').length} parts`);
  for (const [header, set, expected] of [
    [dir, () => {}, '5 parts'],
    [dir, (j) => must(j, 'SetAad', 'a', 'utf-8'), '5 parts'],
    [dir, (j) => must(j, 'SetRecipientHeader', 0, json({ kid: '1' })), '5 parts'],
    [dir, (j) => must(j, 'SetUnprotectedHeader', json({ a: 1 })), 'protected,unprotected,iv,ciphertext,tag'],
    [{ enc: 'A256GCM' }, (j) => must(j, 'SetRecipientHeader', 0, json({ alg: 'dir' })), 'protected,header,iv,ciphertext,tag'],
    [dir, (j) => { j.PreferCompact = false; must(j, 'SetAad', 'a', 'utf-8'); }, 'protected,aad,iv,ciphertext,tag'],
    [dir, (j) => { j.PreferCompact = j.PreferFlattened = false; }, 'protected,recipients,iv,ciphertext,tag'],
    [{ ...dir, zip: 'DEF' }, () => {}, '5 parts'],
  ]) {
    const jwe = encryptor(header, [key32]);
    set(jwe);
    const out = new StringBuilder(), content = new StringBuilder(), read = new StringBuilder();
    must(out, 'Append', 'before');
    must(content, 'Append', 'Größe');
    must(jwe, 'EncryptSb', content, 'utf-16', out);
    const text = out.GetAsString().slice(6);
    assert.strictEqual(shape(text), expected);
    const reader = encryptor(null, [key32]);
    must(reader, 'LoadJwe', text);
    assert.strictEqual(reader.NumRecipients, 1);
    must(reader, 'DecryptSb', 0, 'utf-16', read);
    assert.strictEqual(read.GetAsString(), 'Größe');
  }
});

test('no name stands in two headers of a token, also when one header is of an earlier token', () => {
  const jwe = encryptor({ enc: 'A128GCM' }, [key16]);
  const memberNames = () => {
    const { protected: head, unprotected, header } = JSON.parse(must(jwe, 'Encrypt', 'x', 'utf-8'));
    return [JSON.parse(Buffer.from(head, 'base64url')), unprotected ?? {}, header ?? {}].map((part) => Object.keys(part).join());
  };
  jwe.PreferCompact = false;
  must(jwe, 'SetRecipientHeader', 0, json({ alg: 'A128KW', kid: '1' }));
  must(jwe, 'SetUnprotectedHeader', json({ cty: 'JWT' }));
  assert.deepStrictEqual(memberNames(), ['enc', 'cty', 'alg,kid']);
  must(jwe, 'SetProtectedHeader', json({ alg: 'A128KW', enc: 'A128GCM', cty: 'JWT' }));
  assert.deepStrictEqual(memberNames(), ['alg,enc,cty', '', 'kid']);
});

test('a text to go along that is refused is not left out', () => {
  const jwe = encryptor({ alg: 'A128KW', enc: 'A128GCM' }, [key16]);
  jwe.PreferCompact = false;
  must(jwe, 'SetAad', 'first', 'utf-8');
  assert.deepStrictEqual([jwe.SetAad('日本', 'iso-8859-1'), jwe.Encrypt('x', 'utf-8')], [false, null]);
  must(jwe, 'SetAad', 'next', 'utf-8');
  assert.strictEqual(JSON.parse(must(jwe, 'Encrypt', 'x', 'utf-8')).aad, b64('next'));
});

test('compressed content of others, also when it is cut', () => {
  const header = { alg: 'dir', enc: 'A128GCM', zip: 'DEF' };
  const deflated = zlib.deflateRawSync('text '.repeat(99));
  const jwe = encryptor(null, [key16]);
  must(jwe, 'LoadJwe', gcm({ header, content: deflated }));
  assert.strictEqual(must(jwe, 'Decrypt', 0, 'utf-8'), 'text '.repeat(99));
  must(jwe, 'LoadJwe', gcm({ header, content: deflated.subarray(0, -3) }));
  assert.strictEqual(jwe.Decrypt(0, 'utf-8'), null);
  assert.ok(jwe.LastErrorText.includes('Failed to zip inflate the data.'));
  must(jwe, 'LoadJwe', gcm({ header, content: zlib.deflateRawSync(Buffer.alloc(70e6)) }));
  assert.strictEqual(jwe.Decrypt(0, 'utf-8'), null);
  assert.ok(jwe.LastErrorText.includes('The unpacked data are too large.'));
});

test('each key is wrapped under an IV of its own, which a script need not name', () => {
  for (const header of [{ alg: 'A256GCMKW', enc: 'A128GCM' }, { alg: 'A256GCMKW', enc: 'A128GCM', iv: b64(Buffer.alloc(12)) }]) {
    const jwe = encryptor(header, [key32]);
    const ivs = [0, 1].map(() => {
      const text = must(jwe, 'Encrypt', 'x', 'utf-8');
      const reader = encryptor(null, [key32]);
      must(reader, 'LoadJwe', text);
      assert.strictEqual(must(reader, 'Decrypt', 0, 'utf-8'), 'x');
      return JSON.parse(Buffer.from(text.split('.')[0], 'base64url')).iv;
    });
    assert.notStrictEqual(ivs[0], ivs[1]);
    assert.notStrictEqual(ivs[0], header.iv);
  }
});

test('a new token has nothing of the one that was read', () => {
  const jwe = encryptor({ enc: 'A128GCM' }, [key16, key16]);
  [0, 1].forEach((i) => must(jwe, 'SetRecipientHeader', i, json({ alg: 'A128KW' })));
  must(jwe, 'SetAad', 'aad', 'utf-8');
  const again = encryptor(null, [key16]);
  must(again, 'LoadJwe', must(jwe, 'Encrypt', 'x', 'utf-8'));
  must(again, 'SetProtectedHeader', json({ alg: 'A128KW', enc: 'A128GCM' }));
  assert.strictEqual(must(again, 'Encrypt', 'x', 'utf-8').split('.').length, 5);

  must(again, 'LoadJwe', must(jwe, 'Encrypt', 'x', 'utf-8'));
  must(again, 'SetAad', 'ours', 'utf-8'); // before the header
  must(again, 'SetProtectedHeader', json({ alg: 'A128GCMKW', enc: 'A128GCM' }));
  again.PreferCompact = false;
  assert.strictEqual(JSON.parse(must(again, 'Encrypt', 'x', 'utf-8')).aad, b64('ours'));
  again.PreferCompact = true; // what wrapping the key has put into a header is gone with the token
  must(again, 'SetProtectedHeader', json({ alg: 'A128KW', enc: 'A128GCM' }));
  assert.strictEqual(must(again, 'Encrypt', 'x', 'utf-8').split('.').length, 5);
});

test('what fails says why', () => {
  const enc = 'A128GCM';
  for (const [header, keys, reason] of [
    [{ alg: 'dir' }, [key16], 'The enc header param is missing.'],
    [{ alg: 'dir', enc: 'A1' }, [key16], 'Unsupported enc'],
    [{ enc }, [key16], 'No alg specified for recipient'],
    [{ alg: 'dir', enc }, [], 'should be set as the 1st wrapping key.'],
    [{ alg: 'dir', enc: 'A128CBC-HS256' }, [key16], 'Need 32-byte CEK for A128CBC-HS256'],
    [{ alg: 'A128', enc }, [key16], 'Unsupported alg'],
    [{ alg: 'A128KW', enc }, [], 'AES wrap key missing for recipient.'],
    [{ alg: 'A128KW', enc }, [Buffer.alloc(24)], 'Content encryption AES wrap key size does not match the alg.'],
    [{ alg: 'RSA-OAEP', enc }, [], 'RSA public key missing for recipient.'],
    [{ alg: 'PBES2-HS256+A128KW', enc }, [], 'PBES2 password missing for recipient.'],
  ]) {
    const jwe = encryptor(header, keys);
    assert.strictEqual(jwe.Encrypt('x', 'utf-8'), null, reason);
    assert.ok(jwe.LastErrorText.includes(reason), jwe.LastErrorText);
  }
  for (const [p2c, ok] of [[0, false], [1, true], [1000000, false]]) {
    const jwe = encryptor({ alg: 'PBES2-HS256+A128KW', enc, p2s: b64('salt'), p2c });
    must(jwe, 'SetPassword', 0, 'x');
    assert.strictEqual(jwe.Encrypt('x', 'utf-8') !== null, ok);
  }
  const jwe = encryptor({ alg: 'dir', enc }, [key16]);
  assert.strictEqual(jwe.SetPublicKey(1, new PublicKey()), false);
  assert.strictEqual(jwe.NumRecipients, 1);
  assert.strictEqual(jwe.Decrypt(0, 'utf-8'), null);
  for (const text of ['a.b.c.d', 'a.b.c.d.e.f']) {
    assert.strictEqual(jwe.LoadJwe(text), false);
    assert.ok(jwe.LastErrorText.includes('Invalid JWE compact serialization.'));
  }
  must(jwe, 'LoadJwe', gcm({ content: Buffer.from([0xff]) }));
  assert.strictEqual(jwe.Decrypt(0, 'utf-8'), null);
  assert.ok(jwe.LastErrorText.includes('Decrypted bytes did not concur with the charset.'));
  assert.strictEqual(jwe.Decrypt(1001, 'utf-8'), null);
  assert.ok(jwe.LastErrorText.includes('invalid index'));
  must(jwe, 'LoadJwe', JSON.stringify({ recipients: [{ header: { kid: 'a' } }, {}, { header: { x: 1 } }] }));
  assert.deepStrictEqual([jwe.FindRecipient('kid', 'A', true), jwe.FindRecipient('kid', 'A', false), jwe.FindRecipient('kid', '', true)], [-1, 0, 2]);
});
