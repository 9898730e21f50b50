'use strict';
// OAuth2 as scripts use it. The provider is the package "oauth2-mock-server", the browser is fetch; both live in this
// process, since nothing that is tested here blocks it.
const test = require('node:test');
const assert = require('node:assert');
const http = require('node:http');
const net = require('node:net');
const os = require('node:os');
const { once } = require('node:events');
const { tolvane, must, dataFile, freePort } = require('../../support');
const { OAuth2, Socket } = tolvane;

const succeeds = (task) => new Promise((resolve) => assert.ok(task.Run(() => resolve(task.GetResultBool()))));
const secrets = { ClientId: 'app', ClientSecret: 'secret-of-the-app' };

async function provider(t, ...credentials) {
  const { OAuth2Server } = await import('oauth2-mock-server');
  const server = new OAuth2Server(...credentials);
  await server.issuer.keys.generate('RS256');
  await server.start(undefined, '127.0.0.1');
  t.after(() => server.stop());
  return { server, endpoints: { AuthorizationEndpoint: `${server.issuer.url}/authorize`, TokenEndpoint: `${server.issuer.url}/token` } };
}

// A token endpoint that gives the answers one by one and keeps what it was asked.
async function tokenEndpoint(t, ...answers) {
  const asked = [];
  const server = http.createServer(async (req, res) => {
    const form = Object.fromEntries(new URLSearchParams(Buffer.concat(await req.toArray()).toString()));
    asked.push({ url: req.url, headers: req.headers, form });
    const { status = 200, type = 'application/json', body } = answers.shift();
    res.writeHead(status, { 'Content-Type': type }).end(typeof body === 'string' ? body : JSON.stringify(body));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.closeAllConnections() || server.close());
  return { asked, AuthorizationEndpoint: 'http://localhost/', TokenEndpoint: `http://127.0.0.1:${server.address().port}/token?tenant=1` };
}

async function ended(oauth2) {
  assert.ok(await succeeds(oauth2.MonitorAsync()));
  return oauth2.AuthFlowState;
}

// Where the provider would send the browser, with these parameters. STATE stands for the right state.
function redirect(url, query) {
  const params = new URL(url).searchParams;
  return fetch(`${params.get('redirect_uri')}?${query.replaceAll('STATE', params.get('state'))}`).then((answer) => answer.text());
}

test('signs in with a challenge, and refreshes', async (t) => {
  const { server, endpoints } = await provider(t);
  const seen = [];
  server.service.on('beforeResponse', (response, request) => seen.push(request.body, response.body));
  for (const method of ['S256', 's256', 'plain']) {
    const oauth2 = Object.assign(new OAuth2(), { ...endpoints, ...secrets, Scope: 'a b/c', CodeChallenge: true, CodeChallengeMethod: method, VerboseLogging: true });
    const url = must(oauth2, 'StartAuth');
    let logs = oauth2.LastErrorText;
    assert.match(url, /^[^?]*\?response_type=code&scope=a%20b%2Fc&redirect_uri=http%3A%2F%2Flocalhost%3A\d+%2F&client_id=app&state=[-\w]{43}&code_challenge=[-\w]{43}&code_challenge_method=(S256|plain)$/);
    assert.strictEqual(oauth2.AuthFlowState, 1);
    const page = await fetch(url);
    assert.strictEqual(page.headers.get('content-type'), 'text/html; charset=utf-8');
    assert.match(await page.text(), /Thank you for allowing access/);
    assert.strictEqual(await ended(oauth2), 3, oauth2.FailureInfo);
    const [form, tokens] = seen.splice(0);
    assert.deepStrictEqual([oauth2.AccessToken, oauth2.RefreshToken, oauth2.TokenType], [tokens.access_token, tokens.refresh_token, 'Bearer']);
    assert.deepStrictEqual(JSON.parse(oauth2.AccessTokenResponse), tokens);
    assert.strictEqual(form.client_secret, secrets.ClientSecret);
    logs += oauth2.FailureInfo;

    const before = oauth2.RefreshToken;
    assert.ok(await succeeds(oauth2.RefreshAccessTokenAsync()), oauth2.LastErrorText);
    logs += oauth2.LastErrorText;
    const [, renewed] = seen.splice(0);
    assert.strictEqual(oauth2.AccessToken, renewed.access_token);
    for (const secret of [form.code, form.code_verifier, secrets.ClientSecret, before, tokens.access_token, renewed.access_token, new URL(url).searchParams.get('state')]) {
      assert.ok(secret.length > 5 && !logs.includes(secret), `${secret} in ${logs}`);
    }
  }
});

test('a redirect counts only with its state', async (t) => {
  const { asked, ...endpoint } = await tokenEndpoint(t);
  const oauth2 = Object.assign(new OAuth2(), { ...endpoint, ...secrets, RedirectDenyHtml: 'D\u00E9nied' });
  for (const query of ['error=access_denied&state=STATE', 'state=STATE', 'error=access_denied']) {
    const url = must(oauth2, 'StartAuth');
    // Others end nothing, nor does the icon that a browser asks for.
    for (const other of ['', 'code=x', 'code=x&state=', 'code=x&state=STATEx', 'code=x&state=STATE&state=STATE', 'code=x&State=STATE', 'error=x&state=other']) {
      assert.strictEqual(await redirect(url, other), 'D\u00E9nied', other);
    }
    assert.strictEqual((await fetch(`${new URL(url).searchParams.get('redirect_uri')}favicon.ico`)).status, 404);
    assert.strictEqual(oauth2.AuthFlowState, 1);
    assert.strictEqual(await redirect(url, query), 'D\u00E9nied', query);
    assert.strictEqual(await ended(oauth2), 4, query);
    assert.strictEqual(oauth2.GetRedirectRequestParam('error'), query.startsWith('error') ? 'access_denied' : null);
  }
  assert.strictEqual(asked.length, 0);
});

test('a browser may open connections that it does not use, and others knock, too', async (t) => {
  const { asked, ...endpoint } = await tokenEndpoint(t, { body: { access_token: 'x' } });
  const oauth2 = Object.assign(new OAuth2(), { ...endpoint, ...secrets, ClientSecret: '', ListenPort: freePort() });
  const url = must(oauth2, 'StartAuth');
  const others = [];
  for (let i = 0; i < 3; i++) {
    others.push(net.connect(oauth2.ListenPort, '127.0.0.1').on('error', () => {}));
    await once(others[i], 'connect');
  }
  others.pop().destroy();
  others[0].write('GET /?co');
  const scanner = others.pop();
  scanner.end('GET / HTTP/1.1\r\nHo').resume();
  await once(scanner, 'close');
  assert.strictEqual(oauth2.AuthFlowState, 1);
  assert.match(await redirect(url, 'code=x&state=STATE'), /Thank you/);
  assert.strictEqual(await ended(oauth2), 3, oauth2.FailureInfo);
  assert.ok(!('client_secret' in asked[0].form)); // there is none
  for (const other of others) other.destroy();
});

test('other machines cannot reach the listener', async () => {
  const outer = Object.values(os.networkInterfaces()).flat().find((address) => !address.internal && address.family === 'IPv4');
  for (const LocalHost of ['localhost', '127.0.0.1', 'none', '']) {
    const oauth2 = Object.assign(new OAuth2(), { LocalHost, ListenPort: freePort() });
    must(oauth2, 'StartAuth');
    const reaches = (host) => new Promise((resolve) => {
      const socket = net.connect(oauth2.ListenPort, host, () => resolve(true)).on('error', () => resolve(false));
      socket.on('connect', () => socket.destroy());
    });
    if (outer) assert.strictEqual(await reaches(outer.address), false, LocalHost);
    assert.strictEqual(await reaches('127.0.0.1'), true);
    must(oauth2, 'Cancel');
    assert.strictEqual(await ended(oauth2), 5);
  }
  const overIpv6 = Object.assign(new OAuth2(), { AuthorizationEndpoint: 'http://localhost/', LocalHost: '::1' });
  assert.match(await redirect(must(overIpv6, 'StartAuth'), ''), /will not have access/);
});

test('a flow ends when it is cancelled, and when another one begins', async () => {
  const port = freePort();
  const oauth2 = Object.assign(new OAuth2(), { AuthorizationEndpoint: 'https://Google.test/a?b=c', ListenPort: port, AppCallbackUrl: 'http://localhost/' });
  const first = must(oauth2, 'StartAuth');
  assert.ok(first.startsWith('https://Google.test/a?b=c&response_type=code&access_type=offline&prompt=consent&redirect_uri=http%3A%2F%2Flocalhost%2F&client_id=&state='), first);
  assert.notStrictEqual(must(oauth2, 'StartAuth'), first); // at the same port
  must(oauth2, 'Cancel');
  assert.strictEqual(await ended(oauth2), 5);
  assert.match(oauth2.FailureInfo, /Application cancelled/);

  const taken = net.createServer().listen(port, '127.0.0.1');
  await once(taken, 'listening');
  assert.strictEqual(oauth2.StartAuth(), null);
  Object.assign(oauth2, { ListenPortRangeEnd: port + 3, AppCallbackUrl: '' });
  assert.match(must(oauth2, 'StartAuth'), new RegExp(`localhost%3A(${port + 1}|${port + 2}|${port + 3})%2F`));
  must(oauth2, 'Cancel');
  taken.close();
});

test('what the token endpoint may answer', async (t) => {
  const { asked, ...endpoint } = await tokenEndpoint(t,
    { type: 'text/plain', body: 'access_token=a%26b&Token_Type=bearer' },
    { status: 400, body: { error: 'invalid_grant', refresh_token: 'hidden-one' } },
    { type: 'application/octet-stream', body: ' {"access_token":"n\\u0065w","refresh_token":""}' },
    { status: 500, body: { access_token: 'even so' } },
    { status: 503, body: 'busy' },
    { type: 'text/html', body: 'Welcome to our network! Please sign in.' },
    { body: { access_token: 1, x: 'y' } });
  const oauth2 = Object.assign(new OAuth2(), { ...endpoint, ...secrets, UseBasicAuth: true });
  let url = must(oauth2, 'StartAuth');
  await redirect(url, 'code=a%2Bb&state=STATE');
  assert.strictEqual(await ended(oauth2), 3);
  assert.deepStrictEqual([oauth2.AccessToken, oauth2.TokenType, oauth2.RefreshToken], ['a&b', 'bearer', '']);
  assert.strictEqual(asked[0].url, '/token?tenant=1');
  assert.strictEqual(asked[0].headers.authorization, `Basic ${btoa(`${secrets.ClientId}:${secrets.ClientSecret}`)}`);
  assert.deepStrictEqual(asked[0].form, { code: 'a+b', redirect_uri: new URL(url).searchParams.get('redirect_uri'), scope: '', grant_type: 'authorization_code' });

  url = must(oauth2, 'StartAuth');
  await redirect(url, 'code=x&state=STATE');
  assert.strictEqual(await ended(oauth2), 5);
  assert.match(oauth2.FailureInfo, /Response status code: 400[^]*invalid_grant/);
  assert.ok(!oauth2.FailureInfo.includes('hidden-one'));

  // A refresh keeps the refresh token when none comes back.
  oauth2.RefreshToken = ' keep me\n';
  must(oauth2, 'SetRefreshHeader', 'X-One', '1');
  must(oauth2, 'SetRefreshHeader', 'X-Two', '2');
  must(oauth2, 'SetRefreshHeader', 'X-One', '');
  for (const [ok, token] of [[true, 'new'], [true, 'even so'], [false, 'even so'], [false, 'even so'], [false, '']]) {
    assert.deepStrictEqual([await succeeds(oauth2.RefreshAccessTokenAsync()), oauth2.AccessToken, oauth2.RefreshToken], [ok, token, 'keep me']);
  }
  assert.deepStrictEqual(asked[2].form, { refresh_token: 'keep me', scope: '', grant_type: 'refresh_token' });
  assert.strictEqual(asked[2].headers.authorization, asked[0].headers.authorization);
  assert.deepStrictEqual([asked[2].headers['x-one'], asked[2].headers['x-two']], [undefined, '2']);
});

test('tokens go only to a server with a good certificate, unless the script lends a connection', async (t) => {
  const { endpoints } = await provider(t, dataFile('tls/peer.key'), dataFile('tls/server.pem'));
  const oauth2 = Object.assign(new OAuth2(), { ...endpoints, ...secrets });
  await redirect(must(oauth2, 'StartAuth'), 'code=x&state=STATE');
  assert.strictEqual(await ended(oauth2), 5);
  assert.match(oauth2.FailureInfo, /Connect to token endpoint failed/);

  must(oauth2, 'UseConnection', new Socket());
  await redirect(must(oauth2, 'StartAuth'), 'code=x&state=STATE');
  assert.strictEqual(await ended(oauth2), 3, oauth2.FailureInfo);
});

test('a socket that leads to another provider gets none of the secrets', async (t) => {
  const [a, b] = [await tokenEndpoint(t, { body: { access_token: 'a' } }), await tokenEndpoint(t, { body: { access_token: 'b' } })];
  const oauth2 = Object.assign(new OAuth2(), { ...secrets, RefreshToken: 'x' }), socket = new Socket();
  must(oauth2, 'UseConnection', socket);
  for (const [endpoint, token] of [[a, 'a'], [b, 'b']]) {
    oauth2.TokenEndpoint = endpoint.TokenEndpoint;
    assert.ok(await succeeds(oauth2.RefreshAccessTokenAsync()), oauth2.LastErrorText);
    assert.deepStrictEqual([oauth2.AccessToken, endpoint.asked.length], [token, 1]);
  }
  oauth2.TokenEndpoint = b.TokenEndpoint.replace('http:', 'https:'); // nor does a server that speaks no TLS
  assert.strictEqual(await succeeds(oauth2.RefreshAccessTokenAsync()), false);
  assert.strictEqual(b.asked.length, 1);
});
