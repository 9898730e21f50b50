'use strict';
// SFtp: what a script names is what the server touches, or nothing.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { tolvane, must, lacks } = require('../../support');
const { dir, startSshd, logIn } = require('./ssh_peer');

test('a name that the server cannot have touches no other file', { skip: lacks('sshd') }, async (t) => {
  const { port } = await startSshd(t);
  const sftp = logIn(port, new tolvane.SFtp());
  must(sftp, 'InitializeSftp');
  const local = dir('local', 'new');
  const files = { 'home/x.txt': 'x', 'home/a.txt': 'a' };
  const plant = () => Object.entries(files).forEach(([name, text]) => fs.chmodSync(dir(name, text), 0o666));
  const calls = [
    ['UTF-8', '/home/x.txt', 'an absolute path is no relative one'],
    ['iso-8859-1', `${dir('home')}/Жa.txt`, 'without its first letter it is another file'],
    ['utf-8', `${dir('home')}/a.txt\0b`, 'it would end at the zero byte'],
  ];
  for (const [charset, name, why] of calls) {
    plant();
    fs.chmodSync(dir('home'), 0o777);
    sftp.FilenameCharset = charset;
    const done = [
      sftp.RemoveFile(name), sftp.UploadFileByName(name, local), sftp.DownloadFileByName(name, dir('got')),
      sftp.RenameFileOrDir(`${dir('home')}/x.txt`, name), sftp.FileExists(name, true) > 0, sftp.OpenFile(name, 'writeOnly', 'createTruncate'),
    ];
    assert.deepStrictEqual(done, [false, false, false, false, false, null], why);
    assert.deepStrictEqual(fs.readdirSync(dir('home')).map((file) => fs.readFileSync(dir(`home/${file}`), 'utf8')), ['a', 'x'], why);
  }
});
