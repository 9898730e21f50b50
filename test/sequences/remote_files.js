'use strict';
// Single files on a server, by SFTP and FTP in turn, with handles that stay open, resumed transfers, renames and other
// programs that write to the same folder. After the last step both folders hold what each call has promised.
const fs = require('node:fs');
const { isDeepStrictEqual } = require('node:util');
const { SFtp, Scp, Ssh, StringBuilder } = require('../..');
const middleman = require('./middleman');
const trees = require('./trees');
const { Ftp2 } = require('../..');
const { literal } = require('./machine');

const names = ['a.txt', 'grün 日本', 'b', 'big'];
const texts = ['', 'x', 'zwei Zeilen\nü\n', '0123456789'.repeat(1000), 'abcdefgh'.repeat(40000)];
const some = (random, files) => random.pick(Object.keys(files));
const has = (side) => (view) => Object.keys(view[side]).length > 0;

// A call that must succeed, and what it changes.
const must = (when, make) => ({
  when,
  make: (random, view) => {
    const { text, change } = make(random, view);
    return { text, then: (now, result) => {
      if (result === false || result === null || result instanceof Error) now.fault ??= `${text.replace(/\(.*/s, '')} fails`;
      change?.(now, result);
    } };
  },
});
const onOff = [true, false];
const settings = { // that change the way, and not what arrives
  's.UploadChunkSize': [100, 4096, 1e6], 's.PreserveDate': onOff, 's.UncommonOptions': ['NoUploadPreSend', ''], 's.ForceV3': onOff, 's.EnableCompression': onOff,
  'f.Passive': onOff, 'f.UseEpsv': onOff, 'f.AuthTls': onOff, 'f.AutoXcrc': onOff, 'f.AutoGetSizeForProgress': onOff, 'f.AllowMlsd': onOff, 'f.PreferNlst': onOff,
};
const always = () => true;
const shown = (text) => (text.length > 60 ? `texts[${texts.indexOf(text)}]` : literal(text));
// What a question must answer.
const asks = (when, make) => must(when, (random, view) => {
  const { text, answer } = make(random, view);
  return { text, change: (now, result) => { if (!isDeepStrictEqual(result, answer(now))) now.fault ??= `${text.replace(/\(.*/s, '')} answers`; } };
});
const put = (call) => must(always, (random) => {
  const [name, text] = [random.pick(names), random.pick(texts)];
  return { text: call(literal(name), shown(text)), change: (now) => { now.there[name] = text; now.open = null; } };
});
const send = (call) => must(has('here'), (random, view) => {
  const [from, to] = [some(random, view.here), random.pick(names)];
  return { text: call(literal(from), literal(to)), change: (now) => { now.there[to] = now.here[from]; now.open = null; } };
});
const fetch = (call) => must(has('there'), (random, view) => {
  const [from, to] = [some(random, view.there), random.pick(names)];
  return { text: call(literal(from), literal(to)), change: (now) => { now.here[to] = now.there[from]; } };
});
// A part is there already, from whomever, or another file of that name.
const goOn = (call, side, other) => must(has(side), (random, view) => {
  const [name, share] = [some(random, view[side]), random.next()];
  const part = Math.floor(view[side][name].length * share);
  const isOther = random.chance(0.2) ? ', true' : '';
  return { text: `(cut(${side}, ${literal(name)}, ${other}, ${part}${isOther}), ${call(literal(name))})`, change: (now) => { now[other][name] = now[side][name]; now.open = null; } };
});
const isOpen = (view) => !!view.open;

const steps = {
  'sftp put': put((name, text) => `s.UploadSb(sb(${text}), there + ${name}, 'utf-8', false)`),
  'ftp put': put((name, text) => `f.PutFileFromTextData(${name}, ${text}, 'utf-8')`),
  'ftp append': must(has('there'), (random, view) => {
    const [name, text] = [some(random, view.there), random.pick(texts.slice(0, 3))];
    return { text: `f.AppendFileFromTextData(${literal(name)}, ${shown(text)}, 'utf-8')`, change: (now) => { now.there[name] += text; now.open = null; } };
  }),
  'sftp send': send((from, to) => `s.UploadFileByName(there + ${to}, here + ${from})`),
  'ftp send': send((from, to) => `f.PutFile(here + ${from}, ${to})`),
  'ftp send in pieces': send((from, to) => `f.LargeFileUpload(here + ${from}, ${to}, 100000)`),
  'sftp fetch': fetch((from, to) => `s.DownloadFileByName(there + ${from}, here + ${to})`),
  'ftp fetch': fetch((from, to) => `f.GetFile(${from}, here + ${to})`),
  'sftp goes on fetching': goOn((name) => `s.ResumeDownloadFileByName(there + ${name}, here + ${name})`, 'there', 'here'),
  'ftp goes on fetching': goOn((name) => `(f.RestartNext = true, f.GetFile(${name}, here + ${name}))`, 'there', 'here'),
  'sftp goes on sending': goOn((name) => `s.ResumeUploadFileByName(there + ${name}, here + ${name})`, 'here', 'there'),
  'ftp goes on sending': goOn((name) => `(f.RestartNext = true, f.PutFile(here + ${name}, ${name}))`, 'here', 'there'),
  'sftp remove': must(has('there'), (random, view) => {
    const name = some(random, view.there);
    return { text: `s.RemoveFile(there + ${literal(name)})`, change: (now) => { delete now.there[name]; now.open = null; } };
  }),
  'ftp rename': must((view) => Object.keys(view.there).length > 0 && Object.keys(view.there).length < names.length, (random, view) => {
    const [from, to] = [some(random, view.there), random.pick(names.filter((name) => !(name in view.there)))];
    return { text: `f.RenameRemoteFile(${literal(from)}, ${literal(to)})`, change: (now) => { now.there[to] = now.there[from]; delete now.there[from]; now.open = null; } };
  }),
  'somebody else writes': must(always, (random) => {
    const [name, text] = [random.pick(names), random.pick(texts)];
    return { text: `other(${literal(name)}, ${shown(text)})`, change: (now) => { now.there[name] = text; now.open = null; } };
  }),
  'open': must(has('there'), (random, view) => {
    const name = some(random, view.there);
    return { text: `o.handle = s.OpenFile(there + ${literal(name)}, 'readWrite', 'openExisting')`, change: (now) => { now.open = { name, read: 0 }; } };
  }),
  'write to the open file': { weight: 2, ...must(isOpen, (random) => {
    const text = random.pick(texts.slice(0, 4));
    return { text: `s.WriteFileText(o.handle, 'utf-8', ${shown(text)})`, change: (now) => { now.there[now.open.name] += text; } };
  }) },
  'read from the open file': { weight: 2, ...must((view) => isOpen(view) && view.open.read < Buffer.byteLength(view.there[view.open.name]), (random) => {
    const n = random.pick([1, 3, 500, 1e6]);
    return { text: `s.ReadFileBytes(o.handle, ${n})`, change: (now, bytes) => {
      const expected = Buffer.from(now.there[now.open.name]).subarray(now.open.read, now.open.read + n);
      if (!Buffer.isBuffer(bytes) || !bytes.equals(expected)) now.fault ??= 'read';
      now.open.read += expected.length;
    } };
  }) },
  'sftp size': asks(has('there'), (random, view) => {
    const name = some(random, view.there);
    return { text: `s.GetFileSize64(there + ${literal(name)}, true, false)`, answer: (now) => Buffer.byteLength(now.there[name]) };
  }),
  'ftp size': asks(has('there'), (random, view) => {
    const name = some(random, view.there);
    return { text: `f.GetSizeByName64(${literal(name)})`, answer: (now) => Buffer.byteLength(now.there[name]) };
  }),
  'ftp text': asks(has('there'), (random, view) => {
    const name = some(random, view.there);
    return { text: `f.GetRemoteFileTextC(${literal(name)}, 'utf-8')`, answer: (now) => now.there[name] };
  }),
  'ftp count': asks(always, () => ({ text: '(f.ClearDirCache(), f.GetDirCount())', answer: (now) => Object.keys(now.there).length })),
  'sftp connects again': must(always, () => ({ text: '(s.Disconnect(), connectSftp())', change: (now) => { now.open = null; } })),
  'ftp connects again': must(always, () => ({ text: '(f.Disconnect(), connectFtp())' })),
  'ftp connects by a task': must(always, () => ({ text: 'run(f.ConnectAsync()).then((ok) => ok && f.ChangeRemoteDir(there))' })),
  'another setting': { weight: 2, make: (random) => {
    const [name, values] = random.pick(Object.entries(settings));
    return { text: `${name} = ${literal(random.pick(values))}` };
  } },
  'scp send': send((from, to) => `p.UploadFile(here + ${from}, there + ${to})`),
  'scp fetch': fetch((from, to) => `p.DownloadFile(there + ${from}, here + ${to})`),
  'scp put': put((name, text) => `p.UploadString(there + ${name}, ${text}, 'utf-8')`),
  'ftp send by a task': send((from, to) => `run(f.PutFileAsync(here + ${from}, ${to}))`),
  'sftp fetch by a task': fetch((from, to) => `run(s.DownloadFileByNameAsync(there + ${from}, here + ${to}))`),
  'ftp rights': must(has('there'), (random, view) => ({ text: `f.Site('CHMOD 600 ' + ${literal(some(random, view.there))})` })),
  'a fetch breaks off, the file changes, and it goes on': { weight: 3, ...must(always, (random) => {
    const [by, change, bytes] = [random.pick(['sftp', 'ftp']), random.pick(['', 'longer', 'shorter', 'other']), random.below(6e6)];
    return { text: `breaks('${by}', '${change}', ${bytes})` };
  }) },
  'a send breaks off, the file changes, and is sent in pieces': { weight: 2, ...must(always, (random) => {
    const [change, bytes] = [random.pick(['', 'longer', 'shorter', 'other']), random.below(6e6)];
    return { text: `sendBreaks('${change}', ${bytes})` };
  }) },
  'one command is refused while a transfer goes on': { weight: 2, ...must(always, (random) => {
    const [method, size, numBefore] = [random.pick(['PutFile', 'GetFile']), random.pick([10000, 20000, 30000]), random.below(8)];
    return { text: `refused('${method}', ${size}, ${numBefore})` };
  }) },
  'sftp gives up half-way': { make: (random) => ({ text: `giveUp(${random.chance(0.5)})`, then: (now) => { now.open = null; } }) },
};

module.exports = {
  steps,
  open: trees.open,
  async begin(world) {
    for (const folder of [world.here, world.there]) {
      fs.rmSync(folder, { recursive: true, force: true });
      fs.mkdirSync(folder);
    }
    const [s, f] = [new SFtp(), Object.assign(new Ftp2(), { Hostname: '127.0.0.1', Port: world.ports.proftpd, Username: 'joe', Password: 'Secret1' })];
    const [shell, p] = [new Ssh(), new Scp()];
    const folders = { here: `${world.here}/`, there: `${world.there}/` };
    const use = {
      ...folders, s, f, p, texts, o: {},
      sb: (text) => { const made = new StringBuilder(); made.Append(text); return made; },
      connectSftp: () => s.Connect('127.0.0.1', world.ssh) && s.AuthenticatePk('root', world.key) && s.InitializeSftp(),
      connectFtp: () => f.Connect() && f.ChangeRemoteDir(world.there),
      other: (name, text) => fs.writeFileSync(folders.there + name, text),
      cut(from, name, to, size, isOther) {
        fs.rmSync(`${folders.here}.${name}.unfinished`, { force: true });
        fs.writeFileSync(to + name, isOther ? '#'.repeat(size) : fs.readFileSync(from + name, 'utf8').slice(0, size));
      },
      // The script looks at its connections meanwhile.
      async run(task) {
        let isOver = false;
        task.Run(() => { isOver = true; });
        for (; !isOver; await new Promise(setImmediate)) [s, f].forEach((client) => client.IsConnected);
        return task.GetResultBool();
      },
      long: (change) => ({ '': 'a'.repeat(5e6), longer: 'b'.repeat(6e6), shorter: 'b'.repeat(4e6), other: 'b'.repeat(5e6) })[change],
      async breaks(by, change, bytes) {
        const [from, to] = [`${folders.there}long`, `${folders.here}long`];
        fs.writeFileSync(from, use.long(''));
        fs.utimesSync(from, 1e9, 1e9);
        const client = by === 'sftp' ? s : f;
        let calls = 0;
        Object.assign(client, { HeartbeatMs: 1, AbortCheck: () => ++calls > 2 });
        const get = () => (by === 'sftp' ? s.ResumeDownloadFileByName(from, to) : (f.RestartNext = true, f.GetFile('long', to)));
        let ok = get();
        client.AbortCheck = null;
        client.HeartbeatMs = 0;
        if (change) fs.writeFileSync(from, use.long(change));
        if (!client.IsConnected) by === 'sftp' ? use.connectSftp() : use.connectFtp();
        if (!ok) ok = get() && fs.readFileSync(to, 'utf8') === use.long(change);
        for (const file of [from, to, `${folders.here}.long.unfinished`]) fs.rmSync(file, { force: true });
        return ok;
      },
      async sendBreaks(change) {
        const [from, to] = [`${folders.here}long`, `${folders.there}long`];
        fs.writeFileSync(from, use.long(''));
        let calls = 0;
        Object.assign(f, { HeartbeatMs: 1, AbortCheck: () => ++calls > 4 });
        f.LargeFileUpload(from, 'long', 300000);
        f.AbortCheck = null;
        f.HeartbeatMs = 0;
        if (change) fs.writeFileSync(from, use.long(change));
        if (!f.IsConnected) use.connectFtp();
        const ok = f.LargeFileUpload(from, 'long', 300000) && fs.readFileSync(to, 'utf8') === use.long(change);
        for (const file of [from, to]) fs.rmSync(file, { force: true });
        return ok;
      },
      // There is another file of that name. A call that succeeds has replaced it.
      async refused(method, size, numBefore) {
        const between = world.between ??= await middleman(world.ports.proftpd, () => '451 not now\r\n');
        const client = Object.assign(new Ftp2(), { Hostname: '127.0.0.1', Port: between.port, Username: 'joe', Password: 'Secret1' });
        const [here, there] = [`${folders.here}long`, `${folders.there}long`];
        fs.writeFileSync(here, 'a'.repeat(20000));
        fs.writeFileSync(there, 'b'.repeat(size));
        const isReady = client.Connect() && client.ChangeRemoteDir(world.there);
        await between.spoil('refuse', 0, numBefore);
        client.RestartNext = true;
        const ok = method === 'PutFile' ? client.PutFile(here, 'long') : client.GetFile('long', here);
        await between.spoil();
        client.Disconnect();
        const isSame = fs.readFileSync(here).equals(fs.readFileSync(there));
        for (const file of [here, there, `${folders.here}.long.unfinished`]) fs.rmSync(file, { force: true });
        return isReady && (!ok || isSame);
      },
      // A download that the script ends, perhaps with its connection, and the call after it.
      giveUp(disconnects) {
        fs.writeFileSync(`${folders.there}long`, 'l'.repeat(5e6));
        let calls = 0;
        s.PercentDone = () => ++calls > 2 && (!disconnects || (s.Disconnect(), s.FileExists('a', true) > 0));
        const ok = s.DownloadFileByName(`${folders.there}long`, `${folders.here}long`);
        s.PercentDone = undefined;
        const left = fs.existsSync(`${folders.here}long`);
        for (const file of [`${folders.there}long`, `${folders.here}long`, `${folders.here}.long.unfinished`]) fs.rmSync(file, { force: true });
        if (!s.IsConnected) use.connectSftp();
        return ok || !left;
      },
    };
    use.connectSftp();
    use.connectFtp();
    shell.Connect('127.0.0.1', world.ssh) && shell.AuthenticatePk('root', world.key) && p.UseSsh(shell);
    return { names: use, view: { here: {}, there: {}, open: null }, end: () => { s.Disconnect(); f.Disconnect(); } };
  },
  async judge({ view }, world) {
    if (view.fault) return [view.fault];
    const read = (folder) => Object.fromEntries(fs.readdirSync(folder).filter((name) => !name.endsWith('.unfinished')).map((name) => [name, fs.readFileSync(`${folder}/${name}`, 'utf8')]));
    return ['here', 'there'].filter((side) => !isDeepStrictEqual({ ...read(world[side]) }, { ...view[side] }));
  },
};
