'use strict';
// Copying a file and listing a tree, beside Node's own streams, cp and find.
const fs = require('node:fs');
const { tolvane, scratch, run, must } = require('../test/support');
const { compare } = require('./bench');

const dir = scratch();
const bytes = 256 << 20;
const [source, copy] = [dir('source', Buffer.alloc(bytes, 'tolvane')), dir('copy')];
const afresh = (work) => () => {
  fs.rmSync(copy, { force: true });
  work();
};
const stream = (properties) => Object.assign(new tolvane.Stream(), properties);

const runStream = afresh(() => must(stream({ SourceFile: source, SinkFile: copy }), 'RunStream'));
const fileCopy = afresh(() => must(new tolvane.FileAccess(), 'FileCopy', source, copy, false));
const twoTasks = afresh(() => {
  const [writer, reader] = [stream({ SourceFile: source }), stream({ SinkFile: copy })];
  writer.SetSinkStream(reader);
  writer.RunStreamAsync().Run(() => {});
  must(reader, 'RunStream');
});
const cp = afresh(() => run('cp', [source, copy]));
// Asynchronous, so in a process of its own: its start counts too, some 25 ms.
const piping = 'fs.createReadStream(process.argv[1]).pipe(fs.createWriteStream(process.argv[2]))';
const pipe = afresh(() => run(process.execPath, ['-e', piping, source, copy]));
compare('Stream, file to file / cp', { bytes }, runStream, cp);
compare('Stream, file to file / fs pipe', { bytes }, runStream, pipe);
compare('Two linked Streams / fs pipe', { bytes }, twoTasks, pipe);
compare('FileCopy / cp', { bytes }, fileCopy, cp);

const calls = 100000;
for (let i = 0; i < calls; i++) dir(`tree/${i % 20}/${i % 1000}/file${i}.txt`, '');
function list() {
  const tree = Object.assign(new tolvane.DirTree(), { BaseDir: dir('tree') });
  const lines = [];
  for (let more = tree.BeginIterate(); more; more = tree.AdvancePosition()) lines.push(tree.FullPath, tree.FileSize64);
}
compare('DirTree / find with sizes', { calls }, list, () => run('find', [dir('tree'), '-printf', '%p %s\\n']));
