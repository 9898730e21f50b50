'use strict';
// AuthAzureAD and AuthGoogle, with a token service that plays its part.
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { tolvane, must, run, scratch, dataFile, playServer } = require('../../support');
const { AuthAzureAD, AuthGoogle, Socket, Pfx } = tolvane;

// Calls ObtainAccessToken, and gives its result with the form that the service got.
async function obtain(t, auth, body, status = '200 OK', { waits = 0, idleMs = 5000 } = {}) {
  const peer = await playServer(t, [/\r\n\r\n[^]*=[^]*/, waits, `HTTP/1.1 ${status}\r\nContent-Length: ${body.length}\r\n\r\n${body}`, Infinity]);
  const socket = new Socket();
  must(socket, 'Connect', '127.0.0.1', peer.port, false, 5000);
  socket.MaxReadIdleMs = idleMs;
  const ok = auth.ObtainAccessToken(socket);
  socket.Close(100);
  const [head, form] = (await peer.heard()).split('\r\n\r\n');
  return { ok, head, form: Object.fromEntries(new URLSearchParams(form)) };
}

test('AuthAzureAD sends its secret, and takes the token', async (t) => {
  const auth = Object.assign(new AuthAzureAD(), { TenantId: 'my tenant', ClientId: 'id', ClientSecret: 's&cret=1', VerboseLogging: true });
  assert.strictEqual(auth.ObtainAccessToken(new Socket()), false);
  assert.match(auth.LastErrorText, /Resource property is empty/);
  auth.Resource = 'https://graph.test/';
  const { ok, head, form } = await obtain(t, auth, '{"token_type":"Bearer","expires_in":"3599","access_token" : "a\\/b"}');
  assert.ok(ok, auth.LastErrorText);
  assert.match(head, /^POST \/my%20tenant\/oauth2\/token HTTP\/1.1\r\n[^]*Host: login\.microsoftonline\.com/);
  assert.deepStrictEqual(form, { client_id: 'id', client_secret: 's&cret=1', resource: 'https://graph.test/', grant_type: 'client_credentials' });
  assert.deepStrictEqual([auth.AccessToken, auth.Valid], ['a/b', true]);
  assert.ok(auth.NumSecondsRemaining > 3500 && auth.NumSecondsRemaining <= 3599);
  assert.ok(!/s&cret|a\/b/.test(auth.LastErrorText), auth.LastErrorText);

  for (const [body, status, complaint, times] of [
    ['{"access_token":1,"x":"y"}', '200 OK', /access_token not found\.\./],
    ['{"access_token":""}', '200 OK', /access_token not found\.\./],
    ['{"x":"access_token"}', '200 OK', /access_token not found/],
    ['{"access_token":"late"}', '200 OK', /timeout/, { waits: 1000, idleMs: 20 }],
    ['{"access_token":"x"}', '400 Bad Request', /non-success response status code/],
  ]) {
    assert.strictEqual((await obtain(t, auth, body, status, times)).ok, false);
    assert.match(auth.LastErrorText, complaint);
    assert.deepStrictEqual([auth.AccessToken, auth.Valid, auth.NumSecondsRemaining > 3500], ['a/b', true, true]); // as long as it lasts
  }
  assert.ok((await obtain(t, auth, 'answer: "access_token" = "odd"')).ok);
  assert.strictEqual(auth.AccessToken, 'odd');
});

test('AuthGoogle signs what it asks for', async (t) => {
  const [keyFile, certFile] = ['rsa.key', 'rsa.pem'].map((name) => dataFile(`pki/signers/${name}`));
  const pem = fs.readFileSync(keyFile, 'latin1');
  const publicKey = crypto.createPublicKey(pem);
  const auth = Object.assign(new AuthGoogle(), { Scope: ' a b ', Iat: 1700000000, ExpireNumSeconds: 7200 });
  assert.strictEqual(auth.ExpireNumSeconds, 3600);
  const claimsOf = async () => {
    const { ok, head, form } = await obtain(t, auth, '{"access_token":"tok"}');
    assert.ok(ok, auth.LastErrorText);
    assert.match(head, /^POST \/oauth2\/v4\/token HTTP/);
    assert.strictEqual(form.grant_type, 'urn:ietf:params:oauth:grant-type:jwt-bearer');
    const [header, claims, signature] = form.assertion.split('.');
    assert.ok(crypto.verify('sha256', `${header}.${claims}`, publicKey, Buffer.from(signature, 'base64url')));
    assert.strictEqual(Buffer.from(header, 'base64url').toString(), '{"alg":"RS256","typ":"JWT"}');
    return Buffer.from(claims, 'base64url').toString();
  };
  const rest = '"aud":"https://www.googleapis.com/oauth2/v4/token"';
  auth.JsonKey = JSON.stringify({ private_key: pem, client_email: 'me@x.test' });
  assert.strictEqual(await claimsOf(), `{"iss":"me@x.test","scope":"a b",${rest},"exp":1700003600,"iat":1700000000}`);
  assert.deepStrictEqual([auth.AccessToken, auth.Valid], ['tok', true]);
  assert.ok(auth.NumSecondsRemaining >= 3590);

  // A value can't add claims.
  auth.SubEmailAddress = 'u","iss":"EXPIRE_VALUE';
  assert.strictEqual(JSON.parse(await claimsOf()).sub, auth.SubEmailAddress);

  auth.JsonKey = JSON.stringify({ private_key: pem });
  assert.strictEqual(auth.ObtainAccessToken(new Socket()), false);
  assert.match(auth.LastErrorText, /Missing client email address/);
  auth.JsonKey = '';
  assert.strictEqual(auth.ObtainAccessToken(new Socket()), false);
  assert.match(auth.LastErrorText, /Neither the JSON nor P12 key was set/);

  const pfx = new Pfx();
  const file = scratch()('key.p12');
  run('openssl', ['pkcs12', '-export', '-inkey', keyFile, '-in', certFile, '-passout', 'pass:x', '-out', file]);
  must(pfx, 'LoadPfxFile', file, 'x');
  must(auth, 'SetP12', pfx);
  Object.assign(auth, { EmailAddress: 'p12@x.test', SubEmailAddress: '' });
  assert.strictEqual(JSON.parse(await claimsOf()).iss, 'p12@x.test');
  assert.strictEqual(auth.GetP12().NumPrivateKeys, 1);
  auth.JsonKey = JSON.stringify({ private_key: pem, client_email: 'new@x.test' });
  assert.strictEqual(JSON.parse(await claimsOf()).iss, 'new@x.test'); // the key that was set last
});
