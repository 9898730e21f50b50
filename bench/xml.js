'use strict';
// XML beside libxml2 and expat on a document of 50 MB, and loops that must not slow down as a list grows.
const fs = require('node:fs');
const { compare } = require('./bench');
const { tolvane, scratch, run } = require('../test/support');

const { Xml } = tolvane;
const dir = scratch();
const record = (i) => `  <book id="${i}" lang="en">
    <title>The title of book ${i}, in which A &amp; B meet</title>
    <author>Author ${i % 997}</author>
    <price currency="EUR">${i % 89}.95</price>
    <summary>Some words on what happens in this book, and on who should read it.</summary>
  </book>
`;
const file = dir('books.xml', `<books>\n${Array.from({ length: 193e3 }, (_, i) => record(i)).join('')}</books>\n`);
const bytes = fs.statSync(file).size;
const xml = new Xml();
const load = () => xml.LoadXmlFile(file);
const expat = 'import sys, xml.parsers.expat as e; e.ParserCreate().ParseFile(open(sys.argv[1], "rb"))';

const before = process.memoryUsage.rss();
load();
console.log(`memory: ${((process.memoryUsage.rss() - before) / bytes).toFixed(2)} times the text of ${bytes} bytes`);

compare('load / xmllint', { bytes, turns: 3 }, load, () => run('xmllint', ['--noout', file]));
compare('load / expat, which makes no tree', { bytes, turns: 3 }, load, () => run('python3', ['-c', expat, file]));
compare('load and save / xmllint', { bytes, turns: 3 },
  () => load() && xml.SaveXml(dir('ours.xml')),
  () => run('xmllint', ['--output', dir('theirs.xml'), file]));

// One list of a million children beside a hundred lists of ten thousand: a linear loop shows about 1.
const loops = {
  'GetChild2(i)': (list, n) => { for (let i = 0; i < n; i++) list.GetChild2(i) && list.GetParent2(); },
  'NextSibling2': (list) => { for (const at = list.FirstChild(); at.NextSibling2(); ); },
  'SearchForTag': (list) => { for (let at = list; at; at = list.SearchForTag(at, 'row')); },
  'row[i] and count': (list) => { for (let i = 0; i < list.NumChildrenHavingTag('row'); i++) list.GetChildContent(`row[${i}]`); },
  'every other removed': (list) => { for (let i = 0; i < list.NumChildren; i++) list.RemoveChildByIndex(i); },
  'a tag behind them': (list, n) => { for (let i = 0; i < n; i++) list.AddToChildContent('total', 1); },
};
for (const [name, loop] of Object.entries(loops)) {
  const over = (lists, n) => () => {
    for (let i = 0; i < lists; i++) xml.LoadXml(`<list>${'<row>1</row>'.repeat(n)}</list>`) && loop(xml, n);
  };
  compare(`${name} / short lists`, { calls: 1e6, turns: 1 }, over(1, 1e6), over(100, 1e4));
}
