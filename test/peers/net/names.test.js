'use strict';
// Names, as a real name server tells them. It has a network of its own, where the system asks nobody else.
const test = require('node:test');
const assert = require('node:assert');
const path = require('node:path');
const { run, lacks } = require('../../support');

// Runs inside that network, and prints what it finds.
function lookUp() {
  const { Socket, Global } = require(process.argv[1]);
  const { spawn, spawnSync } = require('node:child_process');
  const socket = new Socket();
  const server = (...names) => {
    const child = spawn('dnsmasq', ['-k', '--conf-file=/dev/null', '--no-resolv', '--no-hosts', '--local=/test/', '--user=root',
      '--listen-address=127.0.0.1', '--bind-interfaces', ...names], { stdio: 'ignore' });
    for (let i = 0; i < 500 && spawnSync('grep', ['-q', ':0035 ', '/proc/net/udp']).status !== 0; i++) socket.SleepMs(10);
    return child;
  };
  const find = (name) => socket.DnsLookup(name, 3000);
  const found = [];
  const first = server('--host-record=a.test,192.0.2.1', '--host-record=www.b.test,192.0.2.2', '--cname=c.test,a.test',
    '--host-record=six.test,::1', '--host-record=here.test,127.0.0.1');
  found.push(['a.test', '<B.test>', 'https://c.test/x', 'six.test', 'none.d.test'].map(find));
  const listener = new Socket();
  listener.BindAndListen(0, 5);
  found.push(socket.Connect('here.test', listener.ListenPort, false, 3000), socket.RemoteIpAddress);
  new Global().EnableDnsCaching = true;
  find('a.test');
  first.kill('SIGSTOP'); // a server that takes questions and never answers
  const start = Date.now();
  found.push(find('a.test'), socket.DnsLookup('other.test', 300), Date.now() - start < 2500);
  console.log(JSON.stringify(found));
  first.kill('SIGKILL');
}

test('look-ups with dnsmasq', { skip: lacks('dnsmasq') }, () => {
  const loopbackUp = `import fcntl, socket, struct
s = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
fcntl.ioctl(s, 0x8914, struct.pack('16sH14s', b'lo', 1, b''))`;
  const script = 'echo nameserver 127.0.0.1 >/etc/resolv.conf; python3 -c "$0" && exec "$1" -e "$2" "$3"';
  const found = run('unshare', ['-n', 'sh', '-c', script, loopbackUp, process.execPath, `(${lookUp})()`,
    path.join(__dirname, '../../..')], { from: 'dnsmasq' });
  assert.deepStrictEqual(JSON.parse(found), [['192.0.2.1', '192.0.2.2', '192.0.2.1', null, null], true, '127.0.0.1', '192.0.2.1', null, true]);
});
