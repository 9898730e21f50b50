'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { deflateSync, inflateSync } = require('node:zlib');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const data = crypto.randomBytes(100000);
const stream = (properties) => Object.assign(new tolvane.Stream(), properties);

const resultOf = (task) => new Promise((resolve) => task.Run(() => resolve(task.GetResultBool())));
function readAll(source) {
  const chunks = [];
  while (!source.EndOfStream) chunks.push(must(source, 'ReadBytes'));
  return Buffer.concat(chunks);
}

test('a file comes in chunks and in parts', () => {
  const SourceFile = dir('data', data);
  const whole = stream({ SourceFile });
  assert.deepStrictEqual([whole.Length, whole.ReadBytes().length, whole.ReadBytes().length], [100000, 65536, 34464]);
  assert.deepStrictEqual([whole.EndOfStream, must(whole, 'ReadBytes').length, whole.NumReceived], [true, 0, 100000]);
  for (const part of [0, 2, 3]) {
    const expected = data.subarray(part * 40000, (part + 1) * 40000);
    const properties = { SourceFile, SourceFilePart: part, SourceFilePartSize: 40000 };
    assert.deepStrictEqual(readAll(stream(properties)), expected);
    const copy = stream({ ...properties, SinkFile: dir('copy', 'old') });
    must(copy, 'RunStream');
    assert.deepStrictEqual([fs.readFileSync(dir('copy')), copy.NumSent], [expected, expected.length]);
  }
});

test('a file that tells no size is read to its end', () => {
  const SourceFile = '/proc/self/maps', last = /\[vsyscall\]\n$|\[vdso\]\n$/;
  assert.match(String(readAll(stream({ SourceFile }))), last);
  must(stream({ SourceFile, SinkFile: dir('maps') }), 'RunStream');
  assert.match(fs.readFileSync(dir('maps'), 'latin1'), last);
});

test('a part beyond 4 GB', () => {
  fs.truncateSync(dir('huge', ''), 5e9);
  fs.appendFileSync(dir('huge'), 'end');
  const huge = stream({ SourceFile: dir('huge') });
  assert.deepStrictEqual([huge.Length, huge.Length32], [5e9 + 3, 0]);
  for (const [SourceFilePart, SourceFilePartSize] of [[5, 1e9], [2, 25e8]]) {
    assert.strictEqual(stream({ SourceFile: dir('huge'), SourceFilePart, SourceFilePartSize }).ReadString(), 'end');
  }
});

test('lines, matches, counts and encodings', () => {
  const text = stream({ DefaultChunkSize: 3 });
  text.SetSourceString('dropped', 'utf-8');
  text.SetSourceString('one\r\ntwo--abcdéf', 'utf-8');
  assert.deepStrictEqual(
    [text.ReadToCRLF(), text.ReadUntilMatch('--'), String(text.ReadNBytes(2)), text.ReadNBytesENC(2, 'hex')],
    ['one\r\n', 'two--', 'ab', '6364'],
  );
  assert.deepStrictEqual([text.ReadNBytesENC(9, 'hex'), text.ReadFailReason], [null, 3]);
  assert.deepStrictEqual([text.ReadToCRLF(), text.ReadToCRLF(), text.EndOfStream], ['éf', null, true]);
});

test('a file with a mark of UTF-16 is read as that, and copied as it is', () => {
  for (const bytes of [Buffer.from('\uFEFFé\r\n日', 'utf16le'), Buffer.from('\uFEFFé\r\n日', 'utf16le').swap16()]) {
    const wide = stream({ SourceFile: dir('wide', bytes), SinkFile: dir('copy') });
    assert.deepStrictEqual([wide.ReadToCRLF(), wide.ReadString()], ['é\r\n', '日']);
    must(Object.assign(wide, { SourceFile: dir('wide') }), 'RunStream');
    assert.deepStrictEqual(fs.readFileSync(dir('copy')), bytes);
  }
});

test('a run goes on where the script has stopped to read, and each file gets its own', async () => {
  const source = dir('letter', 'To: joe\r\n\r\nhello'), finished = (task) => new Promise((resolve) => task.Run(resolve));
  for (const run of [(s) => must(s, 'RunStream'), (s) => finished(s.RunStreamAsync()),
    (s) => must(Object.assign(new tolvane.Compression(), { Algorithm: 'none' }), 'CompressStream', s)]) {
    const letter = stream({ SourceFile: source, SinkFile: dir('body') });
    assert.strictEqual(letter.ReadToCRLF(), 'To: joe\r\n');
    await run(letter);
    assert.strictEqual(fs.readFileSync(dir('body'), 'latin1'), '\r\nhello');
  }
  const log = stream({ SinkFile: dir('27.log') });
  must(log, 'WriteString', 'a');
  log.SinkFile = dir('28.log');
  must(log, 'WriteString', 'b');
  must(log, 'WriteClose');
  assert.deepStrictEqual(['27.log', '28.log'].map((name) => fs.readFileSync(dir(name), 'latin1')), ['a', 'b']);
});

test('one stream serves one source after the other, and each in full', () => {
  const [first, second] = [dir('first', 'one\r\ntwo\r\n'), dir('second', 'three\r\nfour\r\n')];
  const again = stream({ SinkFile: dir('again') });
  const copied = () => (must(again, 'RunStream'), fs.readFileSync(dir('again'), 'latin1'));
  again.SourceFile = first;
  again.ReadToCRLF();
  again.SourceFile = second;
  assert.deepStrictEqual([copied(), copied()], ['three\r\nfour\r\n', 'three\r\nfour\r\n']);
  again.SetSourceBytes(Buffer.from('five\r\nsix'));
  assert.deepStrictEqual([again.ReadToCRLF(), copied(), again.RunStream()], ['five\r\n', 'six', false]);
  assert.match(again.LastErrorText, /needs a new source/);
  Object.assign(again, { SourceFile: first, SourceFilePartSize: 5 });
  assert.deepStrictEqual([0, 1, 2].map((part) => ((again.SourceFilePart = part), again.ReadString())), ['one\r\n', 'two\r\n', '']);

  // The output of one run doesn't reach the reader of the next.
  const piped = stream();
  for (const text of ['one', 'two']) {
    piped.SetSourceString(text, 'utf-8');
    must(zlib, 'CompressStream', piped);
    const packed = [piped.ReadNBytes(2)];
    if (text === 'two') packed.push(readAll(piped));
    if (text === 'two') assert.strictEqual(`${inflateSync(Buffer.concat(packed))}`, text);
  }
});

test('a run keeps its files, and what a script sets meanwhile is for the next', async () => {
  const busy = stream();
  const [first, second] = ['first', 'second'].map((name, i) => dir(`run/${name}`, Buffer.alloc(2e7 >> i, i)));
  Object.assign(busy, { SourceFile: first, SinkFile: dir('run/1.z') });
  const task = zlib.CompressStreamAsync(busy), end = resultOf(task);
  while (busy.NumReceived === 0) task.SleepMs(1);
  Object.assign(busy, { SourceFile: second, SinkFile: dir('run/2.z') });
  assert.deepStrictEqual([busy.SourceFile, await end], [second, true]);
  must(zlib, 'CompressStream', busy);
  const unpacked = ['1.z', '2.z'].map((name) => inflateSync(fs.readFileSync(dir(`run/${name}`))));
  assert.ok(unpacked[0].equals(fs.readFileSync(first)) && unpacked[1].equals(fs.readFileSync(second)));
});

test('a chunk never cuts a character', () => {
  for (const [StringCharset, text] of [['utf-8', 'aä€😀z'], ['utf-16', 'aä€😀z'], ['shift_jis', 'a表ｱ示z'],
    ['iso-2022-jp', 'a日本\r\n語b'], ['iso-2022-kr', 'a한국\r\n어b'], ['utf-7', 'a日+本b']]) {
    for (const DefaultChunkSize of [1, 2, 3]) {
      const source = stream({ StringCharset, DefaultChunkSize });
      source.SetSourceString(text, StringCharset);
      const read = new tolvane.StringBuilder();
      while (!source.EndOfStream) must(source, 'ReadSb', read);
      assert.strictEqual(read.GetAsString(), text, StringCharset);
    }
  }
});

test('a match begins where a character does', () => {
  for (const [StringCharset, text] of [['shift_jis', 'アイA'], ['utf-16', '愀Āa']]) { // with 0x41 and 61 00 inside
    const source = stream({ StringCharset });
    source.SetSourceString(`${text}b`, StringCharset);
    assert.deepStrictEqual([source.ReadUntilMatch(text.at(-1)), source.ReadString()], [text, 'b']);
  }
});

test('who reads a stream learns that its writer has failed', async () => {
  const packed = deflateSync(data);
  for (const fail of [
    (writer) => resultOf(Object.assign(writer, { SourceFile: dir('nowhere') }).RunStreamAsync()),
    (writer) => resultOf(zlib.DecompressStreamAsync(Object.assign(writer, { SourceFile: dir('cut', packed.subarray(0, 9e4)) }))),
  ]) {
    const [writer, reader] = [stream(), stream({ SinkFile: dir('cut.out') })];
    writer.SetSinkStream(reader);
    const copied = resultOf(reader.RunStreamAsync());
    assert.deepStrictEqual([await fail(writer), await copied], [false, false]);
    assert.match(reader.LastErrorText, /who wrote it has failed/);
  }
});

test('a stream serves again after a failure', () => {
  const [zip, archive] = [new tolvane.Zip(), new tolvane.BinData()];
  must(zip, 'NewZip', dir('two.zip'));
  must(zip, 'AppendString', 'damaged', 'x'.repeat(99));
  must(zip, 'AppendString', 'whole', 'content');
  must(zip, 'WriteZipAndClose');
  const bytes = fs.readFileSync(dir('two.zip'));
  const sizeOfExtras = bytes.readUInt16LE(28);
  bytes[bytes.indexOf('damaged') + 'damaged'.length + sizeOfExtras + 1] ^= 1;
  archive.LoadBinary(bytes);
  must(zip, 'OpenBd', archive);
  const [damaged, result] = [zip.FirstEntry(), stream()];
  assert.strictEqual(damaged.UnzipToStream(result), false);
  while (!result.EndOfStream) result.ReadBytes();
  assert.strictEqual(result.LastMethodSuccess, false, 'not whole');
  for (const isRead of [true, false]) { // what came of the damaged one
    if (!isRead) assert.strictEqual(damaged.UnzipToStream(result), false);
    must(damaged.NextEntry(), 'UnzipToStream', result);
    assert.strictEqual(`${readAll(result)}`, 'content');
  }
});

test('every kind of write reaches a linked stream', () => {
  const [writer, reader] = [stream({ StringCharset: 'utf-16', StringBom: true }), stream({ ReadTimeoutMs: 20 })];
  reader.SetSourceStream(writer);
  assert.deepStrictEqual([reader.ReadString(), reader.ReadFailReason, reader.DataAvailable], [null, 1, false]);
  must(writer, 'WriteByte', 0x141);
  must(writer, 'WriteBytesENC', 'QkM=', 'base64');
  must(writer, 'WriteString', 'D');
  must(writer, 'WriteString', 'E');
  writer.WriteClose();
  assert.strictEqual(readAll(reader).toString('hex'), '414243fffe44004500');
  assert.deepStrictEqual([writer.WriteByte(0), writer.WriteFailReason], [false, 3]);
  assert.match(writer.LastErrorText, /WriteByte[^]*Stream already closed/);
});

test('a task pumps between a script that writes and reads', async () => {
  const pipe = stream();
  const result = resultOf(pipe.RunStreamAsync());
  must(pipe, 'WriteString', 'hello\r\n');
  assert.strictEqual(pipe.ReadToCRLF(), 'hello\r\n');
  must(pipe, 'WriteBytes', data);
  pipe.WriteClose();
  assert.deepStrictEqual([pipe.WriteBytes(data), await result, pipe.NumReceived], [false, true, 100007]);
  assert.deepStrictEqual(readAll(pipe), data, 'what is left after the run');
});

test('a writer waits for its reader, and an abort frees both', async () => {
  fs.truncateSync(dir('large', ''), 40e6);
  const [writer, reader] = [stream({ SourceFile: dir('large') }), stream()];
  writer.SetSinkStream(reader);
  const result = resultOf(writer.RunStreamAsync());
  let [total, ahead] = [0, 0];
  while (!reader.EndOfStream) {
    total += must(reader, 'ReadBytes').length;
    ahead = Math.max(ahead, writer.NumSent - total);
  }
  assert.deepStrictEqual([await result, total, ahead < 5e6], [true, 40e6, true]);

  for (const abort of [(_, waiting) => waiting.Cancel(), (unfed) => (unfed.AbortCurrent = true)]) {
    const unfed = stream({ SinkFile: dir('never'), ReadTimeoutMs: 1 });
    stream().SetSinkStream(unfed);
    const waiting = unfed.RunStreamAsync();
    const aborted = resultOf(waiting);
    for (waiting.SleepMs(20); !waiting.Finished; waiting.SleepMs(5)) abort(unfed, waiting);
    assert.strictEqual(await aborted, false);
  }
});

test('a run tells every percent, and stops when the script says so', () => {
  const sources = [
    (pipe) => (pipe.SourceFile = dir('megabytes', Buffer.alloc(8e6))),
    (pipe) => pipe.SetSourceBytes(Buffer.alloc(8e6)),
  ];
  for (const setSource of sources) {
    const percents = [];
    const pipe = stream({ SinkFile: dir('percents'), PercentDone: (percent) => void percents.push(percent) });
    setSource(pipe);
    must(pipe, 'RunStream');
    assert.ok(percents.length > 50 && percents.at(-1) === 100, `${percents}`);
    if (!pipe.SourceFile) setSource(pipe);  // a file is begun again
    pipe.PercentDone = (percent) => percent > 20;
    assert.deepStrictEqual([pipe.RunStream(), pipe.NumSent < 12e6], [false, true]);
  }
  const unfed = stream({ SinkFile: dir('never'), AbortCheck: () => ++calls === 3 });
  stream().SetSinkStream(unfed);
  let calls = 0;
  assert.deepStrictEqual([unfed.RunStream(), calls, unfed.ReadFailReason], [false, 3, 2]);
});

test('bad ends give a reason', () => {
  run('mkfifo', [dir('pipe')]);
  const precious = dir('precious', 'precious');
  const cases = [
    [dir('missing'), dir('out'), /No such file/],
    [dir(), dir('out'), /directory, not a file/],
    [dir('pipe'), dir('out'), /a pipe/],
    [precious, dir('no/out'), /No such file/],
    [precious, '/dev/full', /No space left/],
    [precious, dir() + '/./precious', /same file/],
  ];
  for (const [SourceFile, SinkFile, reason] of cases) {
    const bad = stream({ SourceFile, SinkFile });
    assert.deepStrictEqual([bad.RunStream(), bad.ReadFailReason === 4 || bad.WriteFailReason === 4], [false, true]);
    assert.match(bad.LastErrorText, reason);
  }
  assert.deepStrictEqual([fs.existsSync(dir('out')), fs.readFileSync(precious, 'utf8')], [false, 'precious']);
  const ring = stream();
  must(ring, 'SetSinkStream', ring);
  must(ring, 'WriteString', 'x');
  assert.strictEqual(ring.RunStream(), false);
});

const chainOf = (...tasks) => tasks.reduce((chain, task) => (must(chain, 'Append', task), chain), new tolvane.TaskChain());
const ended = (chain) => new Promise((resolve) => chain.Run(resolve));
const zlib = Object.assign(new tolvane.Compression(), { Algorithm: 'zlib' });

test('a stream belongs to a task of a chain from the moment that the chain is run', async () => {
  const [gate, packed] = [stream({ SinkFile: dir('gate') }), stream({ SinkFile: dir('packed') })];
  const packing = ended(chainOf(gate.RunStreamAsync(), packed.WriteStringAsync('head'), zlib.CompressStreamAsync(packed)));
  must(packed, 'WriteBytes', data);
  packed.WriteClose();
  gate.WriteClose();
  assert.strictEqual((await packing).Status, 'completed');
  const written = fs.readFileSync(dir('packed'));
  assert.strictEqual(written.toString('latin1', 0, 4), 'head', "the chain's own tasks find the stream at rest");
  assert.deepStrictEqual(inflateSync(written.subarray(4)), data);

  const unreached = stream({ SinkFile: dir('unreached') });
  const failing = stream({ SourceFile: dir('missing') }).ReadBytesAsync();
  assert.strictEqual((await ended(chainOf(failing, zlib.CompressStreamAsync(unreached)))).Status, 'aborted');
  unreached.WriteString('secret');
  assert.ok(!fs.existsSync(dir('unreached')));
});

test('a second try after a chain that ended early takes only the new source', async () => {
  const retried = stream({ SinkFile: dir('retried') });
  for (const SourceFile of [dir('missing'), dir('present', 'x')]) {
    retried.SetSourceString('once', 'utf-8');
    await ended(chainOf(stream({ SourceFile }).ReadBytesAsync(), zlib.CompressStreamAsync(retried)));
  }
  assert.strictEqual(`${inflateSync(fs.readFileSync(dir('retried')))}`, 'once');
});

test('a script that reads early does not get what one task of a chain hands to the next', async () => {
  const [gate, piped] = [stream({ SinkFile: dir('gate') }), stream({ ReadTimeoutMs: 1 })];
  const entry = new tolvane.Zip().AppendString('name', 'content');
  const packing = ended(chainOf(gate.RunStreamAsync(), entry.UnzipToStreamAsync(piped), zlib.CompressStreamAsync(piped)));
  assert.strictEqual(piped.ReadBytes().length, 0);
  gate.WriteClose();
  assert.strictEqual((await packing).Status, 'completed');
  assert.strictEqual(`${inflateSync(piped.ReadBytes())}`, 'content');
});
