'use strict';
// Mail servers of domains, as a real name server tells them. It has a network of its own.
const assert = require('node:assert');
const path = require('node:path');
const { test } = require('node:test');
const { run, lacks } = require('../../support');

function lookUp() { // runs inside that network
  const { MailMan } = require(process.argv[1]);
  const { spawn, spawnSync } = require('node:child_process');
  const mailman = new MailMan();
  const server = spawn('dnsmasq', ['-k', '--conf-file=/dev/null', '--no-resolv', '--no-hosts', '--local=/test/', '--user=root',
    '--listen-address=127.0.0.1', '--bind-interfaces', '--mx-host=a.test,second.a.test,10', '--mx-host=a.test,first.a.test,5',
    '--mx-host=xn--bcher-kva.test,mx.b.test,1', '--mx-host=none.test,.,0', '--host-record=real.test,127.0.0.9', '--cname=alias.test,real.test'], { stdio: 'ignore' });
  for (let i = 0; i < 500 && spawnSync('grep', ['-q', ':0035 ', '/proc/net/udp']).status !== 0; i++) spawnSync('sleep', ['0.01']);
  const all = mailman.MxLookupAll('Joe <joe@a.test>');
  console.log(JSON.stringify([all.GetString(0), all.GetString(1),
    ...['joe@a.test', ' a.test ', 'joe@bücher.test', 'none.test', 'alias.test', 'joe@', ''].map((name) => mailman.MxLookup(name))]));
  server.kill('SIGKILL');
}

test('MX records, the preferred one first', { skip: lacks('dnsmasq') }, () => {
  const loopbackUp = `import fcntl, socket, struct
s = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
fcntl.ioctl(s, 0x8914, struct.pack('16sH14s', b'lo', 1, b''))`;
  const script = 'echo nameserver 127.0.0.1 >/etc/resolv.conf; python3 -c "$0" && exec "$1" -e "$2" "$3"';
  const found = run('unshare', ['-n', 'sh', '-c', script, loopbackUp, process.execPath, `(${lookUp})()`, path.join(__dirname, '../../..')], { from: 'dnsmasq' });
  assert.deepStrictEqual(JSON.parse(found), ['first.a.test', 'second.a.test', 'first.a.test', 'first.a.test', 'mx.b.test', null, null, null, null]);
});
