'use strict';
// One HtmlToXml that converts one page after the other, in all charsets. Each must come out with the same text, whatever
// came before it.
const fs = require('node:fs');
const path = require('node:path');
const tolvane = require('../..');
const { literal, openFolder } = require('./machine');

const text = 'Größe é';
const page = (head, encoding) => Buffer.from(`${head}<p>${text}</p>`, encoding);
const pages = {
  plain: page('', 'utf8'), marked: page('\uFEFF', 'utf8'), labelled: page('<meta charset=utf-8>', 'utf8'), odd: page('<meta charset=none>', 'utf8'),
  old: page('', 'latin1'), oldLabelled: page('<meta charset="iso-8859-1">', 'latin1'), oldOdd: page('<meta charset=none>', 'latin1'),
  wide: page('\uFEFF', 'utf16le'), wideUnmarked: page('', 'utf16le'),
};

const converting = (call) => ({
  weight: 3,
  make: (random) => ({
    text: call(`files.${random.pick(Object.keys(pages))}`),
    then: (view, result) => { if (result !== text) view.fault ??= 'text'; },
  }),
});
const setting = (make) => ({ make: (random) => ({ text: make(random) }) });

module.exports = {
  steps: {
    'convert a file': converting((file) => `h.ConvertFile(${file}, out) && textOf((xml) => xml.LoadXmlFile(out))`),
    'convert a text': converting((file) => `h.SetHtmlFromFile(${file}) && textOf((xml) => xml.LoadXml(h.ToXml()))`),
    'choose a charset': setting((random) => `h.XmlCharset = ${literal(random.pick(['', 'utf-8', 'utf-16', 'iso-8859-1', 'windows-1252', 'none']))}`),
    'leave out tags': setting((random) => `h.${random.pick(['DropTagType', 'UndropTagType'])}('meta')`),
    'convert no file': setting(() => 'h.ConvertFile(\'/none/a.html\', out)'),
  },
  async open() {
    const world = await openFolder();
    world.files = Object.fromEntries(Object.entries(pages).map(([name, bytes]) => {
      const file = path.join(world.folder, `${name}.html`);
      fs.writeFileSync(file, bytes);
      return [name, file];
    }));
    return world;
  },
  async begin({ files, folder }) {
    const textOf = (load) => {
      const xml = new tolvane.Xml();
      return load(xml) && xml.GetChildContent('p|text');
    };
    return { names: { h: new tolvane.HtmlToXml(), files, out: path.join(folder, 'out.xml'), textOf }, view: {} };
  },
  judge: async ({ view }) => (view.fault ? [view.fault] : []),
};
