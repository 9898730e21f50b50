'use strict';
// The servers and peers of the other tests (test/servers.js): they answer, complain and go.
const test = require('node:test');
const assert = require('node:assert');
const { spawn } = require('node:child_process');
const fs = require('node:fs');
const { freePort, serve, lacks, playServer, playClient, run, dataFile } = require('../../support');

test('a server ends when the process of its test is killed', async () => {
  const port = freePort();
  const script = `require(${JSON.stringify(require.resolve('../../support'))})
    .serve(null, ['python3', '-m', 'http.server', '--bind', '127.0.0.1', ${port}], { port: ${port} }).then(() => console.log('up'));
    setInterval(() => {}, 1000);`;
  const owner = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] });
  await new Promise((resolve) => owner.stdout.once('data', resolve));
  const fetch = ['-s', '--retry', '0', `http://127.0.0.1:${port}/`];
  assert.match(`${run('curl', fetch)}`, /Directory listing/);
  owner.kill('SIGKILL');
  for (const end = Date.now() + 10e3; ; await new Promise((resolve) => setTimeout(resolve, 20))) {
    try {
      run('curl', fetch);
    } catch {
      break;
    }
    assert.ok(Date.now() < end, 'it still answers');
  }
});

test('two peers play a dialogue that turns to TLS, and say what did not come', async (t) => {
  const [cert, key] = ['pem', 'key'].map((kind) => fs.readFileSync(dataFile(`pki/signers/rsa.${kind}`)));
  const server = await playServer(t,
    ['220 hello\r\n', /^STARTTLS\r\n/, '220 go\r\n', { tls: { cert, key } }, /^secret (\d+)/, async (peer) => peer.send(`${6 * 7}`)],
    ['220 hello\r\n', /^EHLO/]);
  const client = await playClient(t, server.port, [/hello\r\n/, 'STARTTLS\r\n', /go\r\n/, { tls: {} }, 'secret 1', /^42$/]);
  assert.match(await server.heard(), /secret 1/);
  assert.match(await client.heard(), /42/);
  await playClient(t, server.port, [/hello/, 'HELO\r\n']);
  await assert.rejects(server.heard(1), { message: '/^EHLO/ did not come, but: "HELO\\r\\n"' });
});

test('a server runs from its package, which stays uninstalled', { skip: lacks('microsocks') }, async (t) => {
  const port = freePort();
  await serve(t, ['microsocks', '-i', '127.0.0.1', '-p', port, '-u', 'joe', '-P', 'pw'], { port, from: 'microsocks' });
  const web = await playServer(t, [/\r\n\r\n/, 'HTTP/1.0 200 OK\r\n\r\nthrough it']);
  const through = (login) => run('curl', ['-s', '-x', `socks5://${login}@127.0.0.1:${port}`, `http://127.0.0.1:${web.port}/`]);
  assert.throws(() => through('joe:wrong'));
  assert.strictEqual(`${through('joe:pw')}`, 'through it');
  assert.throws(() => run('microsocks', ['-h']), { code: 'ENOENT' });
});
