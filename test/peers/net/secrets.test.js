'use strict';
// Logs in everywhere, where it is allowed and where it is refused, and then reads all logs.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const http = require('node:http');
const net = require('node:net');
const { tolvane, lacks, must, scratch } = require('../../support');
const { call, lines, listen } = require('./own_servers');
const { AuthAws, AuthAzureSAS, AuthAzureStorage, Ftp2, Http, HttpRequest, Imap, MailMan, Mht, Ntlm, OAuth1, OAuth2, Rest, SFtp, Socket, Spider, Ssh, SshKey, SshTunnel } = tolvane;

const dir = scratch();
const host = '127.0.0.1';
const base64 = (text) => Buffer.from(text).toString('base64');

// Every secret begins like this.
const secret = 'Secret1';
// How a log may tell some bytes: as they are, in hexadecimal, and in Base64 behind any number of others.
function forms(bytes) {
  const shifted = [0, 1, 2].map((n) => Buffer.concat([Buffer.alloc(n), Buffer.from(bytes)]).toString('base64').replace(/=+$/, '').slice(n && n + 1, -1));
  const hex = Buffer.from(bytes).toString('hex');
  return [...(typeof bytes === 'string' ? [bytes] : []), hex, hex.toUpperCase(), ...shifted];
}
const forbidden = forms(secret);
const told = []; // what logs have told
test.afterEach(() => assert.strictEqual(told.splice(0).join('\n\n'), ''));

function holdSilent(name, object, more = '') {
  const logs = { call: call.log, text: object.LastErrorText, xml: object.LastErrorXml, html: object.LastErrorHtml, more };
  for (const log of ['SessionLog', 'SmtpSessionLog', 'Pop3SessionLog']) logs[log] = object[log] || '';
  logs.debug = fs.existsSync(dir('debug')) ? fs.readFileSync(dir('debug'), 'latin1') : '';
  assert.ok(logs.call.length > 100 || logs.text.length > 100, `${name} has logged nothing`);
  for (const [log, text] of Object.entries(logs)) {
    for (const form of forbidden) {
      const at = text.indexOf(form);
      if (at >= 0) told.push(`${name}, ${log}: ${text.slice(Math.max(0, at - 200), at + 50)}`);
    }
  }
  fs.rmSync(dir('debug'), { force: true });
}
const talkative = (object, settings) => Object.assign(object, { VerboseLogging: true, DebugLogFilePath: dir('debug') }, 'KeepSessionLog' in object && { KeepSessionLog: true }, settings);

// ---- Mail and files ----

const challenge = () => must(Object.assign(new Ntlm(), { TargetName: 'T', NetBiosComputerName: 'C', NetBiosDomainName: 'D', ServerChallenge: base64('12345678') }), 'GenType2', must(new Ntlm(), 'GenType1'));
const questions = {
  PLAIN: [''], LOGIN: [base64('Username:'), base64('Password:')], 'CRAM-MD5': [base64('<1@x>')], NTLM: ['', challenge()],
  'DIGEST-MD5': [base64('realm="x",nonce="n",qop="auth",algorithm=md5-sess,charset=utf-8')],
};
// What servers answer while somebody logs in; nothing when all was asked.
function asks(state, line, before) {
  const [, method, initial] = /^(?:\S+ )?AUTH(?:ENTICATE)? (\S+) ?(.*)/i.exec(line) || [];
  if (method) state.questions = (questions[method] || []).slice(initial ? 1 : 0);
  const question = state.questions?.shift();
  return question === undefined ? '' : `${before}${question}\r\n`;
}
const servers = {
  smtp: (ok, method) => (line, state) => {
    if (!line) return '220 hi\r\n';
    if (/^(EHLO|HELO)/.test(line)) return `250-mx\r\n250 AUTH ${method}\r\n`;
    if (/^(RSET|NOOP|QUIT)/.test(line)) return '250 ok\r\n';
    return asks(state, line, '334 ') || (ok ? '235 in\r\n' : `535 no ${line}\r\n`); // some repeat what they got
  },
  pop3: (ok) => (line, state) => asks(state, line, '+ ') || (ok || /^$|^USER|^QUIT/.test(line) ? '+OK\r\n' : `-ERR no ${line}\r\n`),
  imap: (ok) => (line, state) => {
    if (!line && !state.tag) return '* OK hi\r\n';
    state.tag = /^(aaa\w) /.exec(line)?.[1] || state.tag;
    return asks(state, line, '+ ') || `${state.tag} ${ok || /LOGOUT/.test(line) ? 'OK' : 'NO'} ${line}\r\n`;
  },
  ftp: (ok) => (line) => ({ '': '220 hi\r\n', USER: '331 ?\r\n', ACCT: '230 ok\r\n', PASS: ok ? '332 account?\r\n' : `530 no ${line}\r\n` }[line.slice(0, 4)] || '200 ok\r\n'),
};
const lineLogins = [
  ...['PLAIN', 'LOGIN', 'CRAM-MD5', 'NTLM', 'XOAUTH2'].map((method) => ['smtp', method, (port) => {
    const login = method === 'XOAUTH2' ? { OAuth2AccessToken: `${secret}token` } : { SmtpPassword: secret };
    return [talkative(new MailMan(), { SmtpHost: host, SmtpPort: port, SmtpUsername: 'joe', SmtpAuthMethod: method, ...login }), 'OpenSmtpConnection'];
  }]),
  ...[{}, { Pop3SPA: true }, { OAuth2AccessToken: `${secret}token` }].map((settings) => ['pop3', JSON.stringify(settings), (port) =>
    [talkative(new MailMan(), { MailHost: host, MailPort: port, PopUsername: 'joe', PopPassword: secret, ...settings }), 'Pop3BeginSession']]),
  ...['LOGIN', 'PLAIN', 'CRAM-MD5', 'NTLM', 'DIGEST-MD5', 'XOAUTH2'].map((method) => ['imap', method, async (port) => {
    const imap = talkative(new Imap(), { Port: port, AuthMethod: method });
    await call(imap, 'Connect', host);
    return [imap, 'Login', 'joe', secret];
  }]),
  ...[0, 1, 3].map((method) => ['ftp', method, (port) => [talkative(new Ftp2(), { Hostname: host, Port: port, Username: 'joe', Password: secret, Account: `${secret}account`,
    ...(method && { ProxyMethod: method, ProxyHostname: host, ProxyPort: port, ProxyUsername: 'pu', ProxyPassword: `${secret}proxy` }) }), 'Connect']]),
];

test('mail and FTP', async (t) => {
  const cleanup = [];
  t.after(() => cleanup.forEach((end) => end()));
  for (const [protocol, method, client] of lineLogins) {
    for (const ok of [true, false]) {
      const [object, name, ...args] = await client(await lines(servers[protocol](ok, method), cleanup));
      const result = await call(object, name, ...args);
      if (method !== 'DIGEST-MD5') assert.strictEqual(Boolean(result), ok, `${protocol} ${method}\n${call.log}`);
      holdSilent(`${protocol} ${method} ${ok}`, object);
    }
  }
});

// ---- HTTP ----

// Asks for a login as the path says, and answers with more secrets.
async function web(ok, cleanup) {
  const asked = { basic: 'Basic realm="x"', digest: 'Digest realm="x", nonce="n", qop="auth"', ntlm: 'NTLM' };
  return listen(http.createServer((request, response) => {
    const isProxied = request.url.startsWith('http:');
    const login = request.headers[isProxied ? 'proxy-authorization' : 'authorization'];
    const scheme = asked[new URL(request.url, 'http://x/').pathname.slice(1)] || (isProxied && asked.basic);
    const next = scheme === 'NTLM' && login?.startsWith('NTLM TlRMTVNTUAAB') ? `NTLM ${challenge()}` : scheme;
    const isIn = ok && (!scheme || (login && next === scheme));
    response.writeHead(isIn ? 200 : isProxied ? 407 : 401, {
      ...(next && !isIn && { [isProxied ? 'Proxy-Authenticate' : 'WWW-Authenticate']: next }), 'Set-Cookie': `session=${secret}; Path=/`, 'Content-Type': 'application/json',
    }).end(JSON.stringify({ access_token: `${secret}access`, refresh_token: `${secret}refresh`, token_type: 'bearer', expires_in: 9 }));
  }), cleanup);
}

const client = (settings) => talkative(new Http(), { Login: 'joe', Password: secret, SaveCookies: true, SendCookies: true, CookieDir: 'memory', ...settings });
const get = (path, settings) => [path, async (port) => {
  const object = client(settings(port));
  for (let i = 0; i < 2; ++i) await call(object, 'QuickGetStr', path.replace('HOST', `${host}:${port}`));
  return object;
}];
const rest = (name, setUp) => [name, async (port) => {
  const object = talkative(new Rest());
  await call(object, 'Connect', host, port, false, false);
  setUp(object);
  await call(object, 'FullRequestNoBody', 'GET', '/x');
  return object;
}];
const webLogins = [
  get('http://HOST/basic', () => ({})),
  get('http://HOST/basic?x', () => ({ BasicAuth: true })),
  get('http://HOST/digest', () => ({ DigestAuth: true })),
  get('http://HOST/ntlm', () => ({ NtlmAuth: true })),
  get(`http://HOST/?access_token=${secret}`, () => ({ AuthToken: `${secret}token` })),
  get(`http://HOST/?key=${secret}`, () => ({})),
  get(`http://joe:${secret}@HOST/basic`, () => ({ Login: '', Password: '' })),
  get('http://HOST/oauth', () => ({ OAuth1: true, OAuthConsumerKey: 'key', OAuthConsumerSecret: `${secret}consumer`, OAuthToken: 'token', OAuthTokenSecret: `${secret}token` })),
  get('http://x.test/', (port) => ({ ProxyDomain: host, ProxyPort: port, ProxyLogin: 'pu', ProxyPassword: `${secret}proxy` })),
  get('http://x.test/ntlm', (port) => ({ ProxyDomain: host, ProxyPort: port, ProxyLogin: 'pu', ProxyPassword: `${secret}proxy`, ProxyAuthMethod: 'NTLM' })),
  ['a form', async (port) => {
    const object = client({}), request = new HttpRequest();
    Object.assign(request, { HttpVerb: 'POST', Path: '/form', ContentType: 'application/x-www-form-urlencoded' });
    for (const name of ['password', 'client_secret', 'refresh_token']) request.AddParam(name, `${secret}&${name}`);
    for (const name of ['X-Amz-Security-Token', 'X-Api-Key']) request.AddHeader(name, secret);
    await call(object, 'SynchronousRequest', host, port, false, request);
    return object;
  }],
  ['S3', async (port) => {
    const object = client({ AwsAccessKey: 'id', AwsSecretKey: `${secret}aws`, AwsEndpoint: `${host}:${port}` });
    await call(object, 'S3_ListBuckets');
    return object;
  }],
  ['Spider', async (port) => {
    const object = talkative(new Spider());
    object.Initialize(`${host}:${port}`);
    object.AddUnspidered(`http://joe:${secret}@${host}:${port}/`);
    await call(object, 'CrawlNext');
    return object;
  }],
  ['Mht', async (port) => {
    const object = talkative(new Mht());
    await call(object, 'GetMHT', `http://joe:${secret}@${host}:${port}/`);
    return object;
  }],
  ['OAuth2', async (port) => {
    const object = talkative(new OAuth2(), { TokenEndpoint: `http://${host}:${port}/token`, ClientId: 'id', ClientSecret: `${secret}client`, RefreshToken: `${secret}refresh` });
    await call(object, 'RefreshAccessToken');
    return object;
  }],
  rest('Basic', (object) => must(object, 'SetAuthBasic', 'joe', secret)),
  rest('AWS', (object) => must(object, 'SetAuthAws', Object.assign(new AuthAws(), { AccessKey: 'id', SecretKey: `${secret}aws`, ServiceName: 's3', Region: 'x' }))),
  rest('Azure', (object) => must(object, 'SetAuthAzureStorage', Object.assign(new AuthAzureStorage(), { AccessKey: base64(secret), Account: 'a', Service: 'Blob', Scheme: 'SharedKey' }))),
  rest('OAuth 1', (object) => must(object, 'SetAuthOAuth1', Object.assign(new OAuth1(), { ConsumerKey: 'k', ConsumerSecret: `${secret}c`, Token: 't', TokenSecret: `${secret}t`, OauthMethod: 'GET' }), false)),
  ['SAS', async () => {
    const object = talkative(new AuthAzureSAS(), { AccessKey: base64(secret), StringToSign: 'a,b' });
    object.SetTokenParam('a', 'a', 'x');
    object.GenerateToken();
    return object;
  }],
];

test('HTTP', async (t) => {
  const cleanup = [];
  t.after(() => cleanup.forEach((end) => end()));
  for (const [name, logIn] of webLogins) {
    for (const ok of [true, false]) {
      call.log = '';
      holdSilent(`${name} ${ok}`, await logIn(await web(ok, cleanup)));
    }
  }
});

// ---- Proxies and SSH ----

test('SOCKS', async (t) => {
  const cleanup = [];
  t.after(() => cleanup.forEach((end) => end()));
  const port = await listen(net.createServer((socket) => {
    const answers = [[5, 2], [1, 0], [5, 5, 0, 1, 0, 0, 0, 0, 0, 0]];
    socket.on('data', () => socket.write(Buffer.from(answers.shift() || [])));
  }), cleanup);
  const socket = talkative(new Socket(), { SocksVersion: 5, SocksHostname: host, SocksPort: port, SocksUsername: 'joe', SocksPassword: secret });
  await call(socket, 'Connect', host, 9, false, 1000);
  holdSilent('SOCKS', socket);
});

test('SSH', { skip: lacks('sshd') }, async (t) => {
  const { dir: home, startSshd } = require('../ssh/ssh_peer');
  const { port } = await startSshd(t, 'KbdInteractiveAuthentication yes');
  const pem = fs.readFileSync(home('user'), 'latin1');
  const [, wholeKey] = /KEY-----([^]*)-----END/.exec(pem);
  const part = Buffer.from(wholeKey, 'base64').subarray(-600, -570); // in the middle of its primes
  forbidden.push(...forms(part));
  t.after(() => forbidden.splice(-forms(part).length));
  for (const Class of [Ssh, SFtp, SshTunnel]) {
    for (const [method, ...login] of [['AuthenticatePw', 'joe', secret], ['AuthenticatePw', 'joe', `${secret}wrong`], ['AuthenticatePk', 'joe'], ['AuthenticatePk', 'nobody'], ['AuthenticatePwPk', 'joe', secret]]) {
      const object = talkative(new Class());
      assert.ok(await call(object, 'Connect', host, port), call.log);
      const key = talkative(new SshKey(), { Password: secret });
      must(key, 'FromOpenSshPrivateKey', pem);
      await call(object, method, ...login, ...(/Pk$/.test(method) ? [key] : []));
      holdSilent(`${Class.name} ${method} ${login}`, object, key.LastErrorText);
    }
  }
});
