'use strict';
// Real SSH servers for the scripts: OpenSSH and Dropbear, with a user joe who has the password "Secret1" and a key.
const { scratch, run, serve, freePort, must, tolvane } = require('../../support');

const dir = scratch();
for (const key of ['host', 'user']) run('ssh-keygen', ['-q', '-N', '', '-t', 'rsa', '-b', '2048', '-f', dir(key)]);
run('cp', [dir('user.pub'), dir('.ssh/authorized_keys', '')]);
run('chmod', ['755', dir()]);

const place = (from) => ({ from, users: { joe: 'Secret1' }, home: dir() });

// The options are lines of its configuration; the first one of a kind counts.
function startSshd(t, ...options) {
  const port = freePort();
  const config = dir(`sshd${port}`, [...options, `Port ${port}`, 'ListenAddress 127.0.0.1', `HostKey ${dir('host')}`, 'UsePAM no',
    'StrictModes no', `AuthorizedKeysFile ${dir('.ssh/authorized_keys')}`, 'MaxStartups 500', 'MaxSessions 500',
    'Subsystem sftp internal-sftp'].join('\n') + '\n');
  return serve(t, ['/usr/sbin/sshd', '-D', '-e', '-f', config], { port, ...place('sshd') });
}

function startDropbear(t) {
  const port = freePort();
  const key = dir('dropbear');
  run('dropbearconvert', ['openssh', 'dropbear', dir('host'), key], { from: 'dropbear', stdio: 'ignore' });
  return serve(t, ['dropbear', '-F', '-E', '-r', key, '-p', `127.0.0.1:${port}`], { port, ...place('dropbear') });
}

const userKey = () => {
  const key = new tolvane.SshKey();
  must(key, 'FromOpenSshPrivateKey', must(key, 'LoadText', dir('user')));
  return key;
};

function logIn(port, object = new tolvane.Ssh()) {
  must(object, 'Connect', '127.0.0.1', port);
  must(object, 'AuthenticatePw', 'joe', 'Secret1');
  return object;
}

module.exports = { dir, startSshd, startDropbear, userKey, logIn };
