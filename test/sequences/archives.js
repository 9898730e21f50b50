'use strict';
// One Zip archive that a script goes on changing, writing and opening. It holds what was put into it, and so does its file,
// as an independent reader sees it.
const fs = require('node:fs');
const path = require('node:path');
const zlib = require('node:zlib');
const tolvane = require('../..');
const { literal, openFolder } = require('./machine');

const names = ['a.txt', 'b.txt', 'sub/c.txt', 'größe.txt', 'sub/日本.bin', 'e'];
const contents = { short: Buffer.from('short'), empty: Buffer.alloc(0), text: Buffer.from('a line of text\n'.repeat(3000)),
  other: Buffer.from('grüße\n'.repeat(50)), noise: Buffer.from(Array.from({ length: 70000 }, (_, i) => (i * i * 31 >> 7) & 255)) };

// Name and content of all entries, by the central directory.
function readZip(bytes) {
  const end = bytes.lastIndexOf('PK\x05\x06', undefined, 'latin1');
  const found = new Map();
  for (let at = bytes.readUInt32LE(end + 16), n = bytes.readUInt16LE(end + 10); n > 0; n--) {
    const [method, packedSize, nameSize] = [bytes.readUInt16LE(at + 10), bytes.readUInt32LE(at + 20), bytes.readUInt16LE(at + 28)];
    const local = bytes.readUInt32LE(at + 42);
    const data = local + 30 + bytes.readUInt16LE(local + 26) + bytes.readUInt16LE(local + 28);
    const packed = bytes.subarray(data, data + packedSize);
    found.set(bytes.toString('utf8', at + 46, at + 46 + nameSize), method === 0 ? packed : zlib.inflateRawSync(packed));
    at += 46 + nameSize + bytes.readUInt16LE(at + 30) + bytes.readUInt16LE(at + 32);
  }
  return found;
}

const isSame = (found, expected) => found.size === expected.size && [...expected].every(([name, data]) => found.get(name)?.equals(data));
const free = (view) => names.filter((name) => !view.entries.has(name));
const used = (view) => [...view.entries.keys()];

// A step that must succeed.
const doing = (make, options) => ({
  ...options,
  make: (random, view) => {
    const { text, then } = make(random, view);
    return {
      text,
      then(seen, result) {
        if (result === false || result === null || result instanceof Error) seen.fault ??= 'failed';
        else then?.(seen, result);
      },
    };
  },
});
const adding = (text) => doing((random, view) => {
  const [name, kind] = [random.pick(free(view)), random.pick(Object.keys(contents))];
  return { text: text(literal(name), `contents.${kind}`), then: (seen) => void seen.entries.set(name, contents[kind]) };
}, { weight: 3, when: (view) => free(view).length > 0 });
const changing = (text, change) => doing((random, view) => {
  const [name, kind] = [random.pick(used(view)), random.pick(Object.keys(contents))];
  return { text: text(literal(name), `contents.${kind}`), then: (seen) => void change(seen, name, contents[kind]) };
}, { weight: 2, when: (view) => view.entries.size > 0 });

const steps = {
  'add bytes': adding((name, data) => `z.AppendData(${name}, ${data})`),
  'add a file': adding((name, data) => `addFile(z, ${name}, ${data})`),
  'add another archive': adding((name, data) => `z.AppendZip(packed(${name}, ${data}))`),
  replace: changing((name, data) => `z.GetEntryByName(${name}).ReplaceData(${data})`, (view, name, data) => view.entries.set(name, data)),
  extend: changing((name, data) => `z.GetEntryByName(${name}).AppendData(${data})`,
    (view, name, data) => view.entries.set(name, Buffer.concat([view.entries.get(name), data]))),
  delete: changing((name) => `z.DeleteEntry(z.GetEntryByName(${name}))`, (view, name) => view.entries.delete(name)),
  rename: doing((random, view) => {
    const [from, to] = [random.pick(used(view)), random.pick(free(view))];
    return {
      text: `z.GetEntryByName(${literal(from)}).FileName = ${literal(to)}`,
      then(seen) {
        seen.entries.set(to, seen.entries.get(from));
        seen.entries.delete(from);
      },
    };
  }, { when: (view) => view.entries.size > 0 && free(view).length > 0 }),
  write: doing(() => ({ text: 'z.WriteZip()', then: (view) => { view.saved = new Map(view.entries); } }), { weight: 3 }),
  'write and open': doing(() => ({
    text: 'z.WriteZipAndClose() && z.OpenZip(file)', then: (view) => { view.saved = new Map(view.entries); } }), { weight: 2 }),
  'open again': doing(() => ({
    text: 'z.OpenZip(file)', then: (view) => { view.entries = new Map(view.saved); } }), { when: (view) => view.saved }),
  'through memory': doing(() => ({ text: 'throughMemory(z)' })),
  'from a program whose file shrank': doing(() => ({ text: 'throughMemory(z, 1000)' }), { when: (view) => view.entries.size > 0 }),
  'quick append': doing((random, view) => {
    const [name, kind] = [random.pick(names.filter((one) => !view.saved.has(one))), random.pick(Object.keys(contents))];
    return {
      text: `append(${literal(name)}, contents.${kind}) && z.OpenZip(file)`,
      then(seen) {
        seen.saved.set(name, contents[kind]);
        seen.entries = new Map(seen.saved);
      },
    };
  }, { when: (view) => view.saved && view.saved.size < names.length }),
  'another object writes meanwhile': doing((random, view) => {
    const [name, kind] = [random.pick(names.filter((one) => !view.saved.has(one))), random.pick(Object.keys(contents))];
    return {
      text: `z.OpenZip(file) && append(${literal(name)}, contents.${kind}) && !z.WriteZip() && z.OpenZip(file)`,
      then(seen) {
        seen.saved.set(name, contents[kind]);
        seen.entries = new Map(seen.saved);
      },
    };
  }, { when: (view) => view.saved && view.saved.size < names.length }),
  'a password': doing((random) => ({
    text: `Object.assign(z, { ${random.pick(['Encryption: 4', 'PasswordProtect: true'])}, EncryptPassword: 'pw', DecryptPassword: 'pw' })`,
    then: (view) => { view.isEncrypted = true; } }), { when: (view) => !view.isEncrypted }),
  'another password': doing((random) => ({
    text: `(z.EncryptPassword = ${literal(random.pick(['pw', 'pä', 'other']))}) && z.WriteZip()`,
    then: (view) => { view.saved = new Map(view.entries); } }), { when: (view) => view.isEncrypted }),
  'better encryption': doing(() => ({
    text: 'withAes(z)', then: (view) => { view.saved = new Map(view.entries); } }), { when: (view) => view.isEncrypted }),
  'another level': { make: (random) => ({ text: `z.SetCompressionLevel(${random.pick([0, 1, 6, 9])})` }) },
};

module.exports = {
  steps,
  open: openFolder,
  async begin({ folder }) {
    const z = new tolvane.Zip(), file = path.join(folder, 'one.zip');
    fs.rmSync(file, { force: true });
    z.NewZip(file);
    const other = (name, data, write) => {
      const zip = new tolvane.Zip();
      zip.NewZip(path.join(folder, 'other.zip'));
      zip.AppendData(name, data);
      return write(zip);
    };
    return {
      names: {
        z, file, contents,
        addFile(zip, name, data) {
          const from = fs.mkdtempSync(path.join(folder, 'in')); // it is read when the archive is written
          fs.mkdirSync(path.join(from, path.dirname(name)), { recursive: true });
          fs.writeFileSync(path.join(from, name), data);
          zip.AppendFromDir = from;
          return zip.AppendFiles(name, false);
        },
        packed: (name, data) => other(name, data, (zip) => zip.WriteZipAndClose() && path.join(folder, 'other.zip')),
        append: (name, data) => other(name, data, (zip) => zip.QuickAppend(file)),
        withAes: (zip) => Object.assign(zip, { Encryption: 4 }).WriteZip() &&
          [...Array(zip.NumEntries).keys()].every((i) => zip.GetEntryByIndex(i).IsAesEncrypted),
        throughMemory(zip, shrunkBy = 0) {
          const bytes = zip.WriteToMemory();
          if (shrunkBy) bytes.writeUInt32LE(bytes.readUInt32LE(22) + shrunkBy, 22); // the size in the first local header
          return zip.LastMethodSuccess && zip.OpenFromMemory(bytes) && (zip.FileName = file, true);
        },
      },
      view: { entries: new Map(), saved: null, isEncrypted: false },
    };
  },
  async judge({ names: { z, file }, view }) {
    if (view.fault) return [view.fault];
    if (z.NumEntries !== view.entries.size) return ['number of entries'];
    for (const [name, data] of view.entries) if (!z.GetEntryByName(name)?.Inflate().equals(data)) return ['an entry'];
    if (!z.WriteZip()) return ['writing'];
    if (view.isEncrypted) {
      const reader = Object.assign(new tolvane.Zip(), { EncryptPassword: z.EncryptPassword });
      reader.OpenZip(file);
      for (let i = 0; i < 20; i++) { // of wrong ones that are tried first, the old encryption lets some pass
        reader.DecryptPassword = `wrong${i}`;
        const found = new Map([...view.entries.keys()].map((name) => [name, reader.GetEntryByName(name)?.Inflate()]));
        if (!isSame(found, view.entries)) return ['the encrypted file'];
      }
      return [];
    }
    return isSame(readZip(fs.readFileSync(file)), view.entries) ? [] : ['the file'];
  },
};
