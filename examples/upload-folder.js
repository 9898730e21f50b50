'use strict';
// Brings a folder on a server up to date over SSH: sends what is missing there, newer here, or of another size.
//
//   node upload-folder.js FOLDER HOST PORT FINGERPRINT USER KEY-FILE REMOTE-FOLDER
const { SFtp, SshKey } = require('tolvane');
const [folder, host, port, fingerprint, user, keyFile, target] = process.argv.slice(2);

const sftp = new SFtp();
const must = (ok, log = sftp.LastErrorText) => ok || (() => { throw new Error(log); })();
must(sftp.Connect(host, +port));
// Anybody could answer there. So compare the server's key with the one you know, before you log in.
if (sftp.HostKeyFingerprint !== fingerprint) throw new Error(`This server has the key ${sftp.HostKeyFingerprint}`);

const key = new SshKey();
must(key.FromOpenSshPrivateKey(key.LoadText(keyFile) || ''), key.LastErrorText);
must(sftp.AuthenticatePk(user, key) && sftp.InitializeSftp());

sftp.CreateDir(target); // fails when it is there, which is fine
must(sftp.SyncTreeUpload(folder, target, 5, true));
for (const file of sftp.SyncedFiles.split('\r\n').filter(Boolean)) console.log('sent', file);
sftp.Disconnect();
