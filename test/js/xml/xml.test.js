'use strict';
// The class Xml as a script uses it.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const zlib = require('node:zlib');
const { tolvane, scratch, must } = require('../../support');

const { Xml, BinData, Hashtable, StringBuilder } = tolvane;
const dir = scratch();
const equal = assert.strictEqual;

// What is left of a text that broke off stands in the object too.
function read(text, trim = true) {
  const xml = new Xml();
  xml.LoadXml2(text, trim);
  xml.EmitCompact = true;
  xml.EmitXmlDecl = false;
  return xml;
}
function load(text, trim) {
  const xml = read(text, trim);
  assert.ok(xml.LastMethodSuccess, xml.LastErrorText);
  return xml;
}
const tags = (xml) => Array.from({ length: xml.NumChildren }, (_, i) => xml.GetChildTag(i)).join(' ');

test('what is read is written back in its normal form', () => {
  for (const [text, written, trim = true] of [
    ['junk<a  x = \'1"\' y="&#10;&amp;&e;& b" />more<b/>', '<a x="1&quot;" y="&#10;&amp;&e;&amp; b"/>'],
    ['<a 1x="1" flag b="2" c$d="3">', '<a A1x="1" flag="" b="2" cd="3"/>'],
    ['<a x=1>2" y="3"/>', '<a x="1&gt;2" y="3"/>'],
    ['< a$b><b></c><d/></x><e/>', '<ab><b/><d/></ab>'],
    ['<a> x <b/> y &#233;</a>', '<a>x y &#233;<b/></a>'],
    ['<a>12<!-- - -->34 <!---->5</a>', '<a>1234 5</a>'],
    ['<a>12<?p x?>3<!-- - -->4</a>', '<?p x?>\r\n<a>1234</a>'],
    ['<a> <b> x </b> <c> </c> </a>', '<a><b> x </b><c> </c></a>', false],
    ['<a>x &lt; <![CDATA[<y>]]> <![CDATA[]]]>&#65;&amp; </a>', '<a><![CDATA[x < <y> ]A&]]></a>'],
    ['<a><?p x><evil/>?>t</a>', '<?p x><evil/>?>\r\n<a>t</a>'],
    ['<!DOCTYPE a [<!ENTITY e "]><b>"><!-- \' > -->]><a>&e;</a>', '<!DOCTYPE a [<!ENTITY e "]><b>"><!-- \' > -->]>\n<a>&e;</a>'],
    ['<?xml-stylesheet href="s"?><a><b>cut<!-- off', '<?xml-stylesheet href="s"?>\n<a><b>cut</b></a>'],
    ['<a><b x="cut', '<a><b x="cut"/></a>'],
    ['<><b', '<nothing/>'],
  ]) {
    equal(read(text, trim).GetXml(), written, text);
  }
});

test('a text that broke off is told', () => {
  for (const text of ['<a>', '<a><b>', '<a><b></b>', '<a b="1', '<a>x<!-- </a>', '<a><![CDATA[</a>', '<a></a']) {
    assert.deepStrictEqual([read(text).LastMethodSuccess, read(text).Tag], [false, 'a'], text);
  }
  for (const text of ['<a/>', '<a><br></a>', '<a></a>\n<!-- -->', '<a><b></a >', '<a></a>text']) load(text);
});

test('indented output, the declaration, and CDATA that holds its own end', () => {
  const xml = new Xml();
  equal(xml.GetXml(), '<?xml version="1.0" encoding="utf-8"?>\r\n<unnamed/>\r\n');
  xml.LoadXml('<?xml standalone="yes" version=\'1.0\'?><a>t<b><c>1</c></b></a>');
  const b = '<b>\r\n    <c>1</c>\r\n</b>\r\n';
  equal(xml.FirstChild().GetXml(), '\r\n' + b);
  equal(xml.GetXml(), `<?xml version="1.0" encoding="utf-8" standalone="yes"?>\r\n<a>t\r\n${b.replace(/^</gm, '    <').replace('    <c', '        <c')}</a>\r\n`);

  const cdata = load('<a/>');
  cdata.Content = 'x]]>y<![CDATA[&]]>';
  cdata.Cdata = true;
  equal(cdata.GetXml(), '<a><![CDATA[x]]]]><![CDATA[>y&]]></a>');
  equal(load(cdata.GetXml()).Content, 'x]]>y&');
});

test('a text without an element does not load; the flags outlast a load', () => {
  const xml = load('<kept/>');
  for (const text of ['', 'plain', '<!-- <a/> -->', '<?p <a/>', 'missing.xml']) equal(xml.LoadXml(text), false, text);
  equal(xml.Tag, 'kept');
  const old = xml.GetSelf();
  xml.LoadXml('<new><b/></new>');
  assert.deepStrictEqual([xml.GetXml(), old.Tag, xml.TreeId > old.TreeId], ['<new><b/></new>', 'kept', true]);
});

test('an element that moves to another document keeps its namespaces', () => {
  const from = () => load('<r xmlns="urn:d" xmlns:p="urn:p" xmlns:q="urn:q"><p:c t="q:x"><e/></p:c><p:d/></r>');
  for (const [to, index, moved] of [
    ['<s/>', 0, '<s><p:c t="q:x" xmlns="urn:d" xmlns:p="urn:p" xmlns:q="urn:q"><e/></p:c></s>'],
    ['<s xmlns:p="urn:p"/>', 1, '<s xmlns:p="urn:p"><p:d/></s>'],
    ['<s xmlns:p="urn:other"/>', 1, '<s xmlns:p="urn:other"><p:d xmlns:p="urn:p"/></s>'],
  ]) {
    const xml = load(to);
    must(xml, 'AddChildTree', from().GetChild(index));
    equal(xml.GetXml(), moved);
    const taken = load(to);
    must(taken, 'AddChildTree', from().ExtractChildByIndex(index));
    equal(taken.GetXml(), moved);
  }
  const [xml, other] = [from(), load('<s><x/></s>')], before = xml.GetXml();
  const taken = xml.ExtractChildByIndex(1);
  equal(taken.GetXml().trim(), '<p:d xmlns:p="urn:p"/>');
  must(xml, 'AddChildTree', taken);
  equal(xml.GetXml(), before);
  must(other.GetChild(0), 'SwapTree', xml.GetChild(1));
  equal(other.GetXml(), '<s><p:d xmlns:p="urn:p"/></s>');
});

test('numbers in texts', () => {
  const xml = load('<a n="4294967297" x="12.50"><b>1711872900000</b><c>12.50</c><d>-0.5</d></a>');
  xml.AddToAttribute('x', 1);
  for (const [name, amount] of [['b', 1], ['c', 1], ['d', 1]]) xml.AddToChildContent(name, amount);
  assert.deepStrictEqual([xml.GetAttrValueInt('n'), xml.GetChildIntValue('b'), xml.GetAttrValue('x')], [4294967297, 1711872900001, '13.50']);
  assert.deepStrictEqual(['c', 'd'].map((name) => xml.GetChildContent(name)), ['13.50', '0.5']);

  const big = 3e9; // beyond 32 bits with a sign
  xml.ContentInt = big;
  xml.AddToContent(big);
  xml.AddToChildContent('c', big);
  xml.NewChildInt2('e', big);
  xml.UpdateChildContentInt('b', -big);
  assert.deepStrictEqual([xml.Content, ...['c', 'e', 'b'].map((name) => xml.GetChildContent(name))], ['6000000000', '3000000013.50', '3000000000', '-3000000000']);
  for (const [method, value] of [['AddAttributeInt', '3000000000'], ['AddToAttribute', '6000000000'], ['UpdateAttributeInt', '3000000000'], ['AddOrUpdateAttributeI', '3000000000']]) {
    xml[method]('z', big);
    assert.strictEqual(xml.GetAttrValue('z'), value, method);
  }
  assert.throws(() => xml.AddToContent(1e20), /beyond 64 bits/);
});

test('files and bytes come in the declared encoding', () => {
  for (const [charset, bom, begins] of [['utf-16', true, 'fffe3c00'], ['utf-8', true, 'efbbbf3c'], ['iso-8859-1', false, '3c3f786d']]) {
    const xml = load('<a b="ü">é</a>');
    Object.assign(xml, { Encoding: ` ${charset}/>`, EmitBom: bom, EmitXmlDecl: true });
    must(xml, 'SaveXml', dir('saved.xml'));
    const bytes = new BinData();
    must(xml, 'GetXmlBd', bytes);
    assert.deepStrictEqual(bytes.GetBinary(), fs.readFileSync(dir('saved.xml')));
    equal(bytes.GetBinary().toString('hex', 0, 4), begins);
    const read = load(dir('saved.xml')), fromBytes = new Xml();
    must(fromBytes, 'LoadBd', bytes, true);
    assert.deepStrictEqual([read.Encoding, read.GetXml()], [charset, '<a b="ü">é</a>']);
    assert.deepStrictEqual([fromBytes.Content, fromBytes.GetAttrValue('b')], ['é', 'ü']);
  }
  fs.writeFileSync(dir('marked.xml'), Uint32Array.from('\uFEFF<a>é</a>', (letter) => letter.charCodeAt(0)));
  equal(load(dir('marked.xml')).Content, 'é');
});

test('only letters that the charset lacks become references', () => {
  const xml = load('<a b="Größe\uFEFF 5 €"><n>Müller</n><n>5 €</n><n><![CDATA[ü &]]></n><n><![CDATA[€ &]]></n></a>');
  for (const [charset, written] of [
    ['iso-8859-1', '<a b="Größe&#65279; 5 &#8364;"><n>Müller</n><n>5 &#8364;</n><n><![CDATA[ü &]]></n><n>&#8364; &amp;</n></a>'],
    ['us-ascii', '<a b="Gr&#246;&#223;e&#65279; 5 &#8364;"><n>M&#252;ller</n><n>5 &#8364;</n><n>&#252; &amp;</n><n>&#8364; &amp;</n></a>'],
  ]) {
    Object.assign(xml, { Encoding: charset, EmitXmlDecl: true });
    must(xml, 'SaveXml', dir('saved.xml'));
    equal(fs.readFileSync(dir('saved.xml'), 'latin1').split('\r\n')[1], written);
  }
  xml.Encoding = '';
  assert.match(xml.GetXml(), /^<\?xml version="1\.0" encoding="utf-8"\?>/);
});

test('no name hides what follows, and only style sheets are removed', () => {
  const xml = load('<a/>');
  for (const name of ['!--x', '?x', '!']) xml.NewChild2(name, '1');
  xml.Tag = '!--a';
  xml.NewChild2('last', '2');
  const back = load(xml.GetXml());
  assert.deepStrictEqual([back.NumChildren, back.GetChildContent('last')], [4, '2']);
  equal(load('<a><$!--b/><c>1</c></a>').GetXml(), '<a><--b/><c>1</c></a>');

  const sheets = load('<?xml-stylesheet href="a.xsl"?><?other href="a.xsl"?><?xml-stylesheet href="b.xsl"?><a/>');
  sheets.AddStyleSheet('<?xml-stylesheet href="a.xsl" alternate="yes"?>');
  equal(sheets.RemoveStyleSheet('href', 'a.xsl'), 2);
  assert.deepStrictEqual(sheets.GetXml().match(/<\?[^>]*>/g), ['<?other href="a.xsl"?>', '<?xml-stylesheet href="b.xsl"?>']);
});

test('paths', () => {
  const xml = load('<r><a k="1&amp;2"><x:b>one</x:b><b>t&gt;o</b></a><row>0</row><y/><row n="v,w">1</row></r>');
  xml.I = 1;
  for (const [path, result] of [
    ['a|b|*', 't>o'], ['a|*:b|*', 'one'], ['a|(k)', '1&2'], ['row[i]|*', '1'], ['row[2]|*', null], ['[1]|*', '0'],
    ['3|*', '1'], ['4294967297|*', null], ['y|++|*', '1'], ['y|--|..||a|0|*', 'one'], ['..|*', null], ['/T/b|*', 't>o'],
    ['/C/b,t>*|..|(k)', '1&2'], ['/A/row,n,v,*|*', '1'], ['/A/row,n|*', null], ['z{1}|(n)', 'v,w'], ['row[*]|*', null],
    ['row[-1]|*', null], ['a|(none)', null], ['a|#', null], ['', ''],
  ]) {
    equal(xml.TolvanePath(path), result, path);
  }
  xml.TolvanePath('row[1]|$');
  equal(xml.TagPath, 'row[1]');

  const made = load('<r/>');
  made.UpdateChildContent('a|row[5]|c', '<');
  made.NewChild2(' a | b c ', '');
  made.UpdateAttrAt('a|row[*]', true, 'k', '"');
  made.NewChild2('*,first', '');
  made.NewChild2('first,second', '');
  equal(made.UpdateAt('none', false, ''), false);
  equal(made.GetXml(), '<r><first/><second/><a><row k="&quot;"><c>&lt;</c></row></a><a_><_b_c/></a_></r>');
});

test('questions', () => {
  const xml = load('<p:r i="7" e=""><a n="x">TRUE</a><a n="y">x > &quot;</a><rec><f>no</f></rec><rec><f>yes</f></rec></p:r>');
  for (const [method, args, result] of [
    ['GetChildBoolValue', ['a'], true], ['GetChildTag', [9], ''], ['GetChildContentByIndex', [9], null],
    ['GetAttributeName', [9], ''], ['GetAttributeValue', [1], ''], ['GetAttributeValue', [2], null],
    ['GetAttrValueInt', [' i '], 7], ['GetChildAttrValue', ['a[1]', 'n'], 'y'], ['NumChildrenAt', ['none'], -1],
    ['NumChildrenHavingTag', ['rec|f'], 1], ['TagIndex', ['rec[1]'], 3], ['HasChildWithContent', ['x > "'], true],
    ['HasChildWithTagAndContent', ['rec[1]|f', 'yes'], true], ['HasChildWithTag', ['a[2]'], false],
    ['ChildContentMatches', ['a', 't*e', false], true], ['ContentMatches', ['*', true], false], ['TagContent', ['f'], 'no'],
    ['TagNsEquals', ['p'], true], ['TagUnpEquals', ['r'], true], ['AccumulateTagContent', ['*', 'a'], 'TRUE x > " no yes'],
    ['AccumulateTagContent', ['', 'x|rec'], 'TRUE x > "'], ['DecodeEntities', ['&eacute;&lt;'], 'é<'],
  ]) {
    equal(xml[method](...args), result, `${method} ${args}`);
  }
  equal(xml.GetChildWithAttr('a', 'n', 'y*').TagPath, 'a[1]');
  equal(xml.FindNextRecord('rec|f', 'y*').TagPath, 'rec[1]');

  const state = new StringBuilder();
  const visited = [];
  while (xml.NextInTraversal2(state)) visited.push(xml.Tag);
  assert.deepStrictEqual([visited.join(' '), xml.Tag, state.Length], ['a a rec f rec f', 'p:r', 0]);
});

test('edits in place', () => {
  const start = '<r x="1" Y=" a  b " x="2"><a>5</a><B> s\tt </B><a/></r>';
  const children = '<a>5</a><B>s\tt</B><a/>';
  for (const [edit, written] of [
    [(x) => x.AddToAttribute('x', 4), `<r Y=" a  b " x="5">${children}</r>`],
    [(x) => x.RemoveAttribute('x') && x.AddAttribute(' 1<', '&#1;'), `<r Y=" a  b " A1="&amp;#1;">${children}</r>`],
    [(x) => x.RemoveAllAttributes() && x.UpdateAttribute('1="1"><b c', 'v'), `<r 11bc="v">${children}</r>`],
    [(x) => x.Scrub('AttrTrimEnds,attrtriminside lowercaseattrs ContentTrimInside lowercasetags'), '<r x="1" y="a b" x="2"><a>5</a><b>s t</b><a/></r>'],
    [(x) => x.PruneAttribute('x') + x.PruneTag('a'), '<r Y=" a  b "><B>s\tt</B></r>'],
    [(x) => { x.Tag = 'a'; x.PruneTag('a'); }, '<a x="1" Y=" a  b " x="2"><B>s\tt</B></a>'],
    [(x) => { x.RemoveAllAttributes(); x.RemoveChild('B'); x.AddToChildContent('a', 2147483647); }, '<r><a>2147483652</a><a/></r>'],
    [(x) => { x.Copy(x.GetChild(0)); x.AppendToContent('<'); x.RemoveAllChildren(); x.TagNsPrefix = 'n'; }, '<n:a>5&lt;</n:a>'],
    [(x) => { x.RemoveAllAttributes(); x.NewChildAfter(0, 'n', ''); x.NewChildBefore(-3, 'm', ''); x.RemoveChildWithContent('5'); }, '<r><m/><n/><B>s\tt</B><a/></r>'],
    [(x) => { x.Clear(); x.AddStyleSheet(' <?s a="1"?>'); x.AddStyleSheet('<?s a="2"?>'); x.RemoveStyleSheet('a', '1'); }, '<?s a="2"?>\r\n<unnamed/>\r\n'],
  ]) {
    const xml = load(start);
    edit(xml);
    equal(xml.GetXml(), written);
  }
});

test('handles follow their elements', () => {
  const [one, two] = [load('<one><a><deep>1</deep></a><b/></one>'), load('<two k="v"><c/></two>')];
  const [a, deep, c] = [one.FindChild('a'), one.FindChild('a|deep'), two.FirstChild()];
  assert.ok(!deep.AddChildTree(one) && !a.AddChildTree(a) && !one.SwapTree(deep));
  two.InsertChildTreeBefore(0, a);
  assert.deepStrictEqual([tags(one), tags(two), deep.GetRoot().Tag, deep.TreeId], ['b', 'a c', 'two', two.TreeId]);
  for (const [index, order] of [[1, 'c a'], [1, 'c a'], [0, 'a c'], [0, 'a c']]) {
    two.InsertChildTreeBefore(index, a);
    equal(tags(two), order);
  }
  must(one, 'SwapTree', two);
  equal(one.GetXml() + two.GetXml(), '<two k="v"><a><deep>1</deep></a><c/></two><one><b/></one>');
  one.RemoveAllChildren();
  one.Clear();
  assert.deepStrictEqual([deep.Content, deep.GetRoot().Tag, c.GetParent()], ['1', 'a', null]);
  equal(a.ExtractChildByName('deep', '', '').TreeId, deep.TreeId);
  c.CopyRef(deep);
  equal(c.Content, '1');
});

test('searches go level by level, also while the tree changes', () => {
  const xml = load('<r><p><t n="3"><t n="5"/></t></p><t n="1"/><p/><p><t n="4">x</t></p><t n="2"/></r>');
  for (const between of [() => {}, (found) => found.NewChild2('new', ''), () => xml.SearchForTag(xml, 'p')]) {
    let order = '';
    for (let found = xml; (found = xml.SearchForTag(found, 't')); between(found)) order += found.GetAttrValue('n');
    equal(order, '12345');
  }
  equal(xml.SearchForAttribute(xml, '*', 'n', '4').Content, 'x');
  equal(xml.SearchForContent(xml, 't', 'x*').GetAttrValue('n'), '4');
  equal(xml.SearchForTag(load('<t/>'), 't'), null);
  assert.ok(xml.SearchAllForContent2(xml, '*') && xml.Content === 'x');
});

test('sorting', () => {
  for (const [method, args, order, ignoreCase = false] of [
    ['SortByTag', [true], 'C a b'], ['SortByTag', [false], 'C b a', true], ['SortByContent', [true], 'a b C'],
    ['SortByAttribute', ['n', true], 'C a b'], ['SortByAttributeInt', ['n', true], 'C b a'],
    ['SortRecordsByContent', ['f', true], 'a b C'], ['SortRecordsByContentInt', ['f', true], 'b a C'],
    ['SortRecordsByAttribute', ['f', 'k', false], 'a b C'],
  ]) {
    const xml = load('<r><b n="3">y<f k="p">9</f></b><C n="10">z</C><a n="2">x<f k="q">10</f></a></r>');
    xml.SortCaseInsensitive = ignoreCase;
    xml[method](...args);
    equal(tags(xml), order, method);
    equal(xml.LastChild().PreviousSibling().Tag, order.split(' ')[1]);
  }
  const xml = load('<r><a>20000000000</a><b>&lt;</b><c>-1</c></r>');
  xml.SortByContent(true);
  equal(tags(xml), 'c a b');
  const records = load('<r><a><n>20000000000</n></a><b><n>7</n></b></r>');
  records.SortRecordsByContentInt('n', true);
  equal(tags(records), 'b a');
});

test('bytes in contents are raw deflate under AES-128', () => {
  const xml = load('<a/>');
  const data = Buffer.from('bytes \0 '.repeat(99));
  must(xml, 'SetBinaryContent', data, true, true, 'pässword');
  const aes = crypto.createDecipheriv('aes-128-cbc', crypto.createHash('md5').update('pässword').digest(), Buffer.alloc(16));
  assert.deepStrictEqual(zlib.inflateRawSync(Buffer.concat([aes.update(xml.Content, 'base64'), aes.final()])), data);
  assert.deepStrictEqual(must(xml, 'GetBinaryContent', true, true, 'pässword'), data);
  must(xml, 'BEncodeContent', 'utf-8', Buffer.from('abc'));
  assert.deepStrictEqual([xml.Content, xml.DecodeContent().toString()], ['=?utf-8?B?YWJj?=', 'abc']);
});

test('packed contents come back, and what does not unpack stays', () => {
  const text = '<a k="v">&lt;é&amp;<b> 1 </b><c/></a>';
  const xml = load('<a/>');
  must(xml, 'LoadXml2', text, false);
  for (const [pack, unpack, ...args] of [['ZipTree', 'UnzipTree'], ['EncryptContent', 'DecryptContent', 'pw'], ['ZipContent', 'UnzipContent']]) {
    must(xml, pack, ...args);
    assert.ok(xml.IsBase64);
    must(xml, unpack, ...args);
    xml.Cdata = false;
    equal(xml.GetXml(), text);
  }
  for (const change of [(x) => (x.Cdata = true), (x) => x.ZipContent() && x.UnzipContent(), (x) => x.EncryptContent('') && x.DecryptContent('')]) {
    const numbered = load('<a>&#233;&amp;#1;</a>');
    change(numbered);
    equal(numbered.Content, 'é&#1;');
  }
  const cut = zlib.deflateRawSync(crypto.randomBytes(99)).toString('base64', 0, 50);
  for (const content of ['no base64!', cut]) {
    xml.Content = content;
    assert.deepStrictEqual([xml.UnzipContent(), xml.UnzipTree(), xml.Content], [false, false, content]);
  }
});

test('a Hashtable comes back from its XML', () => {
  const [table, copy, text] = [new Hashtable(), new Hashtable(), new StringBuilder()];
  const entries = [['<k&amp;', 'é€Áà "漢"'], [' a ', '\r\n b\t\n'], ['', ' '], ['e', '']];
  for (const [key, value] of entries) table.AddStr(key, value);
  assert.ok(table.ToXmlSb(text) && copy.AddFromXmlSb(text));
  for (const [key, value] of entries) equal(copy.LookupStr(key), value);
  for (const broken of ['no XML', text.GetAsString().slice(0, -9)]) {
    text.SetString(broken);
    equal(copy.AddFromXmlSb(text), false);
  }
  must(table, 'Clear');
  must(table, 'AddStr', 'k', 'é&');
  text.Clear();
  must(table, 'ToXmlSb', text);
  equal(load(text.GetAsString()).GetChildContent('e|v'), 'é&');

  // as older versions and other programs write it
  must(text, 'SetString', '<t><e><k>old</k><v>&Atilde;&copy;&amp;eacute;</v></e><e><k>&#x4E2D;</k><v>&#233;&apos;</v></e></t>');
  must(copy, 'AddFromXmlSb', text);
  equal(copy.LookupStr('old'), 'é&eacute;');
  equal(copy.LookupStr('中'), "é'");
});

test('hostile documents', () => {
  const deep = read('<a>'.repeat(1e6) + 'x');
  equal(deep.GetXml().length, 7e6 + 1);
  equal(deep.SearchAllForContent(deep, 'x').TagPath.length, 2 * (1e6 - 1) - 1);
  equal(deep.FirstChild().PruneTag('a'), 1);

  const wide = read(`<a${' x="1"'.repeat(2e5)}${' y'.repeat(2e5)}>`);
  let names = '';
  for (let i = 0; i < wide.NumAttributes; i++) names += wide.GetAttributeName(i);
  equal(names, 'x'.repeat(2e5) + 'y'.repeat(2e5));
  wide.UpdateAttribute('y', '2');
  assert.deepStrictEqual([wide.NumAttributes, ...[2e5 + 1, 2e5, 99].map((i) => wide.GetAttributeValue(i))], [2e5 + 1, null, '2', '1']);
  equal(read(`<a>${'x<b/>y<!---->'.repeat(2e5)}`).Content, 'x y'.repeat(2e5));

  const secret = dir('secret', 'secret');
  const bomb = Array.from({ length: 30 }, (_, i) => `<!ENTITY e${i} "&e${i + 1};&e${i + 1};">`).join('');
  equal(load(`<!DOCTYPE a [${bomb}<!ENTITY f SYSTEM "${secret}">]><a>&e0;&f;</a>`).Content, '&e0;&f;');
});

test('whatever is cut off or damaged, the elements that were read are written so that they read the same', () => {
  const text = '<r a="1&amp;" b=\'<\'>t<!-- c --><p:e f="g"/><![CDATA[<x>]]><?p ?><h>&lt;</h></r>';
  for (let i = 3; i < text.length; i++) {
    for (const rest of ['', ...[...'<>/"\'=&!?] \x01'].map((c) => c + text.slice(i + 1))]) {
      const written = read(text.slice(0, i) + rest).GetXml();
      if (!written.includes('<!-')) equal(load(written).GetXml(), written); // "!" is allowed in tags
    }
  }
});
