'use strict';
// Http against nginx and Apache.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must, dataFile, freePort, serve, lacks } = require('../../support');

const dir = scratch();
const client = (settings) => Object.assign(new tolvane.Http(), settings);
const page = '<p>Grüße</p>\n'.repeat(2000);
const large = crypto.randomBytes(3e6);

test('nginx', { skip: lacks('nginx') }, async (t) => {
  const [port, tlsPort] = [freePort(), freePort()];
  const [site, secure] = [`http://127.0.0.1:${port}`, `https://localhost:${tlsPort}`];
  dir('www/page.html', page);
  dir('www/large', large);
  dir('www/dav/old', 'old');
  run('chmod', ['-R', 'a+rwX', dir()]);
  dir('nginx.conf', `daemon off; master_process off; pid ${dir('pid')}; error_log ${dir('errors')}; events {}
    http {
      log_format brief '$connection $request'; access_log ${dir('access')} brief; root ${dir('www')}; charset utf-8;
      types { text/html html; }
      ${['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map((name) => `${name}_temp_path ${dir(`temp_${name}`)};`).join(' ')}
      gzip on; gzip_min_length 1;
      server {
        listen 127.0.0.1:${port}; listen 127.0.0.1:${tlsPort} ssl;
        ssl_certificate ${dataFile('tls/server.pem')}; ssl_certificate_key ${dataFile('tls/peer.key')};
        ssl_client_certificate ${dataFile('tls/root.pem')}; ssl_verify_client optional; ssl_verify_depth 3;
        location /dav/ { dav_methods PUT DELETE; client_max_body_size 10m; }
        location /small/ { dav_methods PUT; client_max_body_size 1k; }
        location /see { return 303 /page.html; }
        location /who { return 200 $ssl_client_verify; }
      }
    }`);
  await serve(t, ['nginx', '-c', dir('nginx.conf'), '-e', dir('errors')], { port, from: 'nginx' });

  await t.test('pages, compressed and behind a redirect', () => {
    const http = client();
    assert.strictEqual(must(http, 'QuickGetStr', `${site}/page.html`), page);
    assert.match(http.LastResponseHeader, /^Content-Encoding: gzip\r$/m);
    assert.strictEqual(must(http, 'PostXml', `${site}/see`, '<a/>', 'utf-8').BodyStr, page);
    http.AllowGzip = false;
    assert.strictEqual(must(http, 'QuickGetStr', `${site}/page.html`), page);
    assert.doesNotMatch(http.LastResponseHeader, /gzip/);
    assert.strictEqual(must(http, 'GetHead', `${site}/large`).ContentLength, large.length);
  });

  await t.test('files go up, come down in parts, and are deleted', () => {
    const http = client();
    must(http, 'PutBinary', `${site}/dav/a%20b`, large, 'application/octet-stream', false, false);
    assert.ok(fs.readFileSync(dir('www/dav/a b')).equals(large));
    dir('part', large.subarray(0, 1234567));
    must(http, 'ResumeDownload', `${site}/dav/a%20b`, dir('part'));
    assert.match(http.LastHeader, /^Range: bytes=1234567-\r$/m);
    must(http, 'ResumeDownload', `${site}/dav/a%20b`, dir('part')); // nothing is missing
    assert.ok(fs.readFileSync(dir('part')).equals(large));
    must(http, 'QuickDeleteStr', `${site}/dav/a%20b`);
    assert.ok(!fs.existsSync(dir('www/dav/a b')));
    must(http, 'QuickPutStr', `${site}/dav/empty`);
    assert.strictEqual(fs.statSync(dir('www/dav/empty')).size, 0);
  });

  await t.test('a refused body leaves nothing for the next request', () => {
    const http = client();
    for (let i = 0; i < 3; i++) {
      assert.strictEqual(http.PBinary('PUT', `${site}/small/x`, large, '', false, false).StatusCode, 413);
      assert.strictEqual(must(http, 'QuickGetStr', `${site}/page.html`), page);
    }
  });

  await t.test('requests share a connection', async () => {
    const http = client();
    // The server writes its log after it has answered.
    const connections = async (requests) => {
      for (const end = Date.now() + 20e3; ; await new Promise((resolve) => setTimeout(resolve, 5))) {
        const seen = fs.readFileSync(dir('access'), 'utf8').match(/^\d+(?= GET \/page\.html\?shared)/gm) ?? [];
        if (seen.length >= requests || Date.now() > end) return [seen.length, new Set(seen).size];
      }
    };
    for (let i = 0; i < 5; i++) must(http, 'QuickGetStr', `${site}/page.html?shared${i}`);
    assert.deepStrictEqual(await connections(5), [5, 1]);
    must(http, 'CloseAllConnections');
    must(http, 'QuickGetStr', `${site}/page.html?shared`);
    assert.deepStrictEqual(await connections(6), [6, 2]);
  });

  await t.test('TLS, with a certificate for the client', () => {
    const http = client();
    assert.strictEqual(must(http, 'QuickGetStr', `${secure}/who`), 'NONE');
    assert.match(http.TlsVersion, /TLS 1\.2/);
    must(http, 'SetSslClientCertPem', ['client.pem', 'sub.pem', 'peer.key'].map((name) => fs.readFileSync(dataFile(`tls/${name}`), 'utf8')).join(''), '');
    assert.strictEqual(must(http, 'QuickGetStr', `${secure}/who`), 'SUCCESS');
    const cert = must(http, 'GetServerSslCert', 'localhost', tlsPort);
    assert.strictEqual(cert.SerialNumber, new crypto.X509Certificate(fs.readFileSync(dataFile('tls/server.pem'))).serialNumber);
    assert.strictEqual(http.GetServerSslCert('127.0.0.1', port), null);
  });
});

test('Apache logs us in', { skip: lacks('apache-ntlm') }, async (t) => {
  const port = freePort();
  const modules = ['mpm_event', 'authn_core', 'authn_file', 'authz_core', 'authz_user', 'auth_basic', 'auth_digest', 'auth_gssapi', 'dir'];
  const password = 'Secret1', hash = (name, text) => crypto.createHash(name).update(text);
  for (const name of ['basic', 'digest', 'ntlm']) dir(`htdocs/${name}/index.html`, name) && dir(`htdocs/${name}/b.html`, 'b');
  dir('basic', `joe:{SHA}${hash('sha1', password).digest('base64')}\n`);
  dir('digest', `joe:x:${hash('md5', `joe:x:${password}`).digest('hex')}\n`);
  dir('users', `DOM:joe:${password}\n`);
  dir('mech', 'gssntlmssp_v1 1.3.6.1.4.1.311.2.2.10 /usr/lib/x86_64-linux-gnu/gssntlmssp/gssntlmssp.so\n');
  run('chmod', ['-R', 'a+rX', dir()]);
  const place = (name, lines) => `<Location /${name}>\n${lines}\nAuthName x\nRequire valid-user\n</Location>\n`;
  dir('httpd.conf', `${modules.map((name) => `LoadModule ${name}_module /usr/lib/apache2/modules/mod_${name}.so`).join('\n')}
    ServerRoot ${dir()}\nListen 127.0.0.1:${port}\nPidFile ${dir('httpd.pid')}\nErrorLog ${dir('httpd.errors')}\nMutex file:${dir()}\nServerName localhost
    User www-data\nGroup www-data\nDocumentRoot ${dir('htdocs')}\n` +
    place('basic', `AuthType Basic\nAuthUserFile ${dir('basic')}`) + place('digest', `AuthType Digest\nAuthUserFile ${dir('digest')}`) +
    place('ntlm', 'AuthType GSSAPI\nGssapiAllowedMech ntlmssp\nGssapiConnectionBound On'));
  await serve(t, ['apache2', '-X', '-f', dir('httpd.conf')],
    { port, from: 'apache-ntlm', env: { ...process.env, NTLM_USER_FILE: dir('users'), GSS_MECH_CONFIG: dir('mech') } });

  for (const [name, settings] of [
    ['basic', { BasicAuth: true }],
    ['digest', { DigestAuth: true }],
    ['digest', {}], // as the server asks for it
    ['ntlm', { NtlmAuth: true, LoginDomain: 'DOM' }],
  ]) {
    const http = client({ Login: 'joe', Password: password, ...settings });
    const url = `http://127.0.0.1:${port}/${name}/`;
    assert.strictEqual(must(http, 'QuickGetStr', url), name);
    assert.strictEqual(must(http, 'QuickGetStr', `${url}b.html`), 'b');
    assert.strictEqual(must(http, 'PostJson', url, '{}').BodyStr, name);
    assert.doesNotMatch(http.LastErrorText, new RegExp(password));
    http.Password = 'secret1';
    assert.strictEqual(http.QuickGetStr(url), null);
    assert.strictEqual(http.LastStatus, 401);
  }
});
