'use strict';
// One FileAccess that opens two files in turn, reads, writes and seeks, beside a model of both.
const fs = require('node:fs');
const path = require('node:path');
const tolvane = require('../..');
const { openFolder } = require('./machine');

const isOpen = (view) => view.mode !== null;
const canRead = (view) => view.mode === 'r' || view.mode === 'rw';
const canWrite = (view) => isOpen(view) && view.mode !== 'r';

// A step that says what the file and the position are afterwards, and whether its result is right.
const step = (make, options) => ({
  ...options,
  make: (random) => {
    const { text, then } = make(random);
    return { text, then: (view, result) => { if (!then(view, result)) view.fault ??= text; } };
  },
});
const opening = (method, mode) => step((random) => {
  const name = random.pick(['one', 'two']);
  return {
    text: `f.${method}(files.${name})`,
    then(view, result) {
      if (mode === 'w') view.data[name] = Buffer.alloc(0);
      Object.assign(view, { mode, name, at: 0 });
      return result === true;
    },
  };
});

const steps = {
  'open to read': opening('OpenForRead', 'r'),
  'open to write': opening('OpenForWrite', 'w'),
  'open for both': opening('OpenForReadWrite', 'rw'),
  'open to append': opening('OpenForAppend', 'a'),
  close: step(() => ({ text: 'f.FileClose()', then: (view) => { view.mode = null; return true; } }), { when: isOpen }),
  read: step((random) => {
    const n = random.pick([1, 5, 100, 100000]);
    return {
      text: `f.FileRead(${n})`,
      then(view, result) {
        const expected = view.data[view.name].subarray(view.at, view.at + n);
        view.at += expected.length;
        return result.equals(expected);
      },
    };
  }, { weight: 4, when: canRead }),
  write: step((random) => {
    const n = random.pick([1, 7, 3000]);
    return {
      text: `f.FileWrite(Buffer.alloc(${n}, ${n & 255}))`,
      then(view, result) {
        const old = view.data[view.name], at = view.mode === 'a' ? old.length : view.at;
        const made = Buffer.alloc(Math.max(old.length, at + n));
        old.copy(made);
        made.fill(n & 255, at, at + n);
        view.data[view.name] = made;
        view.at = at + n;
        return result === true;
      },
    };
  }, { weight: 4, when: canWrite }),
  seek: step((random) => {
    const [offset, origin] = [random.pick([0, 3, 50, -2, -7]), random.below(3)];
    return {
      text: `f.FileSeek(${offset}, ${origin})`,
      then(view, result) {
        const end = view.data[view.name].length; // from there, nothing goes further
        const to = [offset, view.at + offset, end + Math.min(offset, 0)][origin];
        if (to >= 0) view.at = to;
        return result === to >= 0;
      },
    };
  }, { weight: 4, when: (view) => isOpen(view) && view.mode !== 'a' }),
  'read a whole file': step((random) => {
    const name = random.pick(['one', 'two']);
    return { text: `f.ReadEntireFile(files.${name})`, then: (view, result) => result.equals(view.data[name]) };
  }, { weight: 2 }),
  'replace a letter': step(() => ({
    text: "f.ReplaceStrings(files.two, 'utf-8', 'ü', 'ue')",
    then(view, result) {
      const [before, letter] = [view.data.two.toString('latin1'), '\xc3\xbc'];
      view.data.two = Buffer.from(before.replaceAll(letter, 'ue'), 'latin1');
      return result === before.split(letter).length - 1;
    },
  }), { when: (view) => !isOpen(view) }),
};

module.exports = {
  steps,
  open: openFolder,
  async begin({ folder }) {
    const files = { one: path.join(folder, 'one'), two: path.join(folder, 'two') };
    const data = { one: Buffer.from('0123456789'.repeat(9)), two: Buffer.from('grüße\n'.repeat(500)) };
    for (const name of Object.keys(files)) fs.writeFileSync(files[name], data[name]);
    const f = new tolvane.FileAccess();
    return { names: { f, files }, view: { data, mode: null, name: null, at: 0 }, end: () => f.FileClose() };
  },
  async judge({ names: { f, files }, view }) {
    if (view.fault) return [view.fault];
    f.FileClose();
    return Object.keys(files).filter((name) => !fs.readFileSync(files[name]).equals(view.data[name]));
  },
};
