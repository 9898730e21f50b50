'use strict';
// Photos whose metadata other programs wrote, each in its own way, and that a script edits and saves. exiftool reads them.
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const path = require('node:path');
const tolvane = require('../..');
const { literal, openFolder } = require('./machine');

const picture = fs.readFileSync(path.join(__dirname, '../data/xmp/grey.jpg'));
const spaces = {
  dc: 'xmlns:dc="http://purl.org/dc/elements/1.1/"',
  xmp: 'xmlns:xmp="http://ns.adobe.com/xap/1.0/"',
  xmpMM: 'xmlns:xmpMM="http://ns.adobe.com/xap/1.0/mm/" xmlns:stRef="http://ns.adobe.com/xap/1.0/sType/ResourceRef#"',
};
const all = Object.values(spaces).join(' ');
const elements = { // what they say, and where
  'dc:format': '<dc:format>image/jpeg</dc:format>',
  'dc:subject': '<dc:subject><rdf:Bag><rdf:li>sea</rdf:li><rdf:li>größe</rdf:li></rdf:Bag></dc:subject>',
  'xmp:Label': '<xmp:Label>red &amp; blue</xmp:Label>',
  'xmpMM:DerivedFrom': '<xmpMM:DerivedFrom rdf:parseType="Resource"><stRef:documentID>first</stRef:documentID></xmpMM:DerivedFrom>',
};
const told = { 'dc:format': 'image/jpeg', 'dc:subject': ['sea', 'größe'], 'xmp:Label': 'red & blue', 'xmpMM:DerivedFrom': { DocumentID: 'first' } };
const spaceOf = (name) => spaces[name.split(':')[0]];
const described = (declared, text) => `<rdf:Description rdf:about="" ${declared}>${text}</rdf:Description>`;
const whole = Object.values(elements).join('\n');
const layouts = {
  'in one description': ['', described(all, whole)],
  'declared around it': [all, described('', whole)],
  'in one description each': ['', Object.values(spaces).map((space) => described(space, '')).join('') +
    Object.entries(elements).map(([name, text]) => described(spaceOf(name), text)).join('')],
  'with the old prefixes': ['', described(all, whole).replace(/\bxmp(MM)?:|:xmp(MM)?=/g, (text) => text.replace('xmp', 'xap'))],
  'as attributes': ['', described(`${all} dc:format="image/jpeg" xmp:Label="red &amp; blue"`, elements['dc:subject'] + elements['xmpMM:DerivedFrom'])],
};
const photoOf = ([around, text]) => {
  const packet = Buffer.from(`http://ns.adobe.com/xap/1.0/\0<?xpacket begin=""?><x:xmpmeta xmlns:x="adobe:ns:meta/">` +
    `<rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#" ${around}>${text}</rdf:RDF></x:xmpmeta><?xpacket end="w"?>`);
  return Buffer.concat([picture.subarray(0, 2), Buffer.from([0xff, 0xe1, (packet.length + 2) >> 8, packet.length + 2 & 255]), packet, picture.subarray(2)]);
};

const simple = ['dc:format', 'xmp:Label', 'xmp:Nickname'];
const properties = [...simple, 'dc:subject', 'xmpMM:DerivedFrom'];
const texts = ['x', 'Grüße', 'a < b', '"&amp;"', ' pad '];
const change = (name, text, value) => ({ text, then: (view) => { view.tags[name] = value; } });
const steps = {
  load: {
    make(random) {
      const layout = random.pick(Object.keys(layouts));
      return { text: `load(${literal(layout)})`, then: (view) => { view.tags = structuredClone(told); } };
    },
  },
  'set a text': {
    weight: 3,
    make(random) {
      const [name, value] = [random.pick(simple), random.pick(texts)];
      return change(name, `x.AddSimpleStr(doc(), '${name}', ${literal(value)})`, value);
    },
  },
  'add to a list': {
    when: (view) => view.tags['dc:subject'],
    make: (random, view) => change('dc:subject', "x.AddSimpleStr(doc(), 'dc:subject', 'more')", [...view.tags['dc:subject'], 'more']),
  },
  'set a list': { make: () => change('dc:subject', "x.AddArray(doc(), 'bag', 'dc:subject', list('one', 'two'))", ['one', 'two']) },
  'set a member': { make: () => change('xmpMM:DerivedFrom', "x.AddStructProp(doc(), 'xmpMM:DerivedFrom', 'stRef:documentID', 'second')", { DocumentID: 'second' }) },
  remove: {
    weight: 3,
    make(random) {
      const name = random.pick(properties);
      const method = name === 'dc:subject' ? 'RemoveArray' : name.startsWith('xmpMM') ? 'RemoveStruct' : 'RemoveSimple';
      return change(name, `x.${method}(doc(), '${name}')`, undefined);
    },
  },
  'save and load': { make: () => ({ text: "x.LoadFromBuffer(x.SaveToBuffer(), 'jpg')" }) },
  'begin anew': {
    make: () => ({
      text: "[x.RemoveAllEmbedded(), x.Append(x.NewXmp()), x.LoadFromBuffer(x.SaveToBuffer(), 'jpg')]",
      then: (view) => { view.tags = {}; },
    }),
  },
};

module.exports = {
  steps,
  open: openFolder,
  async begin() {
    const x = new tolvane.Xmp();
    const names = {
      x,
      doc: () => x.GetEmbedded(0),
      load: (layout) => x.LoadFromBuffer(photoOf(layouts[layout]), 'jpg'),
      list(...items) {
        const array = new tolvane.StringArray();
        items.forEach((item) => array.Append(item));
        return array;
      },
    };
    names.load('in one description');
    return { names, view: { tags: structuredClone(told) } };
  },
  async judge({ names, view }, { folder }) {
    const file = `${folder}/photo.jpg`;
    const misread = simple.filter((name) => names.x.GetSimpleStr(names.doc(), name) !== (view.tags[name] ?? null));
    fs.writeFileSync(file, names.x.SaveToBuffer());
    const [tags] = JSON.parse(execFileSync('exiftool', ['-json', '-struct', '-a', '-G1', '-XMP:all', file], { encoding: 'utf8' }));
    const shown = (name) => {
      const [group, tag] = name.split(':');
      return tags[`XMP-${group}:${tag[0].toUpperCase()}${tag.slice(1)}`];
    };
    return [...misread, ...properties.filter((name) => JSON.stringify(shown(name)) !== JSON.stringify(view.tags[name]))];
  },
};
