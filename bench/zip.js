'use strict';
// Zip beside zip, unzip, bsdtar and Python, on a tree of real files: node bench/zip.js [folder]
const fs = require('node:fs');
const { tolvane, scratch, must, run } = require('../test/support');
const { compare } = require('./bench');

const tree = process.argv[2] || '/usr/include';
const dir = scratch();
let serial = 0;
const fresh = (ending = '') => dir(`${++serial}${ending}`);
function opened(file) {
  const zip = new tolvane.Zip();
  must(zip, 'OpenZip', file);
  return zip;
}
function write(file) {
  const zip = Object.assign(new tolvane.Zip(), { FileName: file });
  must(zip, 'AppendFiles', tree, true);
  must(zip, 'WriteZipAndClose');
  return file;
}

const archive = write(fresh('.zip'));
console.log(`${opened(archive).FileCount} files, ${fs.statSync(archive).size} bytes in the archive`);
const turns = { turns: 2 };
compare('write zip, zip', turns, () => write(fresh('.zip')), () => run('zip', ['-qr', fresh('.zip'), '.'], { cwd: tree }));
const extract = () => must(opened(archive), 'Extract', fresh());
compare('extract zip, unzip', turns, extract, () => run('unzip', ['-q', archive, '-d', fresh()]));
compare('extract zip, bsdtar', turns, extract, () => run('bsdtar', ['-xf', archive, '-C', fs.mkdtempSync(fresh())]));
const inflateAll = () => {
  for (let entry = opened(archive).FirstEntry(); entry; entry = entry.NextEntry()) must(entry, 'Inflate');
};
// Starting the peer takes this process's pages from it, so every turn pays for fresh ones, as a script's first pass does.
compare('inflate all entries, unzip -t', turns, inflateAll, () => run('unzip', ['-tq', archive]));

const many = Object.assign(new tolvane.Zip(), { FileName: fresh('.zip') });
for (let i = 0; i < 200000; i++) many.AppendNew(`folder${i % 100}/file${i}.txt`);
must(many, 'WriteZipAndClose');
const pythonOpen = ['-c', 'import sys, zipfile; zipfile.ZipFile(sys.argv[1])', many.FileName];
compare('open zip of 200,000, Python', turns, () => opened(many.FileName).CloseZip(), () => run('python3', pythonOpen));
