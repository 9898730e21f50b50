'use strict';
// One Stream that reads from one source after the other, in all ways. What the reads give, joined, and what is left at the
// end must be the source: nothing is lost, doubled or changed between two ways of reading.
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const tolvane = require('../..');
const { literal } = require('./machine');

const sources = {
  lines: Buffer.from('one\r\nzwei ü\r\n\r\n三 three\r\nlast'),
  long: Buffer.from('a line of text, 40 characters in length\r\n'.repeat(5000)),
  bytes: Buffer.from(Array.from({ length: 300000 }, (_, i) => (i * 31 + (i >> 8)) & 255)),
  empty: Buffer.alloc(0),
};

// A way to read: what it gives is taken from the front of what is expected.
const reading = (text, { when, bytes } = {}) => ({
  weight: 2,
  when: (view) => view.left.length > 0 && (!when || when(view)),
  make: (random) => {
    const call = typeof text === 'function' ? text(random) : text;
    return {
      text: call,
      then(view, result) {
        const got = bytes ? bytes(result) : Buffer.from(result ?? '');
        if (!view.left.subarray(0, got.length).equals(got)) view.fault ??= 'read';
        view.left = view.left.subarray(got.length);
      },
    };
  },
});
const isText = (view) => view.isText;
const begin = (text) => ({
  weight: 2,
  make: (random) => {
    const name = random.pick(Object.keys(sources));
    const call = text(name), file = call.startsWith('s.SourceFile') ? name : null;
    return { text: call, then: (view) => Object.assign(view, { left: sources[name], isText: name !== 'bytes', file, hasRun: false }) };
  },
});
// Everything that is left goes through a codec and comes back by an independent one.
const drain = (text, when = () => true, change = (view) => { view.isLinked = false; }) => ({
  when: (view) => view.left.length > 0 && when(view),
  make: () => ({
    text,
    then(view, result) {
      if (!Buffer.isBuffer(result) || !result.equals(view.left)) view.fault ??= 'drained';
      view.left = Buffer.alloc(0);
      change(view);
    },
  }),
});

const steps = {
  'from bytes': begin((name) => `s.SetSourceBytes(sources.${name})`),
  'from a file': begin((name) => `s.SourceFile = files.${name}`),
  'from a stream': begin((name) => `linked((writer) => s.SetSourceStream(writer), sources.${name})`),
  'from a writer': begin((name) => `linked((writer) => writer.SetSinkStream(s), sources.${name})`),
  'some bytes': reading((random) => `s.ReadNBytes(${random.pick([1, 2, 7, 1000])})`, {
    when: (view) => view.left.length >= 1000, bytes: (result) => result }),
  'what is there': reading('s.ReadBytes()', { bytes: (result) => result }),
  'as base64': reading("s.ReadBytesENC('base64')", { bytes: (result) => Buffer.from(result ?? '', 'base64') }),
  'a line': reading('s.ReadToCRLF()', { when: isText }),
  'up to a word': reading((random) => `s.ReadUntilMatch(${literal(random.pick(['e', 'ü', '三', 'length']))})`, { when: isText }),
  'a text': reading('s.ReadString()', { when: isText }),
  compress: drain('unpacked(s)'),
  encrypt: drain('decrypted(s)'),
  'to a file': drain('copied(s)', undefined, (view) => Object.assign(view, { isLinked: false, hasRun: true })),
  'the same file again': {
    weight: 2,
    when: (view) => view.file && view.hasRun,
    make: () => ({
      text: 'copiedWithProgress(s)',
      then(view, result) {
        if (!Buffer.isBuffer(result) || !result.equals(sources[view.file])) view.fault ??= 'again';
      },
    }),
  },
  'by a task': drain('ranAsTask(s)'),
  'by a task, while the script reads': drain('readFromTask(s)', (view) => !view.isLinked),
  'to the script': drain('piped(s)', (view) => !view.isLinked),
  'to another stream': drain('received(s)', undefined, (view) => { view.isLinked = true; }),
  'into nothing': { // what has not arrived has to be set again
    when: (view) => view.left.length > 0,
    make: () => ({
      text: 'lost(s)',
      then(view, result) {
        if (result !== false) view.fault ??= 'lost';
        view.left = Buffer.alloc(0);
        view.isLinked = false;
      },
    }),
  },
  'other pieces': { make: (random) => ({ text: `s.DefaultChunkSize = ${random.pick([1000, 4096, 65536, 100000])}` }) },
};

module.exports = {
  steps,
  async open() {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'));
    const files = Object.fromEntries(Object.keys(sources).map((name) => [name, path.join(folder, name)]));
    for (const [name, data] of Object.entries(sources)) fs.writeFileSync(files[name], data);
    return { files, sink: path.join(folder, 'sink'), close: () => fs.rmSync(folder, { recursive: true }) };
  },
  async begin({ files, sink }) {
    const through = (stream, run) => {
      stream.SinkFile = sink;
      const done = run(stream);
      stream.SinkFile = '';
      return done && fs.readFileSync(sink);
    };
    const names = {
      s: new tolvane.Stream(), sources, files,
      copied: (stream) => through(stream, (s) => s.RunStream()),
      copiedWithProgress(stream) {
        let calls = 0;
        stream.PercentDone = () => { ++calls; };
        const copy = through(stream, (s) => s.RunStream());
        stream.PercentDone = null;
        return (calls > 0 || copy.length < 100) && copy;
      },
      // Without a file the script reads what comes out, sometimes only a part of it.
      piped(stream) {
        const codec = new tolvane.Compression();
        codec.Algorithm = 'zlib';
        if (!codec.CompressStream(stream)) return false;
        const pieces = [stream.ReadNBytes(2)];
        while (!stream.EndOfStream) pieces.push(stream.ReadBytes());
        return require('node:zlib').inflateSync(Buffer.concat(pieces));
      },
      async ranAsTask(stream) {
        stream.SinkFile = sink;
        const task = stream.RunStreamAsync();
        await new Promise((done) => task.Run(done));
        stream.SinkFile = '';
        return task.GetResultBool() && fs.readFileSync(sink);
      },
      async readFromTask(stream) {
        const codec = new tolvane.Compression();
        codec.Algorithm = 'zlib';
        const task = codec.CompressStreamAsync(stream);
        const end = new Promise((done) => task.Run(done));
        const pieces = [stream.ReadNBytes(2)];
        while (!stream.EndOfStream) pieces.push(stream.ReadBytes());
        await end;
        return task.GetResultBool() && require('node:zlib').inflateSync(Buffer.concat(pieces));
      },
      received(stream) {
        const reader = new tolvane.Stream();
        stream.SetSinkStream(reader);
        if (!stream.RunStream()) return false;
        const pieces = [];
        while (!reader.EndOfStream) pieces.push(reader.ReadBytes());
        return Buffer.concat(pieces);
      },
      lost(stream) {
        stream.SinkFile = `${sink}/no/such/folder`;
        const done = stream.RunStream();
        stream.SinkFile = '';
        return done;
      },
      linked(link, data) {
        const writer = new tolvane.Stream();
        return link(writer) && writer.WriteBytes(data) && writer.WriteClose();
      },
      unpacked(stream) {
        const codec = new tolvane.Compression();
        codec.Algorithm = 'zlib';
        const packed = through(stream, (s) => codec.CompressStream(s));
        return packed && require('node:zlib').inflateSync(packed);
      },
      decrypted(stream) {
        const crypt = new tolvane.Crypt2();
        Object.assign(crypt, { CryptAlgorithm: 'aes', CipherMode: 'ctr', KeyLength: 128 });
        crypt.SetEncodedKey('00'.repeat(16), 'hex');
        crypt.SetEncodedIV('00'.repeat(16), 'hex');
        const data = through(stream, (s) => crypt.EncryptStream(s));
        return data && require('node:crypto').createDecipheriv('aes-128-ctr', Buffer.alloc(16), Buffer.alloc(16)).update(data);
      },
    };
    names.s.StringCharset = 'utf-8';
    names.s.ReadTimeoutMs = 1000;
    return { names, view: { left: Buffer.alloc(0), isText: true } };
  },
  async judge({ names, view }) {
    if (view.fault) return [view.fault];
    if (view.left.length === 0) return [];
    const rest = names.copied(names.s);
    return Buffer.isBuffer(rest) && rest.equals(view.left) ? [] : ['the rest'];
  },
};
