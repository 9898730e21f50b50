'use strict';
const test = require('node:test');
const assert = require('node:assert');
const http = require('node:http');
const { execFile } = require('node:child_process');
const { promisify } = require('node:util');
const { tolvane, scratch, run, must, freePort, serve, lacks } = require('../../support.js');
const { environmentFor } = require('../../servers');

const dir = scratch();
const ntlm = (settings) => Object.assign(new tolvane.Ntlm(), settings);

test('curl gives the published answers to our challenge', async () => {
  const server = ntlm({ Flags: 'ABCHM', TargetName: 'SERVER', ServerChallenge: 'ASNFZ4mrze8=' });
  let answer;
  const listener = http.createServer((request, response) => {
    const message = /^NTLM (.*)/.exec(request.headers.authorization || '')?.[1];
    if (message && Buffer.from(message, 'base64')[8] === 3) {
      answer = must(server, 'ParseType3', message);
      return response.end('in');
    }
    response.writeHead(401, { 'WWW-Authenticate': message ? `NTLM ${must(server, 'GenType2', message)}` : 'NTLM' });
    return response.end();
  });
  await new Promise((resolve) => listener.listen(0, '127.0.0.1', resolve));
  const { stdout } = await promisify(execFile)('curl', ['-sS', '--noproxy', '*', '--max-time', '30', '--ntlm', '-u', 'Domain\\User:Password',
    `http://127.0.0.1:${listener.address().port}/`], { env: environmentFor('curl') }).finally(() => listener.close());
  assert.strictEqual(stdout, 'in');
  for (const expected of ['<domain>Domain</domain>', '<username>User</username>',
    '<ntChallengeResponse>67C43011F30298A2AD35ECE64F16331C44BDBED927841F94<', '<lmChallengeResponse>98DEF7B87F88AA5DAFE2DF779688A172DEF11C7D5CCDEF13<'])
    assert.ok(answer.includes(expected), answer);
});

test('Cyrus SASL lets us in, with both versions', { skip: lacks('sasl') }, async (t) => {
  dir('sample.conf', `pwcheck_method: auxprop\nauxprop_plugin: sasldb\nsasldb_path: ${dir('db')}\n`);
  run('saslpasswd2', ['-p', '-f', dir('db'), '-c', '-u', 'host.test', 'joe'], { from: 'sasl', input: 'Secret1\n' });
  for (const [NtlmVersion, Password, accepted] of [[1, 'Secret1', true], [2, 'Secret1', true], [1, 'secret1', false], [2, 'secret1', false]]) {
    const client = ntlm({ UserName: 'joe', Password, NtlmVersion });
    const server = await serve(t, ['stdbuf', '-oL', 'sasl-sample-server', '-m', 'NTLM', '-s', 'imap', '-u', 'host.test'],
      { from: 'sasl', env: { ...process.env, SASL_CONF_PATH: dir() } });
    // It speaks on its standard input and output, each line in base64.
    const heard = async (pattern) => {
      for (const end = Date.now() + 20e3; ; await new Promise((resolve) => setTimeout(resolve, 5))) {
        const found = pattern.exec(server.log());
        if (found) return found;
        assert.ok(Date.now() < end, server.log());
      }
    };
    await heard(/Waiting for client mechanism/);
    server.stdin.write(`C: ${Buffer.concat([Buffer.from('NTLM\0'), Buffer.from(must(client, 'GenType1'), 'base64')]).toString('base64')}\n`);
    const [, challenge] = await heard(/S: (TlRMTVNTUAAC\S+)\n/);
    server.stdin.write(`C: ${must(client, 'GenType3', challenge)}\n`);
    const [verdict] = await heard(/srv message 1|authentication failure/);
    assert.strictEqual(verdict === 'srv message 1', accepted, server.log());
  }
});

test('Apache takes the messages as "NTLM" and as "Negotiate"', { skip: lacks('apache-ntlm') }, async (t) => {
  const port = freePort(), modules = ['mpm_event', 'authn_core', 'authz_core', 'authz_user', 'auth_gssapi', 'dir'];
  dir('htdocs/index.html', 'in');
  dir('users', 'DOM:joe:Secret1\n');
  dir('mech', 'gssntlmssp_v1 1.3.6.1.4.1.311.2.2.10 /usr/lib/x86_64-linux-gnu/gssntlmssp/gssntlmssp.so\n');
  run('chmod', ['-R', 'a+rX', dir()]);
  dir('httpd.conf', `${modules.map((name) => `LoadModule ${name}_module /usr/lib/apache2/modules/mod_${name}.so`).join('\n')}
    ServerRoot ${dir()}\nListen 127.0.0.1:${port}\nPidFile ${dir('pid')}\nErrorLog ${dir('errors')}\nMutex file:${dir()}\nServerName localhost
    User www-data\nGroup www-data\nDocumentRoot ${dir('htdocs')}
    <Location />\nAuthType GSSAPI\nAuthName x\nGssapiAllowedMech ntlmssp\nGssapiConnectionBound On\nRequire valid-user\n</Location>`);
  await serve(t, ['apache2', '-X', '-f', dir('httpd.conf')],
    { port, from: 'apache-ntlm', env: { ...process.env, NTLM_USER_FILE: dir('users'), GSS_MECH_CONFIG: dir('mech') } });
  for (const [scheme, Password, status] of [['NTLM', 'Secret1', 200], ['Negotiate', 'Secret1', 200], ['NTLM', 'secret1', 401]]) {
    const agent = new http.Agent({ keepAlive: true, maxSockets: 1 }); // the login belongs to the connection
    const get = (message) => new Promise((resolve, reject) => {
      const headers = { Authorization: `${scheme} ${message}` };
      http.get({ host: '127.0.0.1', port, agent, headers }, (r) => r.resume().on('end', () => resolve(r))).on('error', reject);
    });
    const client = ntlm({ Flags: 'ABCHMQU', NtlmVersion: 2, UserName: 'joe', Domain: 'DOM', Password });
    const challenge = await get(must(client, 'GenType1'));
    const answer = await get(must(client, 'GenType3', challenge.headers['www-authenticate'].replace(`${scheme} `, '')));
    assert.strictEqual(answer.statusCode, status, scheme);
    agent.destroy();
  }
});
