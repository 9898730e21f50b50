'use strict';
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const { tolvane, must } = require('../../support.js');
const { Jws, JsonObject, PrivateKey, PublicKey, StringBuilder, BinData } = tolvane;

const json = (value) => {
  const object = new JsonObject();
  must(object, 'Load', JSON.stringify(value));
  return object;
};
const keyPair = (type, options) => {
  const pair = crypto.generateKeyPairSync(type, options);
  const [privateKey, publicKey] = [new PrivateKey(), new PublicKey()];
  must(privateKey, 'LoadPem', pair.privateKey.export({ type: 'pkcs8', format: 'pem' }));
  must(publicKey, 'LoadFromString', pair.publicKey.export({ type: 'spki', format: 'pem' }));
  return { privateKey, publicKey };
};
const rsa = keyPair('rsa', { modulusLength: 2048 });
const p384 = keyPair('ec', { namedCurve: 'P-384' });

test('the example of RFC 7515', () => {
  const jws = new Jws();
  must(jws, 'SetMacKey', 0, 'AyM1SysPpbyDfgZld3umj1qzKObwVMkoqQ-EstJQLr_T-1qS0gZH75aKtMN3Yj0iPS4hcgUuTwjAzZr1Z9CAow', 'base64url');
  const text = 'eyJ0eXAiOiJKV1QiLA0KICJhbGciOiJIUzI1NiJ9.eyJpc3MiOiJqb2UiLA0KICJleHAiOjEzMDA4MTkzODAsDQogImh0dHA6Ly9leGFt' +
    'cGxlLmNvbS9pc19yb290Ijp0cnVlfQ.dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk';
  must(jws, 'LoadJws', ` ${text}\r\n`);
  assert.strictEqual(jws.Validate(0), 1);
  assert.match(must(jws, 'GetPayload', 'utf-8'), /^\{"iss":"joe",\r\n "exp":1300819380/);
  assert.strictEqual(must(jws, 'GetProtectedHeader', 0).StringOf('typ'), 'JWT');
  must(jws, 'LoadJws', text.replace('.eyJpc3Mi', '.eyJpc3Ni'));
  assert.strictEqual(jws.Validate(0), 0);
});

test('the forms, and what they say of one signature', () => {
  const jws = new Jws();
  must(jws, 'SetProtectedHeader', 0, json({ alg: 'HS256' }));
  must(jws, 'SetMacKey', 0, 'secret', 'utf-8');
  must(jws, 'SetPayload', 'Grüße', 'utf-8', false);
  const compact = must(jws, 'CreateJws');
  assert.match(compact, /^[\w-]+\.[\w-]+\.[\w-]{43}$/);
  jws.PreferCompact = false;
  must(jws, 'SetUnprotectedHeader', 0, json({ kid: 'a' }));
  const [, payload, signature] = compact.split('.');
  const member = { protected: compact.split('.')[0], header: { kid: 'a' }, signature };
  assert.strictEqual(must(jws, 'CreateJws'), JSON.stringify({ payload, ...member }));
  jws.PreferFlattened = false;
  const general = JSON.stringify({ payload, signatures: [member] });
  assert.strictEqual(must(jws, 'CreateJws'), general);
  const sb = new StringBuilder();
  must(sb, 'Append', 'before ');
  must(jws, 'CreateJwsSb', sb);
  assert.strictEqual(sb.GetAsString(), 'before ' + general);

  for (const text of [compact, JSON.stringify({ payload, ...member }), general]) {
    must(jws, 'LoadJws', text);
    assert.deepStrictEqual([jws.NumSignatures, jws.Validate(0), jws.GetPayload('utf-8')], [1, 1, 'Grüße']);
  }
});

test('several signatures, and an open header alone', () => {
  const jws = new Jws();
  must(jws, 'SetPayloadBd', new BinData());
  const signers = [['PS512', rsa], [' es384 ', p384], ['HS512', null], ['RS384', rsa]];
  signers.forEach(([alg, keys], i) => {
    must(jws, i === 3 ? 'SetUnprotectedHeader' : 'SetProtectedHeader', i, json({ alg }));
    if (keys) must(jws, 'SetPrivateKey', i, keys.privateKey);
    else must(jws, 'SetMacKey', i, '00FF', 'hex');
  });
  const text = must(jws, 'CreateJws');
  const reader = new Jws();
  must(reader, 'LoadJws', text);
  assert.strictEqual(reader.NumSignatures, 4);
  signers.forEach(([alg, keys], i) => {
    assert.strictEqual(reader.Validate(i), -1, 'no key yet');
    if (keys) must(reader, 'SetPublicKey', i, keys.publicKey);
    else must(reader, 'SetMacKey', i, '00FF', 'hex');
    assert.strictEqual(reader.Validate(i), 1, alg + reader.LastErrorText);
  });
  must(reader, 'SetPublicKey', 1, rsa.publicKey);
  assert.strictEqual(reader.Validate(1), -1);
  assert.ok(reader.LastErrorText.includes('RSA key provided, but alg indicates ECC.'));
});

test('a new token has nothing of the one that was read', () => {
  const jws = new Jws();
  for (const i of [0, 1]) {
    must(jws, 'SetProtectedHeader', i, json({ alg: 'HS256' }));
    must(jws, 'SetUnprotectedHeader', i, json({ kid: 'theirs' }));
    must(jws, 'SetMacKey', i, 'secret', 'utf-8');
  }
  const text = must(jws, 'CreateJws');
  for (const [order, kid] of [[['Protected'], undefined], [['Protected', 'Unprotected'], 'ours'], [['Unprotected', 'Protected'], 'ours']]) {
    const again = new Jws();
    must(again, 'SetMacKey', 0, 'secret', 'utf-8');
    must(again, 'LoadJws', text.replace(/,\{[^{]*\{[^{]*$/, ']}'));
    for (const kind of order) must(again, `Set${kind}Header`, 0, json(kind === 'Protected' ? { alg: 'HS256' } : { kid }));
    again.PreferCompact = false;
    assert.strictEqual(JSON.parse(must(again, 'CreateJws')).header?.kid, kid);
  }
  must(jws, 'LoadJws', text);
  must(jws, 'SetProtectedHeader', 0, json({ alg: 'HS256' }));
  assert.strictEqual(must(jws, 'CreateJws').split('.').length, 3);
});

test('the verdict on the token that was read is none on the next one', () => {
  const jws = new Jws();
  must(jws, 'SetMacKey', 0, 'secret', 'utf-8');
  for (const begin of [() => jws.SetPayload('ours', 'utf-8', false), () => jws.SetPayloadBd(new BinData()), () => jws.SetProtectedHeader(0, json({ alg: 'HS256' }))]) {
    must(jws, 'LoadJws', must(new tolvane.Jwt(), 'CreateJwt', 'HS256', '{}', 'secret'));
    assert.deepStrictEqual([jws.Validate(0), begin(), jws.Validate(0)], [1, true, -1]);
  }
});

test('an alg in the open header is not lost', () => {
  const jws = new Jws();
  must(jws, 'SetProtectedHeader', 0, json({ typ: 'JWT' }));
  must(jws, 'SetUnprotectedHeader', 0, json({ alg: 'HS256' }));
  must(jws, 'SetMacKey', 0, 'secret', 'utf-8');
  must(jws, 'LoadJws', must(jws, 'CreateJws'));
  assert.strictEqual(jws.Validate(0), 1);
});

test('a key that is refused leaves nothing of the one before', () => {
  const jws = new Jws();
  const text = must(new tolvane.Jwt(), 'CreateJwt', 'HS256', '{}', 'secret');
  for (const refuse of [() => jws.SetMacKey(0, '', 'utf-8'), () => jws.SetMacKey(0, 'no hex', 'hex'), () => jws.SetMacKeyBd(0, new BinData())]) {
    must(jws, 'SetMacKey', 0, 'secret', 'utf-8');
    must(jws, 'LoadJws', text);
    assert.deepStrictEqual([jws.Validate(0), refuse(), jws.Validate(0)], [1, false, -1]);
  }
  const jwe = new tolvane.Jwe();
  must(jwe, 'SetProtectedHeader', json({ alg: 'A128KW', enc: 'A128GCM' }));
  must(jwe, 'SetWrappingKey', 0, '00'.repeat(16), 'hex');
  assert.deepStrictEqual([jwe.SetWrappingKey(0, '', 'hex'), jwe.Encrypt('x', 'utf-8')], [false, null]);
});

test('what fails says why, and leaves the output alone', () => {
  const make = (header, set = () => {}) => {
    const jws = new Jws();
    if (header) must(jws, 'SetProtectedHeader', 0, json(header));
    set(jws);
    return [jws, jws.CreateJws()];
  };
  for (const [header, set, reason] of [
    [null, undefined, 'No headers were provided.'],
    [{ typ: 'x' }, undefined, 'No alg header parameter found for signature.'],
    [{ alg: 'HS256' }, undefined, 'No MAC key was provided for signing.'],
    [{ alg: 'RS256' }, undefined, 'No private key was provided for signing.'],
    [{ alg: 'ES256' }, (j) => j.SetPrivateKey(0, rsa.privateKey), 'Need an ECC private key for the requested algorithm.'],
    [{ alg: 'RS256' }, (j) => j.SetPrivateKey(0, p384.privateKey), 'Need an RSA private key for the requested algorithm.'],
    [{ alg: 'ES256' }, (j) => j.SetPrivateKey(0, p384.privateKey), "ECC private key's curve does not match the requested curve."],
    [null, (j) => j.SetUnprotectedHeader(0, json({ alg: 'none' })), 'No protected header.'],
    [{ alg: 'none' }, (j) => j.SetPayload('x', 'no-such-charset', false), 'There is no payload: the last one was refused.'],
    [{ alg: 'none' }, (j) => j.SetProtectedHeader(2, json({ alg: 'none' })), 'No headers set for index'],
  ]) {
    const [jws, text] = make(header, set);
    assert.strictEqual(text, null, reason);
    assert.ok(jws.LastErrorText.includes(reason), jws.LastErrorText);
  }
  const [none, text] = make({ alg: 'none' });
  assert.match(text, /\.\.$/);
  must(none, 'LoadJws', text);
  assert.strictEqual(none.Validate(0), -1);

  const jws = new Jws();
  for (const [text, loads] of [['a.b', false], ['a.b.c.d', false], ['{"payload":"","signatures":[]}', true], ['{"signatures":[]}', false],
    ['{"payload":"","signatures":[{"protected":"e30"}]}', false], ['{"payload":"!","signatures":[]}', false]]) {
    assert.strictEqual(jws.LoadJws(text), loads, text);
    assert.strictEqual(jws.NumSignatures > 0, text.includes('e30'));
  }
  for (const [index, ok] of [[1000, true], [1001, false], [-1, false]]) {
    assert.strictEqual(jws.SetMacKey(index, 'AA', 'hex'), ok);
    assert.strictEqual(jws.Validate(index), -1);
  }
  assert.strictEqual(jws.SetMacKey(0, '???', 'base58'), false);
});
