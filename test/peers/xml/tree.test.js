'use strict';
// The XML files of this machine, loaded and saved, are the same trees to an independent parser.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');

// Prints the pairs that differ. An element has one text, so texts are compared joined and without white space.
const compare = `
import sys, xml.etree.ElementTree as tree
def flat(path):
    return [(e.tag, list(e.attrib.items()), len(e), ''.join(''.join([e.text or ''] + [c.tail or '' for c in e]).split()))
            for e in tree.parse(path).iter()]
for line in sys.stdin:
    theirs, ours = line.rstrip('\\n').split('\\t')
    try: expected = flat(theirs)
    except Exception: continue
    try: same = flat(ours) == expected
    except Exception: same = False
    print('same' if same else theirs)
`;

test('files below /usr/share come back as the same trees', () => {
  const dir = scratch();
  const limit = process.env.ALL_FILES ? Infinity : 200;
  const found = run('find', ['/usr/share', '-type', 'f', '-readable', '-regex', '.*\\.\\(xml\\|xsd\\|xsl\\|svg\\)']);
  const all = found.toString().split('\n').filter(Boolean).sort();
  const files = all.filter((_, i) => i % Math.max(1, Math.ceil(all.length / limit)) === 0);
  const pairs = [];
  for (const file of [dir('own.xml', '<a xmlns:p="urn:p" p:b="&#10;&lt;\'">1<![CDATA[<]]>&#233;<c/></a>'), ...files]) {
    const xml = new tolvane.Xml();
    if (!/<[a-z_]/i.test(fs.readFileSync(file, 'latin1'))) continue;
    must(xml, 'LoadXmlFile', file);
    const saved = dir(`${pairs.length}.xml`);
    must(xml, 'SaveXml', saved);
    pairs.push(`${file}\t${saved}\n`);
  }
  const verdicts = run('python3', ['-c', compare], { input: pairs.join('') }).toString().trim().split('\n');
  assert.deepStrictEqual([...new Set(verdicts)], ['same']);
});

test('xmllint reads what a script builds', () => {
  const xml = new tolvane.Xml();
  const text = 'a < b & "c" ]]> \'é漢\'';
  xml.NewChild('plain', text).AddAttribute('1 k', text);
  xml.NewChild('section', text).Cdata = true;
  xml.Encoding = 'utf-16';
  xml.EmitBom = true;
  const file = scratch()('built.xml');
  must(xml, 'SaveXml', file);
  for (const path of ['plain', 'plain/@A1k', 'section']) {
    assert.strictEqual(run('xmllint', ['--xpath', `string(/unnamed/${path})`, file]).toString().trim(), text);
  }
});
