'use strict';
// The login to SharePoint Online. One server plays the proxy and every host behind it: the site, the login service and
// the server of an organisation.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, scratch, run, must, freePort, serve } = require('../../support');

const dir = scratch();
const openssl = (...args) => run('openssl', args, { cwd: dir() });
const names = 'subjectAltName=DNS:site.test,DNS:login.microsoftonline.com,DNS:own.test';
dir('names', names);
openssl('req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-keyout', 'root.key', '-out', 'root.pem', '-subj', '/CN=Test root', '-days', '30');
openssl('req', '-newkey', 'rsa:2048', '-nodes', '-keyout', 'key', '-out', 'request', '-subj', '/CN=site.test');
openssl('x509', '-req', '-in', 'request', '-CA', 'root.pem', '-CAkey', 'root.key', '-CAcreateserial', '-out', 'cert', '-days', '30', '-extfile', 'names');

const server = (port, folder) => {
  const fs = require('fs'), http = require('http'), https = require('https');
  const site = https.createServer({ key: fs.readFileSync(`${folder}/key`), cert: fs.readFileSync(`${folder}/cert`), maxVersion: 'TLSv1.2' }, async (q, r) => {
    const body = Buffer.concat(await q.toArray()).toString(), end = (status, text, headers) => r.writeHead(status, headers).end(text);
    fs.appendFileSync(`${folder}/heard`, `${JSON.stringify({ host: q.headers.host, url: q.url, type: q.headers['content-type'], authorization: q.headers.authorization, body })}\n`);
    if (q.url === '/GetUserRealm.srf')
      return end(200, JSON.stringify(/ann/.test(body) ? { NameSpaceType: 'Federated', AuthURL: 'https://own.test/adfs/ls/' } : { NameSpaceType: 'Managed' }));
    if (/extSTS|usernamemixed/.test(q.url))
      return end(/Secret1/.test(body) ? 200 : 400, '<S:Envelope><S:Body><wsse:BinarySecurityToken Id="0">t=tok&amp;p=</wsse:BinarySecurityToken></S:Body></S:Envelope>');
    if (q.headers.authorization === 'BPOSIDCRL t=tok&p=') return end(200, 'in', { 'Set-Cookie': 'SPOIDCRL=77; path=/; secure' });
    if (/SPOIDCRL=77/.test(q.headers.cookie)) return end(200, 'the list');
    return end(401, 'who?', { 'WWW-Authenticate': 'IDCRL Type="BPOSIDCRL", EndPoint="/_vti_bin/idcrl.svc/", RootDomain="test"' });
  });
  http.createServer().on('connect', (q, socket, head) => {
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    socket.unshift(head);
    site.emit('connection', socket);
  }).listen(port, '127.0.0.1');
};

test('a name and a password become the cookie of a site', async (t) => {
  const port = freePort();
  await serve(t, [process.execPath, '-e', `(${server})(${port}, ${JSON.stringify(dir())})`], { port });
  const roots = new tolvane.TrustedRoots();
  must(roots, 'LoadCaCertsPem', dir('root.pem'));
  must(roots, 'Activate');
  const http = Object.assign(new tolvane.Http(), { ProxyDomain: '127.0.0.1', ProxyPort: port, VerboseLogging: true });
  const logIn = (name, secret) => {
    const password = new tolvane.SecureString();
    password.Append(secret);
    return http.SharePointOnlineAuth('https://site.test//', name, password, new tolvane.JsonObject());
  };
  for (const name of ['joe@site.test', 'ann@own.test']) {
    http.ClearInMemoryCookies();
    assert.ok(logIn(name, 'Secret1<&'), http.LastErrorText);
    assert.doesNotMatch(http.LastErrorText, /Secret1|t=tok/);
    assert.strictEqual(http.QuickGetStr('https://site.test/list'), 'the list');
  }
  const heard = require('node:fs').readFileSync(dir('heard'), 'utf8').trim().split('\n').map(JSON.parse);
  assert.deepStrictEqual(heard.map(({ host, url }) => host + url), [
    'site.test//', 'login.microsoftonline.com/GetUserRealm.srf', 'login.microsoftonline.com/extSTS.srf', 'site.test/_vti_bin/idcrl.svc/', 'site.test/list',
    'site.test//', 'login.microsoftonline.com/GetUserRealm.srf', 'own.test/adfs/services/trust/13/usernamemixed', 'site.test/_vti_bin/idcrl.svc/', 'site.test/list',
  ]);
  assert.deepStrictEqual([heard[2].type, heard[7].type, heard[4].authorization], ['application/xml', 'application/soap+xml; charset=utf-8', undefined]);
  assert.match(heard[2].body, /<o:Username>joe@site.test<\/o:Username>\s*<o:Password>Secret1&lt;&amp;<\/o:Password>/);
  assert.strictEqual(logIn('joe@site.test', 'wrong'), false);
  assert.match(http.LastErrorText, /Expected 200 response status code/);
});
