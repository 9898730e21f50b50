'use strict';
// Two folders, one here and one on a server, that people change and mirror in turn, by SFTP, SCP and FTP. After each
// mirroring both must hold what its mode promises, with its bytes and times; and one that was broken off leaves each file
// as it was or as it should be.
const fs = require('node:fs');
const path = require('node:path');
const { isDeepStrictEqual } = require('node:util');
const { SFtp, Scp, Ssh, SshKey, Ftp2 } = require('../..');
const { breakOff, freePort, serve, scratch, run } = require('../support');
const { start: ftpServer } = require('../peers/ftp/servers');
const { literal } = require('./machine');

const names = ['a.txt', 'A.txt', 'grün 日本.txt', 'u\u0308', 'a b', '.hidden', 'sub/x.txt', 'sub/deep/y.bin', 'sub dir/*', '-n', "it's", '$(x)', '~', 'x -> y',
  '%41;"', 'big'];
const now = 1.6e9;

// Below a folder: { name: 'content@time' }, with "+x" for programs.
function treeIn(folder) {
  // What is left of a call that broke off has another name, and is passed over.
  const files = fs.readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile() && !entry.name.endsWith('.unfinished'));
  return Object.fromEntries(files.map((entry) => {
    const file = `${entry.parentPath ?? entry.path}/${entry.name}`;
    const { mtimeMs, mode } = fs.statSync(file);
    return [file.slice(folder.length + 1), `${shown(fs.readFileSync(file, 'latin1'))}@${Math.floor(mtimeMs / 1000)}${mode & 0o100 ? '+x' : ''}`];
  }).sort());
}
const shown = (text) => (text.length > 30 ? `${text.slice(0, 8)}…${text.length}` : text);
const timeOf = (file) => Number(file.replace(/.*@|\+x$/gs, ''));
const sizeOf = (file) => Number(/…(\d+)@/.exec(file)?.[1] ?? file.indexOf('@'));

// What mirroring in a mode makes of the target.
const all = 5; // what is missing, newer or of another size; for downloads it is 6
function mirrored(from, to, mode, isTaken = () => true, keepsRights = true) {
  const result = { ...to }, moved = [];
  for (const [name, file] of Object.entries(from)) {
    if (!isTaken(name)) continue;
    const old = to[name];
    const newer = old && timeOf(file) > timeOf(old);
    const other = old && sizeOf(file) !== sizeOf(old);
    const wanted = { 0: true, 1: !old, 2: !old || newer, 3: newer, [all]: !old || newer || other };
    if (!wanted[mode]) continue;
    const isProgram = old ? old.endsWith('+x') : keepsRights && file.endsWith('+x');
    result[name] = file.replace(/\+x$/, '') + (isProgram ? '+x' : '');
    moved.push(name);
  }
  return { files: Object.fromEntries(Object.entries(result).sort()), moved: moved.sort() };
}

const filters = [
  { setting: 'SyncMustMatch', patterns: '*.TXT; a*', isTaken: (name) => /\.txt$|^a/i.test(path.basename(name)) },
  { setting: 'SyncMustNotMatch', patterns: '*.txt', isTaken: (name) => !/\.txt$/i.test(name) },
  { setting: 'SyncMustMatchDir', patterns: 'sub', isTaken: (name) => !/^sub (dir)?|deep/.test(name) },
  { setting: 'SyncMustNotMatchDir', patterns: 'deep', isTaken: (name) => !name.includes('deep/') },
];

let clock = now;
const write = (side) => ({
  weight: 3,
  make: (random) => {
    const name = random.pick(names);
    const content = name === 'big' ? `${random.below(1e6)}`.padEnd(3e6 + random.below(9), 'x') : `${random.below(1e6)}`;
    const time = random.chance(0.1) ? random.below(4e9) : ++clock;
    const isProgram = random.chance(0.2);
    return {
      text: `put(${side}, ${literal(name)}, ${content.length > 99 ? `'${content.slice(0, 9).replace(/x+$/, '')}'.padEnd(${content.length}, 'x')` : literal(content)}, ${time}${isProgram ? ', 0o755' : ''})`,
      then: (view) => { view[side] = Object.fromEntries(Object.entries({ ...view[side], [name]: `${shown(content)}@${time}${isProgram ? '+x' : ''}` }).sort()); },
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
    const filter = random.chance(0.3) && random.pick(filters);
    const text = `c.${call}(${mode === all && call === 'down' ? 6 : mode})`;
    return {
      text: filter ? `only(${literal(filter.setting)}, ${literal(filter.patterns)}, () => ${text})` : text,
      then(view, done) {
        const { files, moved } = mirrored(view[from], view[to], mode, filter.isTaken, !view.kind.includes('ftpd'));
        view[to] = files;
        if (!Array.isArray(done)) view.fault ??= `${call} fails`;
        else if (!isDeepStrictEqual(done.sort(), moved)) view.fault ??= `${call} tells`;
      },
    };
  },
});

// Whatever becomes of a mirroring, each file is the old or the new one; and what says that all went well has done it.
const ways = { up: ['here', 'there'], down: ['there', 'here'] };
const broken = (end) => ({
  make: (random) => {
    const way = random.pick(Object.keys(ways)), mode = random.pick([0, 1, 2]);
    return {
      text: `${end(random)}'${way}', ${mode})`,
      then(view, { done, ...left }) {
        const plain = (file) => file?.replace(/\+x$/, '');
        const isWhole = ([name, file]) => [view.here[name], view.there[name]].some((known) => plain(known) === plain(file));
        if (![left.here, left.there].every((files) => Object.entries(files).every(isWhole))) view.fault ??= 'a part of a file';
        const [from, to] = ways[way];
        const { files } = mirrored(view[from], view[to], mode);
        if (done && Object.entries(files).some(([name, file]) => plain(file) !== plain(left[to][name]))) view.fault ??= 'no success';
        Object.assign(view, left);
      },
    };
  },
});
const by = (kind) => ({ make: () => ({ text: `by('${kind}')`, then: (view) => { view.kind = kind; } }) });

const steps = {
  'write here': write('here'),
  'write there': write('there'),
  'remove here': remove('here'),
  'remove there': remove('there'),
  upload: mirror('up', 'here', 'there'),
  download: mirror('down', 'there', 'here'),
  'break off': broken(() => 'stop('),
  'lose the connection': broken((random) => `lose(${random.below(random.pick([2e3, 4e6]))}, `),
  'remove there what is not here': {
    when: (view) => view.kind !== 'scp',
    make: () => ({
      text: 'c.prune()',
      then(view, done) {
        view.there = Object.fromEntries(Object.entries(view.there).filter(([name]) => name in view.here));
        if (!done) view.fault ??= 'prune fails';
      },
    }),
  },
  'connect again': { make: () => ({ text: 'c.client.Disconnect?.(), c.connect()' }) },
  'by SFTP': by('sftp'),
  'by SCP': by('scp'),
  'by FTP': by('vsftpd'),
  'by SFTP, version 6': by('sftp6'),
  'by FTP, ProFTPD': by('proftpd'),
};

// Each protocol in the same words. What was moved is told as a list of names.
const told = (client, done) => done && client.SyncedFiles.split('\r\n').filter((name) => name);
const clients = {
  sftp({ port, key, here, there }, settings = {}) {
    const client = Object.assign(new SFtp(), { IdleTimeoutMs: 10e3 }, settings);
    return {
      client,
      connect: () => client.Connect('127.0.0.1', port) && client.AuthenticatePk('root', key) && client.InitializeSftp(),
      up: (mode) => told(client, client.SyncTreeUpload(here, there, mode, true))?.filter?.((name) => fs.statSync(`${here}/${name}`).isFile()),
      down: (mode) => told(client, client.SyncTreeDownload(there, here, mode, true)),
      prune: () => client.SyncTreeDownload(there, here, 99, true),
    };
  },
  sftp6: (world) => clients.sftp(world, { ForceV3: false }),
  scp({ port, key, here, there }) {
    const [shell, client] = [new Ssh(), new Scp()];
    return {
      client,
      connect: () => shell.Connect('127.0.0.1', port) && shell.AuthenticatePk('root', key) && client.UseSsh(shell),
      up: (mode) => told(client, client.SyncTreeUpload(here, there, mode, true)),
      down: (mode) => told(client, client.SyncTreeDownload(there, here, mode, true)),
    };
  },
  vsftpd({ port, here }, login = { Username: 'anonymous', Password: '' }, folder = 'there') {
    const client = Object.assign(new Ftp2(), { Hostname: '127.0.0.1', Port: port }, login);
    return {
      client,
      connect: () => client.Connect() && client.ChangeRemoteDir(folder),
      up: (mode) => told(client, client.SyncRemoteTree(here, mode)),
      down: (mode) => told(client, client.SyncLocalTree(here, mode)),
      prune: () => client.SyncDeleteRemote(here),
    };
  },
  proftpd: (world) => clients.vsftpd(world, { Username: 'joe', Password: 'Secret1' }, world.there),
};

async function open() {
  const dir = scratch();
  fs.chmodSync(dir(), 0o755);
  const ftp = await ftpServer('vsftpd', null);
  run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', dir('host')]);
  const serveSsh = async (from, sftp) => {
    const port = freePort();
    // With a home of its own, so that a login runs nobody's scripts.
    const config = dir(`config${port}`, `Port ${port}
ListenAddress 127.0.0.1
HostKey ${dir('host')}
AuthorizedKeysFile ${dir('host.pub')}
StrictModes no
PermitRootLogin yes
Subsystem sftp ${sftp}
UsePAM no
PidFile none
SetEnv HOME=${dir()} LANG=C.UTF-8
`);
    await serve(null, ['/usr/sbin/sshd', '-D', '-e', '-f', config], { port, from });
    return port;
  };
  const ssh = await serveSsh('sshd', 'internal-sftp');
  const ports = {
    sftp: ssh, scp: ssh, sftp6: await serveSsh('gesftpserver', '/usr/libexec/gesftpserver'),
    vsftpd: ftp.port, proftpd: (await ftpServer('proftpd', null, { DefaultRoot: '/' })).port,
  };
  const key = new SshKey();
  key.FromOpenSshPrivateKey(fs.readFileSync(dir('host'), 'utf8'));
  return { ftp, ssh, ports, key, here: dir('here'), there: `${ftp.root}/there` };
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
      by(kind, port = world.ports[kind]) {
        names.c = clients[kind]({ ...world, port });
        names.kind = kind;
        used.push(names.c.client);
        return names.c.connect();
      },
      // A progress function that says "stop" in the midst of it.
      stop(way, mode) {
        const { client } = names.c;
        let calls = 0;
        Object.assign(client, { HeartbeatMs: 1, PercentDone: () => ++calls > 3, AbortCheck: () => ++calls > 9 });
        return names.after(names.c[way](mode));
      },
      async lose(bytes, way, mode) {
        const { port } = await breakOff(null, world.ports[names.kind], bytes);
        return names.after(names.by(names.kind, port) && names.c[way](mode));
      },
      after(done) {
        names.by(names.kind);
        return { done, here: treeIn(here), there: treeIn(there) };
      },
      only(setting, patterns, mirror) {
        names.c.client[setting] = patterns;
        const done = mirror();
        names.c.client[setting] = '';
        return done;
      },
      put(folder, name, text, time, mode = 0o644) {
        const file = `${folder}/${name}`;
        fs.mkdirSync(path.dirname(file), { recursive: true });
        fs.writeFileSync(file, text);
        fs.chmodSync(file, mode);
        fs.utimesSync(file, time, time);
      },
      drop: (folder, name) => fs.rmSync(`${folder}/${name}`),
    };
    names.by('sftp');
    return { names, view: { here: {}, there: {}, kind: 'sftp' }, end: () => used.forEach((client) => client.Disconnect?.()) };
  },
  async judge({ view }, world) {
    if (view.fault) return [view.fault];
    return ['here', 'there'].filter((side) => !isDeepStrictEqual(treeIn(world[side]), view[side]));
  },
};
