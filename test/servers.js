'use strict';
// Servers and clients for the tests of everything that talks to somebody. test/support.js hands these functions on.
//
// A public method blocks the thread of the script, so whoever it talks to runs in a process of its own. That process
// ends with the test, also when the test fails, hangs or is killed.
//
// A real program. The promise is kept once it listens:
//
//   test('reads what openssl sends', async (t) => {
//     const port = freePort();
//     const server = await serve(t, ['openssl', 's_server', '-accept', port, '-cert', cert, '-key', key, '-rev'], { port });
//     must(socket, 'Connect', '127.0.0.1', port, true, 5000);
//     ... server.log() is what the program has printed, and server.stdin.write('text\n') what it reads
//
// One server for all tests of a file has null in the place of t. A server that greets its clients, and is slow to do so
// at first (mail, FTP), is started with { port, greets: true }.
//
// A program that must not be installed, since it would then start on the user's machine, is unpacked from its Debian
// package, once for each checkout. tools/packages.txt names the packages, under "servers". The program sees them in
// their usual places, has root's rights, a /etc, /var and /run of its own, and the users that the packages want:
//
//   test('reads mail from dovecot', { skip: lacks('dovecot') }, async (t) => {
//     await serve(t, ['dovecot', '-F', '-c', config], { port, greets: true, from: 'dovecot' });
//     run('doveadm', ['-c', config, 'save', '-u', 'joe', '-m', 'INBOX', file], { from: 'dovecot' });
//
// With { users: { joe: 'Secret1' }, home: folder } there are such users besides.
//
// A peer that plays a part, for all that no real program does on request. It has one dialogue for each connection:
//
//   const peer = await playServer(t, ['220 hello\r\n', /^EHLO (\S+)\r\n/, '250 ok\r\n', /^QUIT\r\n/]);
//   ... connect to peer.port, and talk
//   assert.match(await peer.heard(), /EHLO/); // all that came; it throws when a line did not come
//   await playClient(t, port, ['hello\r\n', /hello/]); // connects, as soon as somebody listens there
//
// The steps of a dialogue:
//   a text or a Buffer   is sent
//   a RegExp             waits until it matches what came since the last match (bytes as Latin-1 characters)
//   a number             is a pause in milliseconds; Infinity waits until the other side has closed
//   { tls: options }     begins TLS on the connection, with the options of Node's tls.TLSSocket, such as key and cert
//   { reset: true }      breaks the connection off
//   a function           async (peer) => ..., with peer.send(data), await peer.expect(regexp) and peer.socket. It runs in
//                        the other process, so it can use require, but nothing from outside.
// After the last step the connection is closed.
//
// Between a client and a real server stands breakOff(t, port, 5000): it lets so many bytes of the server pass, and then
// closes the first connection. Those that follow stay whole. The result has the port to call.
const assert = require('node:assert');
const { fork, spawn, spawnSync } = require('node:child_process');
const fs = require('node:fs');
const net = require('node:net');
const os = require('node:os');
const path = require('node:path');

const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));

// The TCP sockets of this machine, as [port, whether it listens].
function sockets() {
  return ['tcp', 'tcp6'].flatMap((table) => {
    const lines = fs.readFileSync(`/proc/net/${table}`, 'latin1').trim().split('\n').slice(1);
    return lines.map((line) => line.trim().split(/\s+/)).map((field) => [parseInt(field[1].split(':')[1], 16), field[3] === '0A']);
  });
}
const listensAt = (port) => sockets().some(([used, listens]) => listens && used === port);

// Below the ports that the system gives to connections, so that none of them takes it before the server does. Each call
// gives another one.
const givenPorts = new Set();
function freePort() {
  const used = new Set(sockets().map(([port]) => port));
  for (;;) {
    const port = 10000 + Math.floor(Math.random() * 22000);
    if (used.has(port) || givenPorts.has(port)) continue;
    givenPorts.add(port);
    return port;
  }
}

// Under the sanitizers Node runs with their library preloaded, which other programs must not inherit.
function environmentFor(program, env = process.env) {
  env = { ...env };
  if (program !== process.execPath) delete env.LD_PRELOAD;
  return env;
}

// The first process leads a group. It waits for the end of the test's process, which closes its end of 3, and then ends
// the group. What Node calls a pipe is a socket, which some servers take for a client; hence the "cat".
const keeper = `exec 4<&0
{ read -r _ <&3; kill -KILL 0; } &
cat <&4 3<&- 4<&- | "$@" 3<&- 4<&- &
exec 3<&- 4<&-
wait $!`;

async function serve(t, [program, ...args], { port, greets = false, env, cwd, timeout = 20e3, ...place } = {}) {
  const log = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-server-')), 'log');
  const logFile = fs.openSync(log, 'a');
  const child = spawn('sh', ['-c', keeper, 'sh', ...inside([program, ...args], place).map(String)], {
    cwd, env: environmentFor(program, env), detached: true, stdio: ['pipe', logFile, logFile, 'pipe'],
  });
  fs.closeSync(logFile);
  child.unref();
  for (const pipe of [child.stdin, child.stdio[3]]) {
    pipe.unref();
    pipe.on('error', () => {}); // the program has ended
  }
  const exited = new Promise((resolve) => child.on('exit', resolve));
  exited.then(() => child.stdio[3].destroy());
  const server = {
    port,
    stdin: child.stdin,
    log: () => fs.readFileSync(log, 'utf8'),
    async stop() {
      if (child.exitCode === null && child.signalCode === null) process.kill(-child.pid, 'SIGKILL');
      child.ref();
      await exited;
      fs.rmSync(path.dirname(log), { recursive: true, force: true });
    },
  };
  if (t) t.after(server.stop);
  else process.on('exit', () => fs.rmSync(path.dirname(log), { recursive: true, force: true }));

  for (const end = Date.now() + timeout; port && !(listensAt(port) && (!greets || await greetsAt(port))); await pause(5)) {
    const ended = child.exitCode !== null || child.signalCode !== null;
    if (ended || Date.now() > end) assert.fail(`${program} ${ended ? 'has ended' : `does not serve port ${port}`}: ${server.log()}`);
  }
  return server;
}

function greetsAt(port) {
  return new Promise((resolve) => {
    const socket = net.connect(port, '127.0.0.1').setTimeout(2000, () => socket.destroy());
    socket.once('data', () => resolve(true)).once('close', () => resolve(false)).on('error', () => {});
    socket.once('data', () => socket.destroy());
  });
}

// --- Programs from packages that are not installed ---

const peersFolder = path.join(__dirname, '../build/peers');

function output(program, args, options) {
  const result = spawnSync(program, args, { encoding: 'utf8', maxBuffer: 1 << 28, ...options });
  if (result.status !== 0) throw new Error(`${program} ${args.slice(0, 3).join(' ')}: ${result.error || result.stderr.trim()}`);
  return result.stdout;
}

// The folder into which a server's packages are unpacked, with those that they need and this machine lacks.
function unpacked(name) {
  const list = fs.readFileSync(path.join(__dirname, '../tools/packages.txt'), 'utf8');
  const packages = list.match(new RegExp(`^${name}: (.*)$`, 'm'))?.[1].split(' ');
  assert.ok(packages, `tools/packages.txt names no packages for ${name}`);
  const folder = path.join(peersFolder, [name, ...packages].join('+'));
  if (fs.existsSync(folder)) return folder;

  fs.mkdirSync(peersFolder, { recursive: true });
  const work = fs.mkdtempSync(path.join(peersFolder, '.new-'));
  try {
    const needed = () => output('apt-get', ['install', '-s', '--no-install-recommends', ...packages]).match(/(?<=^Inst )\S+/gm) || [];
    let all;
    try {
      all = needed();
    } catch { // a new machine has no lists yet
      output('apt-get', ['-o', 'DPkg::Lock::Timeout=300', 'update', '-qq']);
      all = needed();
    }
    output('apt-get', ['download', '-qq', ...new Set([...packages, ...all])], { cwd: work });
    const root = path.join(work, 'root');
    for (const file of fs.readdirSync(work)) output('dpkg', ['-x', file, 'root'], { cwd: work });
    // On a machine these are links into usr/.
    for (const top of ['bin', 'sbin', 'lib'].filter((top) => fs.existsSync(path.join(root, top)))) {
      fs.cpSync(path.join(root, top), path.join(root, 'usr', top), { recursive: true, verbatimSymlinks: true });
    }
    for (const top of ['usr', 'etc', 'var']) fs.mkdirSync(path.join(root, top), { recursive: true });
    try {
      fs.renameSync(root, folder);
    } catch (error) {
      if (!fs.existsSync(folder)) throw error; // else another test was quicker
    }
    return folder;
  } finally {
    fs.rmSync(work, { recursive: true, force: true });
  }
}

// Why the server cannot run here, for the option "skip" of a test, or false. In CI that is a failure.
function lacks(name) {
  try {
    unpacked(name);
    output('unshare', [...namespace(), 'true']);
    return false;
  } catch (error) {
    if (process.env.CI) throw error;
    return `${name} cannot be unpacked or run: ${error.message}`;
  }
}

// Without root's rights a program gets them only over what belongs to the user, which not every server is content with.
const namespace = () => [...(process.getuid() === 0 ? [] : ['-r']), '-m', '-p', '-f', '--kill-child', '--mount-proc'];

const systemUsers = ['postfix', 'postdrop', 'dovecot', 'dovenull', 'sshd', 'ftp', 'proftpd', 'nginx', 'www-data', 'tinyproxy'];

const mountPackages = `set -e
mount -t tmpfs tmpfs /mnt
for top in usr etc var; do
  mkdir /mnt/$top /mnt/$top.work
  mount -t overlay overlay -o "lowerdir=$0/$top:/$top,upperdir=/mnt/$top,workdir=/mnt/$top.work" /$top
done
mount -t tmpfs tmpfs /run
mkdir -p /run/sshd /run/lock
printf %s "$1" >>/etc/passwd; printf %s "$2" >>/etc/shadow; printf %s "$3" >>/etc/group
shift 3
set +e
"$@"
exit $?`;

// The command that runs a program where it belongs: among the unpacked packages of a server, or just so.
function inside(command, { from, users = {}, home = '/tmp' }) {
  if (!from) return command;
  const known = fs.readFileSync('/etc/passwd', 'utf8') + fs.readFileSync('/etc/group', 'utf8');
  const lines = { passwd: '', shadow: '', group: '' };
  [...systemUsers, ...Object.keys(users)].forEach((user, i) => {
    if (new RegExp(`^${user}:`, 'm').test(known)) return;
    const hash = user in users ? output('openssl', ['passwd', '-6', '-stdin'], { input: users[user] }).trim() : '*';
    lines.passwd += `${user}:x:${7000 + i}:${7000 + i}::${home}:/bin/sh\n`;
    lines.shadow += `${user}:${hash}:19000::::::\n`;
    lines.group += `${user}:x:${7000 + i}:\n`;
  });
  return ['unshare', ...namespace(), 'sh', '-c', mountPackages, unpacked(from), lines.passwd, lines.shadow, lines.group, ...command];
}

// --- Peers that play a part ---

let stage; // one process for all peers of this test file
let lastPart = 0;

function player() {
  if (stage) return stage;
  stage = fork(path.join(__dirname, 'scripted_peer.js'), { serialization: 'advanced', execArgv: [], env: environmentFor() });
  stage.unref();
  stage.channel.unref();
  stage.setMaxListeners(0);
  return stage;
}

// Sends an order to the player and waits for its answer.
function ask(order) {
  const child = player();
  const id = ++lastPart;
  return new Promise((resolve, reject) => {
    child.channel.ref();
    child.on('message', function answer(message) {
      if (message.id !== id) return;
      child.off('message', answer);
      if (child.listenerCount('message') === 0) child.channel.unref();
      message.error ? reject(new Error(message.error)) : resolve(message.result);
    });
    child.send({ id, ...order });
  });
}

const sendable = (steps) => steps.map((step) => (typeof step === 'function' ? { code: `${step}` } : step));

async function play(t, order) {
  const { part, port } = await ask(order);
  t?.after(() => ask({ end: part }));
  return { port, heard: (connection = 0) => ask({ heard: part, connection }) };
}

const playServer = (t, ...dialogues) => play(t, { serve: dialogues.map(sendable) });

function breakOff(t, port, bytes) {
  const passOn = (most) => Object.assign(() => {}, { toString: () => `async (peer) => {
    const server = require('net').connect({ port: ${port}, host: '127.0.0.1', noDelay: true });
    const close = () => { server.destroy(); peer.socket.end(); };
    let left = ${most};
    server.on('error', close).on('close', close).write(Buffer.from(peer.unread, 'latin1'));
    peer.socket.on('data', (bytes) => server.write(bytes)).on('close', close);
    server.on('data', (bytes) => {
      peer.socket.write(bytes.subarray(0, left));
      if ((left -= bytes.length) <= 0) close();
    });
    while (!peer.closed) await peer.change();
  }` });
  return playServer(t, [passOn(bytes)], [passOn('Infinity')], [passOn('Infinity')]);
}

const playClient = (t, port, steps) => play(t, { connect: port, steps: sendable(steps) });

module.exports = { freePort, serve, lacks, inside, playServer, playClient, breakOff, environmentFor };
