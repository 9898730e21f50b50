'use strict';
// Brings a folder on an FTP server into line with a local one, under TLS. What is gone here is deleted there.
//
//   node mirror-folder.js FOLDER ftp.example.com 21 joe Secret1 backup
const { Ftp2 } = require('tolvane');
const [folder, host, port, user, password, target] = process.argv.slice(2);

const ftp = Object.assign(new Ftp2(), { Hostname: host, Port: Number(port), Username: user, Password: password });
ftp.AuthTls = true; // TLS or nothing
ftp.RequireSslCertVerify = host !== 'localhost'; // anybody could answer there, and would get the password
ftp.SyncMustNotMatch = '*.tmp';

function step(method, ...args) {
  if (!ftp[method](...args)) throw new Error(`${method} failed: ${ftp.LastReply || ftp.LastErrorText}`);
  return ftp.SyncedFiles.split('\r\n').filter(Boolean);
}

step('Connect');
if (!ftp.ChangeRemoteDir(target)) {
  step('CreateRemoteDir', target);
  step('ChangeRemoteDir', target);
}
for (const file of step('SyncRemoteTree', folder, 5)) console.log('sent', file); // missing, newer, or of another size
for (const file of step('SyncDeleteRemote', folder)) console.log('deleted', file);
ftp.Disconnect();
