'use strict';
// Runs a command on a server, shows what it prints, and ends with its exit status:
//   node run-command.js HOST PORT FINGERPRINT USER KEY-FILE COMMAND
const { Ssh, SshKey } = require('tolvane');
const [host, port, fingerprint, user, keyFile, command] = process.argv.slice(2);

const ssh = new Ssh();
const must = (ok, log = ssh.LastErrorText) => ok || (() => { throw new Error(log); })();
must(ssh.Connect(host, +port));
// Anybody could answer there. So compare the server's key with the one you know, before you log in.
if (ssh.HostKeyFingerprint !== fingerprint) throw new Error(`This server has the key ${ssh.HostKeyFingerprint}`);

const key = new SshKey();
must(key.FromOpenSshPrivateKey(key.LoadText(keyFile) || ''), key.LastErrorText);
must(ssh.AuthenticatePk(user, key));

const channel = ssh.OpenSessionChannel();
must(channel > 0 && ssh.SendReqExec(channel, command));
for (let size; (size = ssh.ChannelRead(channel)) !== 0;) { // 0 is the end, -1 a failure
  must(size > 0);
  process.stdout.write(ssh.GetReceivedData(channel));
}
must(ssh.ChannelReceiveToClose(channel)); // the status may come last
process.exitCode = ssh.GetChannelExitStatus(channel);
ssh.Disconnect();
