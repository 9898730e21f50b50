'use strict';
// The class Tar beside GNU tar, on a tree of 9,000 C headers.
const fs = require('node:fs');
const path = require('node:path');
const { compare } = require('./bench');
const { tolvane, scratch, run, must } = require('../test/support');

const dir = scratch();
const headers = path.resolve(process.execPath, '../../include/node');
const names = fs.readdirSync(headers, { recursive: true }).filter((name) => name.endsWith('.h'));
let bytes = 0;
for (let i = 0; i < 9000; i++) {
  const name = names[i % names.length];
  const content = fs.readFileSync(path.join(headers, name));
  dir(`tree/${Math.floor(i / names.length)}/${name}`, content);
  bytes += content.length;
}

// Every turn writes something new, so that none pays for deleting.
let outputs = 0;
const newFolder = () => fs.mkdirSync(dir(`out${outputs++}`), { recursive: true });
// Archives go before the system writes them to the disk, which would hold up the later turns.
const [ours, theirs] = [dir('ours'), dir('theirs')];
const tidy = () => [ours, theirs].forEach((file) => fs.rmSync(file));
const tar = new tolvane.Tar();
tar.AddDirRoot(dir('tree'));

for (const [kind, flag, write, extract, turns] of [['tar', '', 'WriteTar', 'Untar', 4], ['tar.gz', 'z', 'WriteTarGz', 'UntarGz', 1]]) {
  const archive = dir(`tree.${kind}`);
  must(tar, write, archive);
  compare(`write ${kind}, GNU tar`, { bytes, turns, tidy }, () => must(tar, write, ours), () => run('tar', [`-c${flag}f`, theirs, '-C', dir('tree'), '.']));
  compare(
    `extract ${kind}, GNU tar`,
    { bytes, turns },
    () => must(Object.assign(tar, { UntarFromDir: newFolder() }), extract, archive),
    () => run('tar', [`-x${flag}f`, archive, '-C', newFolder()]),
  );
}
