'use strict';
// SFtp, Scp and Ssh beside OpenSSH's sftp, scp and ssh, with OpenSSH's server and everything in memory.
const fs = require('node:fs');
const { tolvane, must, run, freePort, serve } = require('../test/support');
const { compare } = require('./bench');

(async () => {
  const folder = fs.mkdtempSync('/dev/shm/tolvane-bench-');
  process.on('exit', () => fs.rmSync(folder, { recursive: true, force: true }));
  fs.chmodSync(folder, 0o777);
  const dir = (name) => `${folder}/${name}`;
  for (const key of ['host', 'joe']) run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', dir(key)]);
  const port = freePort();
  fs.writeFileSync(dir('config'), `Port ${port}
ListenAddress 127.0.0.1
HostKey ${dir('host')}
AuthorizedKeysFile ${dir('joe.pub')}
Subsystem sftp /usr/lib/openssh/sftp-server
StrictModes no
UsePAM no
PidFile none
`);
  await serve(null, ['/usr/sbin/sshd', '-D', '-e', '-f', dir('config')], { port, from: 'sshd', users: { joe: 'Secret1' }, home: folder });

  const ForceCipher = 'aes128-gcm@openssh.com';
  const connect = (object) => {
    Object.assign(object, { ForceCipher, EnableCompression: false });
    must(object, 'Connect', '127.0.0.1', port);
    must(object, 'AuthenticatePw', 'joe', 'Secret1');
    return object;
  };
  const sftp = connect(new tolvane.SFtp());
  must(sftp, 'InitializeSftp');
  const scp = new tolvane.Scp();
  const ssh = connect(new tolvane.Ssh());
  must(scp, 'UseSsh', ssh);
  const options = ['-q', '-o', `Port=${port}`, '-c', ForceCipher, '-i', dir('joe'), '-o', 'StrictHostKeyChecking=no', '-o', 'UserKnownHostsFile=/dev/null', '-o', 'LogLevel=ERROR'];
  const theirSftp = (command) => run('sftp', [...options, '-b', '-', 'joe@127.0.0.1'], { input: `${command}\n` });
  const theirScp = (...args) => run('scp', ['-O', '-r', ...options, ...args]);

  const bytes = 512e6;
  const command = `head -c ${bytes} /dev/zero`;
  const readAll = () => {
    const channel = must(ssh, 'OpenSessionChannel');
    must(ssh, 'SendReqExec', channel, command);
    while (ssh.ChannelRead(channel) > 0) ssh.GetReceivedData(channel);
    ssh.ChannelRelease(channel);
  };
  compare('output of a command / ssh', { bytes }, readAll, () => run('ssh', [...options, 'joe@127.0.0.1', command], { stdio: 'ignore' }));
  run('sh', ['-c', `head -c ${bytes} /dev/urandom >${dir('big')}`]);
  compare('download / sftp', { bytes }, () => must(sftp, 'DownloadFileByName', 'big', dir('a')), () => theirSftp(`get big ${dir('b')}`));
  compare('upload / sftp', { bytes }, () => must(sftp, 'UploadFileByName', 'c', dir('big')), () => theirSftp(`put ${dir('big')} d`));
  compare('download / scp', { bytes }, () => must(scp, 'DownloadFile', 'big', dir('a')), () => theirScp('joe@127.0.0.1:big', dir('b')));
  compare('upload / scp', { bytes }, () => must(scp, 'UploadFile', dir('big'), 'c'), () => theirScp(dir('big'), 'joe@127.0.0.1:d'));

  const calls = 3000;
  fs.mkdirSync(dir('many'));
  for (let i = 0; i < calls; i++) fs.writeFileSync(dir(`many/${i}`), `${i} `.repeat(400));
  const fresh = () => {
    for (const name of ['ours', 'theirs']) {
      fs.rmSync(dir(name), { recursive: true, force: true });
      fs.mkdirSync(dir(name));
      fs.chmodSync(dir(name), 0o777);
    }
  };
  const unit = { calls, turns: 3, tidy: fresh };
  fresh();
  compare('many small ones down / sftp', unit, () => must(sftp, 'SyncTreeDownload', 'many', dir('ours'), 0, true), () => theirSftp(`get -r many ${dir('theirs')}`));
  compare('many small ones up / sftp', unit, () => must(sftp, 'SyncTreeUpload', dir('many'), 'ours', 0, true), () => theirSftp(`put -r ${dir('many')} theirs`));
  compare('many small ones down / scp', unit, () => must(scp, 'SyncTreeDownload', 'many', dir('ours'), 0, true), () => theirScp('joe@127.0.0.1:many', dir('theirs')));
  compare('many small ones up / scp', unit, () => must(scp, 'SyncTreeUpload', dir('many'), 'ours', 0, true), () => theirScp(dir('many'), 'joe@127.0.0.1:theirs'));
  process.exit();
})();
