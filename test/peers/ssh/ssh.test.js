'use strict';
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, must, lacks } = require('../../support');
const { Ssh } = tolvane;

const skip = lacks('sshd') || lacks('dropbear');
const { startSshd, startDropbear, userKey, logIn } = skip ? {} : require('./ssh_peer');

for (const [name, start] of [['OpenSSH', startSshd], ['Dropbear', startDropbear]]) {
  test(`${name} runs commands`, { skip }, async (t) => {
    const { port } = await start(t);
    const ssh = new Ssh();
    must(ssh, 'Connect', '127.0.0.1', port);
    assert.match(ssh.HostKeyFingerprint, /^ssh-rsa 2048 ([0-9a-f]{2}:){15}/);
    assert.ok(!ssh.AuthenticatePw('joe', 'wrong'));
    assert.strictEqual(ssh.AuthFailReason, 5);
    must(ssh, 'AuthenticatePk', 'joe', userKey());
    assert.strictEqual(must(ssh, 'QuickCommand', 'echo "grün $USER"; echo err >&2', 'utf-8'), 'grün joe\nerr\n');
    ssh.Disconnect();
    assert.ok(!ssh.IsConnected);
  });
}
