'use strict';
// Two folders, one here and one on a server, that people change and mirror in turn, by SFTP, SCP and FTP. After each
// mirroring both must hold what its mode promises, with its bytes and times; and one that was broken off leaves each file
// as it was or as it should be.
const fs = require('node:fs');
const path = require('node:path');
const { isDeepStrictEqual } = require('node:util');
const { SFtp, Scp, Ssh, SshKey, Ftp2 } = require('../..');
const { freePort, serve, scratch, run } = require('../support');
const { start: ftpServer } = require('../peers/ftp/servers');
const { literal } = require('./machine');

const names = ['a.txt', 'grün 日本.txt', 'a b', '.hidden', 'sub/x.txt', 'sub/deep/y.bin', '-n', "it's", 'big'];
const now = 1.6e9;

// Below a folder: { name: 'content@time' }.
function treeIn(folder) {
  // What is left of a call that broke off has another name, and is passed over.
  const files = fs.readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile() && !entry.name.endsWith('.unfinished'));
  return Object.fromEntries(files.map((entry) => {
    const file = `${entry.parentPath ?? entry.path}/${entry.name}`;
    return [file.slice(folder.length + 1), `${shown(fs.readFileSync(file, 'latin1'))}@${Math.floor(fs.statSync(file).mtimeMs / 1000)}`];
  }).sort());
}
const shown = (text) => (text.length > 30 ? `${text.slice(0, 8)}…${text.length}` : text);
const timeOf = (file) => Number(file.replace(/.*@/s, ''));
const sizeOf = (file) => Number(/…(\d+)@/.exec(file)?.[1] ?? file.indexOf('@'));

// What mirroring in a mode makes of the target.
const all = 5; // what is missing, newer or of another size; for downloads it is 6
function mirrored(from, to, mode) {
  const result = { ...to };
  for (const [name, file] of Object.entries(from)) {
    const old = to[name];
    const newer = old && timeOf(file) > timeOf(old);
    const other = old && sizeOf(file) !== sizeOf(old);
    const wanted = { 0: true, 1: !old, 2: !old || newer, 3: newer, [all]: !old || newer || other };
    if (wanted[mode]) result[name] = file;
  }
  return Object.fromEntries(Object.entries(result).sort());
}

let clock = now;
const write = (side) => ({
  weight: 3,
  make: (random) => {
    const name = random.pick(names);
    const content = name === 'big' ? `${random.below(1e6)}`.padEnd(3e6 + random.below(9), 'x') : `${random.below(1e6)}`;
    const time = ++clock;
    return {
      text: `put(${side}, ${literal(name)}, ${content.length > 99 ? `'${content.slice(0, 9).replace(/x+$/, '')}'.padEnd(${content.length}, 'x')` : literal(content)}, ${time})`,
      then: (view) => { view[side] = Object.fromEntries(Object.entries({ ...view[side], [name]: `${shown(content)}@${time}` }).sort()); },
    };
  },
});
const remove = (side) => ({
  when: (view) => Object.keys(view[side]).length > 0,
  make: (random, view) => {
    const name = random.pick(Object.keys(view[side]));
    return { text: `drop(${side}, ${literal(name)})`, then: (now) => { delete now[side][name]; } };
  },
});
const mirror = (call, from, to) => ({
  weight: 3,
  make: (random) => {
    const mode = random.pick([0, 1, 2, 2, 3, all]);
    return {
      text: `c.${call}(${mode === all && call === 'down' ? 6 : mode})`,
      then(view, done) {
        view[to] = mirrored(view[from], view[to], mode);
        if (done !== true) view.fault ??= `${call} fails`;
      },
    };
  },
});

const steps = {
  'write here': write('here'),
  'write there': write('there'),
  'remove here': remove('here'),
  'remove there': remove('there'),
  upload: mirror('up', 'here', 'there'),
  download: mirror('down', 'there', 'here'),
  'break off an upload': {
    make: () => ({
      text: 'brokenOff()',
      then(view, left) {
        const isWhole = ([name, file]) => file === view.here[name] || file === view.there[name];
        if (!Object.entries(left).every(isWhole)) view.fault ??= 'a part of a file';
        view.there = left;
      },
    }),
  },
  'connect again': { make: () => ({ text: 'c.client.Disconnect?.(), c.connect()' }) },
  'by SFTP': { make: () => ({ text: "by('sftp')" }) },
  'by SCP': { make: () => ({ text: "by('scp')" }) },
  'by FTP': { weight: 2, make: () => ({ text: "by('ftp')" }) },
};

// Each protocol in the same words.
const clients = {
  sftp({ ssh, key, here, there }) {
    const client = Object.assign(new SFtp(), { IdleTimeoutMs: 10e3 });
    return {
      client,
      connect: () => client.Connect('127.0.0.1', ssh) && client.AuthenticatePk('root', key) && client.InitializeSftp(),
      up: (mode) => client.SyncTreeUpload(here, there, mode, true),
      down: (mode) => client.SyncTreeDownload(there, here, mode, true),
    };
  },
  scp({ ssh, key, here, there }) {
    const [shell, client] = [new Ssh(), new Scp()];
    return {
      client,
      connect: () => shell.Connect('127.0.0.1', ssh) && shell.AuthenticatePk('root', key) && client.UseSsh(shell),
      up: (mode) => client.SyncTreeUpload(here, there, mode, true),
      down: (mode) => client.SyncTreeDownload(there, here, mode, true),
    };
  },
  ftp({ ftp, here }) {
    const client = Object.assign(new Ftp2(), ftp.login);
    return {
      client,
      connect: () => client.Connect() && client.ChangeRemoteDir('there'),
      up: (mode) => client.SyncRemoteTree(here, mode),
      down: (mode) => client.SyncLocalTree(here, mode),
    };
  },
};

async function open() {
  const dir = scratch();
  fs.chmodSync(dir(), 0o755);
  const ftp = await ftpServer('vsftpd', null);
  run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', dir('host')]);
  const ssh = freePort();
  const config = dir('config', `Port ${ssh}
ListenAddress 127.0.0.1
HostKey ${dir('host')}
AuthorizedKeysFile ${dir('host.pub')}
StrictModes no
PermitRootLogin yes
Subsystem sftp internal-sftp
UsePAM no
PidFile none
`);
  await serve(null, ['/usr/sbin/sshd', '-D', '-e', '-f', config], { port: ssh, from: 'sshd' });
  const key = new SshKey();
  key.FromOpenSshPrivateKey(fs.readFileSync(dir('host'), 'utf8'));
  return { ftp, ssh, key, here: dir('here'), there: `${ftp.root}/there` };
}

module.exports = {
  steps,
  open,
  async begin(world) {
    const { here, there } = world;
    for (const folder of [here, there]) {
      fs.rmSync(folder, { recursive: true, force: true });
      fs.mkdirSync(folder);
    }
    const used = [];
    const names = {
      here, there,
      by(kind) {
        names.c = clients[kind](world);
        used.push(names.c.client);
        return names.c.connect();
      },
      // A progress function that says "stop" in the midst of it.
      brokenOff() {
        const { client, up } = names.c;
        let calls = 0;
        client.PercentDone = () => ++calls > 3;
        up(0);
        client.PercentDone = undefined;
        if (client.IsConnected === false) names.c.connect(); // SFTP ends its connection with the upload
        return treeIn(there);
      },
      put(folder, name, text, time) {
        const file = `${folder}/${name}`;
        fs.mkdirSync(path.dirname(file), { recursive: true });
        fs.writeFileSync(file, text);
        fs.utimesSync(file, time, time);
      },
      drop: (folder, name) => fs.rmSync(`${folder}/${name}`),
    };
    names.by('sftp');
    return { names, view: { here: {}, there: {} }, end: () => used.forEach((client) => client.Disconnect?.()) };
  },
  async judge({ view }, world) {
    if (view.fault) return [view.fault];
    return ['here', 'there'].filter((side) => !isDeepStrictEqual(treeIn(world[side]), view[side]));
  },
};
