'use strict';
const assert = require('node:assert');
const { execFile } = require('node:child_process');
const crypto = require('node:crypto');
const http = require('node:http');
const net = require('node:net');
const { test } = require('node:test');
const { tolvane, must, run, lacks, freePort, playServer } = require('../../support');
const { environmentFor } = require('../../servers');
const { Socket, SshTunnel, Ssh } = tolvane;

const skip = lacks('sshd') || lacks('dropbear');
const { startSshd, startDropbear, logIn } = skip ? {} : require('./ssh_peer');

const listen = (t, server) => new Promise((resolve) => {
  t.after(() => server.close());
  server.listen(0, '127.0.0.1', () => resolve(server.address().port));
});

function openTunnel(t, sshPort, settings) {
  const tunnel = logIn(sshPort, Object.assign(new SshTunnel(), { ListenBindIpAddress: '127.0.0.1', KeepTunnelLog: true }, settings));
  must(tunnel, 'BeginAccepting', 0);
  t.after(() => tunnel.CloseTunnel(true));
  return tunnel;
}

// Sends bytes, ends its side and gives all that comes until the other side ends.
function exchange(port, bytes, host = '127.0.0.1') {
  return new Promise((resolve, reject) => {
    const parts = [];
    const socket = net.connect({ port, host, allowHalfOpen: true });
    socket.on('data', (part) => parts.push(part)).on('end', () => resolve(Buffer.concat(parts))).on('error', reject);
    socket.end(bytes);
  });
}

for (const [name, startServer] of [['OpenSSH', startSshd], ['Dropbear', startDropbear]]) {
  test(`hundreds of clients at once through ${name}`, { skip }, async (t) => {
    // Answers when the client has ended his side, and not before.
    const echo = await listen(t, net.createServer({ allowHalfOpen: true }, (socket) => {
      const hash = crypto.createHash('sha256');
      socket.on('data', (part) => hash.update(part)).on('error', () => {});
      socket.on('end', () => socket.end(Buffer.concat([hash.digest(), Buffer.alloc(100000, 'x')])));
    }));
    const tunnel = openTunnel(t, (await startServer(t)).port, { DestHostname: '127.0.0.1', DestPort: echo });
    assert.ok(!tunnel.BeginAccepting(0));
    const sizes = Array.from({ length: 300 }, (_, i) => (i % 50 ? i * 100 : 5e6));
    await Promise.all(sizes.map(async (size, i) => {
      const bytes = Buffer.alloc(size, `${i} `);
      const answer = await exchange(tunnel.ListenPort, bytes);
      assert.strictEqual(answer.length, 100032, `client ${i}`);
      assert.ok(answer.subarray(0, 32).equals(crypto.createHash('sha256').update(bytes).digest()), `client ${i}`);
    }));
    const total = sizes.reduce((a, b) => a + b);
    assert.match(must(tunnel, 'GetCurrentState'), new RegExp(`<bytesReceived>${300 * 100032}</bytesReceived><bytesSent>${total}</bytesSent>`));
    assert.ok(must(tunnel, 'CloseTunnel', true));
    assert.ok(!tunnel.IsAccepting && !tunnel.IsSshConnected());
    await assert.rejects(exchange(tunnel.ListenPort, 'x'), { code: 'ECONNREFUSED' });
  });
}

test('a SOCKS proxy for curl', { skip }, async (t) => {
  const web = await listen(t, http.createServer((request, response) => response.end(`you asked for ${request.url}`)));
  const { port } = await startSshd(t);
  const open = openTunnel(t, port, { DynamicPortForwarding: true });
  const locked = openTunnel(t, port, { DynamicPortForwarding: true, InboundSocksUsername: 'ann', InboundSocksPassword: 'pw' });
  const curl = (...args) => new Promise((resolve) => {
    execFile('curl', ['-sS', '--max-time', '20', ...args], { env: environmentFor('curl') }, (error, stdout) => resolve(error ? error.code : stdout));
  });
  const [page, answer] = [`http://localhost:${web}/page`, 'you asked for /page'];
  const at = (tunnel) => `127.0.0.1:${tunnel.ListenPort}`;
  for (const [expected, ...args] of [
    [answer, '--socks5-hostname', at(open), page],
    [answer, '--socks5', at(open), '--proxy-user', 'any:body', page],
    [answer, '--socks4a', at(open), page],
    [answer, '--socks4', at(open), `http://127.0.0.1:${web}/page`],
    [answer, '--socks5-hostname', at(locked), '--proxy-user', 'ann:pw', page],
    [97, '--socks5-hostname', at(locked), '--proxy-user', 'ann:wrong', page],
    [97, '--socks5-hostname', at(locked), page],
    [97, '--socks4a', at(locked), '--proxy-user', 'ann:', page],
    [97, '--socks5-hostname', at(open), 'http://localhost:1/'],
  ]) {
    assert.strictEqual(await curl(...args), expected, args.join(' '));
  }
  const same = await Promise.all(Array.from({ length: 20 }, () => curl('--socks5-hostname', at(open), page)));
  assert.deepStrictEqual(new Set(same), new Set([answer]));
});

test('a slow reader slows the server down', { skip }, async (t) => {
  const block = Buffer.alloc(1 << 20);
  let sent = 0;
  const source = await listen(t, net.createServer((socket) => {
    const more = () => {
      while (socket.write(block)) sent += block.length;
      sent += block.length;
    };
    socket.on('drain', more).on('error', () => {});
    more();
  }));
  const tunnel = openTunnel(t, (await startSshd(t)).port, { DestHostname: '127.0.0.1', DestPort: source });
  const socket = net.connect(tunnel.ListenPort, '127.0.0.1').pause();
  for (let before = -1; before !== sent;) {
    before = sent;
    await new Promise((resolve) => setTimeout(resolve, 500));
  }
  assert.ok(sent > 1e6 && sent < 40e6, `${sent} bytes`);
  let received = 0;
  await new Promise((resolve) => socket.on('data', (part) => (received += part.length) > 60e6 && resolve()).resume());
  must(tunnel, 'DisconnectAllClients', true);
  assert.match(tunnel.GetCurrentState(), /<clients count="0">/);
  if (!socket.closed) await new Promise((resolve) => socket.on('close', resolve));
});

test('of several tasks that connect at once, each ends the one before', async (t) => {
  const silent = await playServer(t, ...Array(8).fill([/SSH/, 200]));
  const tunnel = new SshTunnel();
  const results = await Promise.all(Array.from({ length: 8 }, () => new Promise((resolve) => {
    tunnel.ConnectAsync('127.0.0.1', silent.port).Run((task) => resolve(task.GetResultBool()));
  })));
  assert.deepStrictEqual(results, Array(8).fill(false));
  assert.ok(!tunnel.IsSshConnected());
});

test('tasks that connect, log in and go on may be started at once', { skip }, async (t) => {
  const { port } = await startSshd(t);
  const inRow = (...tasks) => Promise.all(tasks.map((task) => new Promise((resolve) => task.Run(() => resolve(task.TaskSuccess)))));
  const tunnel = Object.assign(new SshTunnel(), { DestHostname: '127.0.0.1', DestPort: port, ListenBindIpAddress: '127.0.0.1' });
  const ssh = new Ssh(), socket = new Socket();
  for (let i = 0; i < 3; i++) {
    assert.deepStrictEqual(await inRow(tunnel.ConnectAsync('127.0.0.1', port), tunnel.AuthenticatePwAsync('joe', 'Secret1'), tunnel.BeginAcceptingAsync(0)), [true, true, true]);
    must(tunnel, 'StopAccepting', true);
    assert.deepStrictEqual(await inRow(ssh.ConnectAsync('127.0.0.1', port), ssh.AuthenticatePwAsync('joe', 'Secret1'), ssh.QuickCommandAsync('true', 'utf-8')), [true, true, true]);
    assert.deepStrictEqual(await inRow(socket.SshOpenTunnelAsync('127.0.0.1', port), socket.SshAuthenticatePwAsync('joe', 'Secret1'),
      socket.ConnectAsync('127.0.0.1', port, false, 5000), socket.ReceiveStringAsync()), [true, true, true, true]);
  }
  must(tunnel, 'CloseTunnel', true);
});

test('calls that run through the same Ssh object never wait for each other in a circle', { skip }, async (t) => {
  const { port } = await startSshd(t);
  const outer = logIn(port);
  const channel = must(outer, 'OpenSessionChannel');
  must(outer, 'SendReqExec', channel, 'while echo x; do sleep 0.01; done');
  const run = (task) => new Promise((resolve) => task.Run(resolve));
  let isOver = false;
  const reading = (async () => { while (!isOver) await run(outer.ChannelReadAsync(channel)); })();
  const tunnel = new SshTunnel();
  for (let i = 0; i < 5; ++i) {
    const calls = [1, 2, 3].map(() => run(tunnel.ConnectThroughSshAsync(outer, '127.0.0.1', port)));
    for (let k = 0; k < 20; ++k) await new Promise((resolve) => setTimeout(resolve, 1, tunnel.ListenPort));
    await Promise.all(calls);
  }
  isOver = true;
  await reading;
});

test('after a lost connection the port serves the next one', { skip }, async (t) => {
  const echo = await listen(t, net.createServer((socket) => socket.pipe(socket).on('error', () => {})));
  const settings = { DestHostname: '127.0.0.1', DestPort: echo };
  const first = await startSshd(t);
  const tunnel = openTunnel(t, first.port, settings);
  const client = net.connect(tunnel.ListenPort, '127.0.0.1', () => client.write('hello'));
  await new Promise((resolve) => client.once('data', resolve));
  const ended = new Promise((resolve) => client.on('close', () => resolve('as usual')).on('error', (error) => resolve(error.code)));
  await first.stop();
  assert.strictEqual(await ended, 'ECONNRESET');
  assert.ok(!tunnel.IsSshConnected() && tunnel.IsAccepting);
  assert.match(tunnel.TunnelLog, /The SSH connection was lost\./);
  assert.strictEqual((await exchange(tunnel.ListenPort, '').catch(() => '')).length, 0);

  const outer = logIn((await startSshd(t)).port);
  const last = await startSshd(t);
  must(tunnel, 'ConnectThroughSsh', outer, '127.0.0.1', last.port);
  assert.ok(!tunnel.AuthenticatePw('joe', 'wrong'));
  must(tunnel, 'AuthenticatePw', 'joe', 'Secret1');
  assert.strictEqual((await exchange(tunnel.ListenPort, 'again')).toString(), 'again');
  must(tunnel, 'StopAccepting', true);
  tunnel.ListenBindIpAddress = '::1';
  must(tunnel, 'BeginAccepting', 0);
  assert.strictEqual((await exchange(tunnel.ListenPort, 'over IPv6', '::1')).toString(), 'over IPv6');
  must(tunnel, 'StopAccepting', true);
  must(Object.assign(new SshTunnel(), settings), 'StopAccepting', true);
});

test('a running tunnel does not keep the program alive', { skip }, async (t) => {
  const { port } = await startSshd(t);
  const program = `
    const { SshTunnel } = require(${JSON.stringify(require.resolve('../../..'))});
    const tunnel = new SshTunnel();
    tunnel.DynamicPortForwarding = true;
    if (!tunnel.Connect('127.0.0.1', ${port}) || !tunnel.AuthenticatePw('joe', 'Secret1') || !tunnel.BeginAccepting(0)) {
      throw new Error(tunnel.LastErrorText);
    }
    const socket = require('net').connect(tunnel.ListenPort, '127.0.0.1', () => socket.unref());`;
  run(process.execPath, ['-e', program], { timeout: 20e3 });
});
