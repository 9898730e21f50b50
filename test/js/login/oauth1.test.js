'use strict';
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const { tolvane, must } = require('../../support.js');
const { OAuth1, PrivateKey } = tolvane;

const request = (settings, params = {}) => {
  const oauth = Object.assign(new OAuth1(), settings);
  for (const [name, value] of Object.entries(params)) must(oauth, 'AddParam', name, value);
  return oauth;
};

test('the example of RFC 5849', () => {
  const oauth = request({
    OauthUrl: 'http://photos.example.net/photos', OauthVersion: '', ConsumerKey: 'dpf43f3p2l4k3l03', ConsumerSecret: 'kd94hf93k423kf44',
    Token: 'nnch734d00sl2jdk', TokenSecret: 'pfkkdhi9sl3r4s00', Timestamp: '137131202', Nonce: 'chapoH',
  }, { file: 'vacation.jpg', size: 'original' });
  must(oauth, 'Generate');
  assert.strictEqual(oauth.Signature, 'MdpQcU8iPSUjWoN/UDMsK2sui9I=');
  assert.strictEqual(oauth.EncodedSignature, 'MdpQcU8iPSUjWoN%2FUDMsK2sui9I%3D');
  assert.strictEqual(oauth.AuthorizationHeader, 'oauth_consumer_key="dpf43f3p2l4k3l03", oauth_nonce="chapoH", ' +
    'oauth_signature_method="HMAC-SHA1", oauth_timestamp="137131202", oauth_token="nnch734d00sl2jdk", ' +
    'oauth_signature="MdpQcU8iPSUjWoN%2FUDMsK2sui9I%3D"');
});

test('encodings, order and what is left out', () => {
  const oauth = request({ OauthMethod: 'POST', OauthUrl: 'https://a.test/x', ConsumerKey: 'ck', ConsumerSecret: 'a,b&', Timestamp: '1' },
    { status: 'a b', realm: 'r', 'a.10': '2', 'a.1': '3' });
  must(oauth, 'Generate');
  assert.strictEqual(oauth.QueryString,
    'a.1=3&a.10=2&oauth_consumer_key=ck&oauth_signature_method=HMAC-SHA1&oauth_timestamp=1&oauth_version=1.0&status=a%20b');
  assert.ok(oauth.BaseString.startsWith('POST&https%3A%2F%2Fa.test%2Fx&a.1%3D3%26') && oauth.BaseString.endsWith('status%3Da%2520b'));
  assert.strictEqual(oauth.HmacKey, 'a%2Cb%26&');
  assert.ok(oauth.GeneratedUrl.startsWith('https://a.test/x?a.1=3&') && oauth.GeneratedUrl.includes('&realm=r&'));
  assert.ok(oauth.AuthorizationHeader.includes('realm="r"') && !oauth.AuthorizationHeader.includes('status'));
  must(oauth, 'RemoveParam', 'status');
  assert.strictEqual(oauth.RemoveParam('status'), false);
});

test('RSA, nonces, and what fails', () => {
  const { privateKey, publicKey } = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 });
  const key = new PrivateKey();
  must(key, 'LoadPem', privateKey.export({ type: 'pkcs8', format: 'pem' }));
  const oauth = new OAuth1();
  for (const [method, reason] of [['RSA-SHA256', 'No RSA key has been provided for OAUTH RSA-SHA*.'],
    ['hmac-sha1', 'Unrecognized OAUTH signature method'], ['PLAINTEXT', 'Unrecognized OAUTH PLAINTEXT method not yet implemented']]) {
    oauth.SignatureMethod = method;
    assert.strictEqual(oauth.Generate(), false);
    assert.ok(oauth.LastErrorText.includes(reason) && oauth.BaseString && !oauth.Signature);
  }
  must(oauth, 'SetRsaKey', key);
  oauth.SignatureMethod = 'RSA-SHA512'; // and no other hash under this name
  assert.strictEqual(oauth.Generate(), false);
  for (const [method, hash] of [['RSA-SHA1', 'sha1'], ['RSA-SHA256', 'sha256']]) {
    oauth.SignatureMethod = method;
    must(oauth, 'Generate');
    assert.ok(crypto.verify(hash, oauth.BaseString, publicKey, Buffer.from(oauth.Signature, 'base64')));
  }
  for (const [bytes, digits] of [[16, 32], [40, 80], [5000, 4096]]) {
    must(oauth, 'GenNonce', bytes);
    assert.match(oauth.Nonce, new RegExp(`^[0-9A-F]{${digits}}$`));
  }
  assert.strictEqual(oauth.GenNonce(0), false);
  must(oauth, 'GenTimestamp');
  assert.ok(Math.abs(oauth.Timestamp - Date.now() / 1000) < 5);
});
