'use strict';
// Requests that OAuth1 signs, as the package oauth-1.0a signs them.
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const OAuth = require('oauth-1.0a');
const { tolvane, must } = require('../../support.js');

test('OAuth 1.0a with parameters of any kind', () => {
  const signs = 'aZ09-._~ !*\'(),&=+%/:;?@[]"\\äß€😀';
  const text = () => Array.from({ length: 1 + crypto.randomInt(8) }, () => [...signs][crypto.randomInt([...signs].length)]).join('');
  for (let i = 0; i < 300; i++) {
    const consumer = { key: text(), secret: text() }, token = { key: text(), secret: text() };
    const url = 'https://a.test/r%20x', data = Object.fromEntries(Array.from({ length: crypto.randomInt(5) }, () => [text(), text()]));
    const hash = i % 2 ? 'sha1' : 'sha256', method = i % 2 ? 'HMAC-SHA1' : 'HMAC-SHA256';
    let baseString;
    const theirs = new OAuth({ consumer, signature_method: method, hash_function: (base, key) => {
      baseString = base;
      return crypto.createHmac(hash, key).update(base).digest('base64');
    } }).authorize({ url, method: 'POST', data }, token);
    const ours = Object.assign(new tolvane.OAuth1(), {
      OauthMethod: 'POST', OauthUrl: url, SignatureMethod: method, ConsumerKey: consumer.key, ConsumerSecret: consumer.secret,
      Token: token.key, TokenSecret: token.secret, Nonce: theirs.oauth_nonce, Timestamp: `${theirs.oauth_timestamp}`,
    });
    for (const [name, value] of Object.entries(data)) must(ours, 'AddParam', name, value);
    must(ours, 'Generate');
    assert.strictEqual(ours.BaseString, baseString);
    assert.strictEqual(ours.Signature, theirs.oauth_signature);
  }
});
