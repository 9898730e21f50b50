'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

// What the root holds, on one line, with texts in brackets.
function treeOf(html, setUp = () => {}) {
  const converter = new tolvane.HtmlToXml();
  setUp(converter);
  converter.Html = html;
  const xml = must(converter, 'ToXml').replace(/\r\n */g, '');
  return xml.replace(/^.*?<root.*?>|<\/root>$/g, '').replaceAll('<text>', '[').replaceAll('</text>', ']');
}

function textOf(html, options = {}) {
  return must(Object.assign(new tolvane.HtmlToText(), options), 'ToText', html).replaceAll('\r\n', '|');
}

test('HtmlToXml writes an indented document', () => {
  const converter = new tolvane.HtmlToXml();
  assert.strictEqual(converter.ToXml(), '<?xml version="1.0" encoding="utf-8"?>\r\n<root/>\r\n');
  converter.Html = '<meta charset=windows-1252><P>é<A>';
  assert.strictEqual(converter.Html, '<meta charset=windows-1252><P>é</a>');
  const builder = new tolvane.StringBuilder();
  builder.Append('old');
  must(converter, 'ToXmlSb', builder);
  assert.deepStrictEqual(builder.GetAsString().split('\r\n'), [
    '<?xml version="1.0" encoding="windows-1252"?>',
    '<root>',
    '    <meta charset="windows-1252"/>',
    '    <p>',
    '        <text>é</text>',
    '    </p>',
    '</root>',
    '',
  ]);
});

test('HtmlToXml closes what pages leave open', () => {
  for (const [html, tree] of [
    ['only text', '[only text]'],
    ['first<p>a<p>b', '[first]<p>[a]</p><p>[b]</p>'],
    ['<table><td>a<td>b<tr><td>c</table>d', '<table><tr><td>[a]</td><td>[b]</td></tr><tr><td>[c]</td></tr></table>[d]'],
    ['<table><thead><tr><th>a<th>b<tbody><tr><th>c</tr><tr><td>d</table>',
      '<table><thead><tr><th>[a]</th><th>[b]</th></tr></thead><tbody><tr><th>[c]</th></tr><tr><td>[d]</td></tr></tbody></table>'],
    ['<table><tbody><tr><th>a</table>b', '<table><tbody><tr><th>[a]</th></tr></tbody></table>[b]'],
    ['<ul><li>a<ol><li>b</ol><li><span>c</li><li>d</ul>e', '<ul><li>[a]<ol><li>[b]</li></ol></li><li><span>[c]</span></li><li>[d]</li></ul>[e]'],
    ['<dl><dt>a<dd><dl><dt>b</dl><dt>c</dl>d', '<dl><dt>[a]</dt><dd><dl><dt>[b]</dt></dl></dd><dt>[c]</dt></dl>[d]'],
    ['<select><option>a<option>b</select>c', '<select><option>[a]</option><option>[b]</option></select>[c]'],
    ['<div><span>a</div>b', '<div><span>[a]</span>[b]</div>'],
    ['<div><form><div></form>a</div></div>b', '<div><form><div>[a]</div></form></div>[b]'],
    ['<head><title>t</title><body>a</table><x>b</y>c', '<head><title>[t]</title></head><body>[a]<x>[b]</x>[c]</body>'],
    ['<head><title>t</title><h1>a', '<head><title>[t]</title></head><h1>[a]</h1>'],
    ['<head><img><title>t</title></head>a', '<head><img/><title>[t]</title></head>[a]'],
    ['<table><caption>a<colgroup><col><tr><td>b</table>c', '<table><caption>[a]</caption><colgroup><col/></colgroup><tr><td>[b]</td></tr></table>[c]'],
    ['<video><source><source></source><track></video><source>a</source>', '<video><source/><source/><track/></video><source>[a]</source>'],
    ['<li><svg><line/></svg>a', '<li><svg><line/></svg>[a]</li>'],
    ['<p xmlns:b="" xmlns:xml="x" xmlns:c="y">a', '<p xmlns:c="y">[a]</p>'],
    ['< p >sort < in.txt > out, a < b and c > d< /p >', '<p>[sort &lt; in.txt &gt; out, a &lt; b and c &gt; d]</p>'],
    ['<p>5<6 &amp; 7>2, a <- b -> c<i>d</i><_e>f', '<p>[5&lt;6 &amp; 7&gt;2, a &lt;- b -&gt; cd]<_e>[f]</_e></p>'],
    ['<p><b>bold</b> text<hr>a < b</p><p', '<p>[bold text]<hr/>[a &lt; b]</p>'],
  ]) {
    assert.strictEqual(treeOf(html), tree);
  }
});

test('HtmlToXml makes any markup well-formed', () => {
  for (const [html, tree] of [
    ['<INPUT Disabled A=1 b = \'>"\' a=x"y />', '<input disabled="" b="&gt;&quot;" a="x&quot;y"/>'],
    ['<a:b:c :d=1 e:=2 f:3="4"/>', '<a:bc A:d="1" e="2" f3="4"/>'],
    ['<1st 2=\\"a\\" t="&eacute;&x=\r\n1"/>', '<A1st A2="a" t="é&amp;x= 1"/>'],
    ['<?xml version="1.0"?><!doctype html><![if x]>a<!-- b&c -->', '<doctype>html</doctype><comment>[if x]</comment>[a]<comment><![CDATA[b&c]]></comment>'],
    ['<script>a<b]]></SCRIPT ><style><!--x--></style>', '<script>[<![CDATA[a<b]]]]><![CDATA[>]]>]</script><style><![CDATA[<!--x-->]]></style>'],
    ['<pre>a &lt;b&gt; &amp;amp;\n  &eacute;</pre>', '<pre>[<![CDATA[a <b> &amp;\n  é]]>]</pre>'],
    ['<p>&amp;lt;&euro;&#65 &#x1F600;&#151;&#xD800;&#;&AMP;&hellip;&alpha;&#1;', '<p>[&amp;lt;€A 😀—&amp;#xD800;&amp;#;&amp;AMP;…α ]</p>'],
  ]) {
    assert.strictEqual(treeOf(html), tree);
  }
});

test('HtmlToXml drops what it is told to', () => {
  const html = '<span><b>a&nbsp;</b></span><spacer><x-y/><!--c-->';
  for (const [setUp, tree] of [
    [(c) => c.DropTagType('unknown'), '<span>[a ]</span><spacer/><x-y/><comment>c</comment>'],
    [(c) => (c.DropTagType(' SPAN'), c.DropTagType('comment'), (c.Nbsp = 1)), '[a\u00a0]<spacer/><x-y/>'],
    [(c) => (c.UndropTextFormattingTags(), (c.DropCustomTags = true), (c.Nbsp = 2)), '<span><b>[a]</b></span><spacer/><comment>c</comment>'],
    [(c) => (c.Nbsp = 7), '<span>[a&nbsp;]</span><spacer/><x-y/><comment>c</comment>'],
  ]) {
    assert.strictEqual(treeOf(html, setUp), tree);
  }
  assert.strictEqual(treeOf('<p>a<br>b<br/> c<br><br><b>d</b>e'), '<p>[a b c de]</p>'); // no line joins the next
});

test('HtmlToXml reads bytes and files in their charset', () => {
  const dir = scratch();
  for (const bytes of [
    Buffer.from('<p>one stray \0 byte before é', 'latin1'),
    Buffer.from('\ufeff<meta charset=koi8-r><p>é'),
    Buffer.from('\ufeff<p>é and some more', 'utf16le'),
    Buffer.from('<meta http-equiv=Content-Type content="text/html; charset=utf-8"><p>é'),
    Buffer.from('<meta charset=us-ascii><p>é', 'latin1'),
    Buffer.from('<meta charset=us-ascii><p>é'),
  ]) {
    const converter = new tolvane.HtmlToXml();
    must(converter, 'SetHtmlFromFile', dir('in.html', bytes));
    assert.match(converter.Html, /^<.*é/);
    const data = new tolvane.BinData();
    data.AppendBinary(bytes);
    must(converter, 'SetHtmlBd', data);
    assert.match(converter.Html, /^<.*é/);
  }
  const converter = new tolvane.HtmlToXml();
  converter.Html = '<meta charset=utf8>';
  assert.match(converter.ToXml(), /^<\?xml version="1.0" encoding="utf-8"/);
  must(converter, 'ConvertFile', dir('in.html', '<p>&#x4E2D;'), dir('out.xml'));
  assert.match(fs.readFileSync(dir('out.xml'), 'latin1'), /^<\?xml .*"iso-8859-1"[^]*&#20013;/);
  must(converter, 'ConvertFile', dir('in.html', Buffer.from('<p>é and more', 'utf16le')), dir('out.xml'));
  assert.match(fs.readFileSync(dir('out.xml'), 'utf8'), /^\ufeff<\?xml [^]*é and more/);
  assert.strictEqual(converter.XmlCharset, 'utf-8');
  for (const [page, charset] of [['<p>é', 'utf-8'], ['<p>é', 'utf-16'], ['<p>é', 'iso-8859-15'], ['<meta charset=none><p>Ã©', ''],
    ['<meta charset=us-ascii><p>é', 'utf-8']]) {
    converter.XmlCharset = charset;
    must(converter, 'ConvertFile', dir('in.html', Buffer.from(page, 'latin1')), dir('out.xml'));
    const xml = new tolvane.Xml();
    must(xml, 'LoadXmlFile', dir('out.xml'));
    assert.strictEqual(xml.GetChildContent('p|text'), 'é');
  }
  assert.strictEqual(converter.ConvertFile(dir('none.html'), dir('out.xml')), false);
});

test('HtmlToText lays a page out', () => {
  for (const [html, text, options] of [
    ['one  two\nthree four', 'one two|three four', { RightMargin: 10 }],
    ['abcdeéfghijkl', 'abcdeé|fghijk|l', { RightMargin: 5 }],
    ['a<h1>T</h1><p>b<br>c</p><script>x</script>', 'a||T||b|c||'],
    ['a<ul><li>b<ul><li>c</ul><hr></ul>', 'a|    b|        c|    ------|', { RightMargin: 10 }],
    ['<table><tr><td>a<td>b<tr><td>c</table>', 'a|b||c||'],
    ['<p>a</p><pre>\n1&nbsp; &lt;\n <code>2</code>\n  3</pre>\n<p>b', '||a||1  <| 2|  3||b||'],
    ['a&nbsp;&nbsp;b<code>c</code>&hellip;&#x4E2D;', 'a  b c …中'],
    ['&alpha;&rarr;&thetasym;&none;', 'α→ϑ&none;'],
    ['long<wbr>word', 'longword'],
    ['a&#0;b &amp; c<!-- x -->d', 'ab & cd'],
    ['&amp;lt;b&amp;nbsp;<pre>&amp;eacute;&eacute;&rarr;&#38;lt;</pre>', '&lt;b&nbsp;&eacute;é→&lt;'],
    ['&rarr;', '&rarr;', { DecodeHtmlEntities: false }],
    ['<a href="mailto:a@b">a@b</a> <a href=http://long.example>c</a> d', 'a@b c|<http://long.example>|d', { RightMargin: 9 }],
    ['<a href=u>c</a> d', 'c <u> d', { RightMargin: 0 }],
    ['<a href=u>c</a> d', 'c d', { SuppressLinks: true }],
    ['один два три', 'один два|три', { RightMargin: 8 }],
    ['<blockquote>'.repeat(90) + 'a', `||${' '.repeat(200)}a||`, { RightMargin: 0 }],
    ['<blockquote>'.repeat(3) + 'deep words', `||${' '.repeat(12)}deep|${' '.repeat(12)}words||`, { RightMargin: 10 }],
    ['<x>'.repeat(600) + 'deep', '[ERROR: Maximum recursion depth exceeded.]'],
  ]) {
    assert.strictEqual(textOf(html, options), text);
  }
});

// Each of these would take hours if any step were quadratic.
test('hostile pages get an answer', () => {
  for (const piece of ['<', '<div>', '<!-- >', '<a b="', ' a=b', '<meta "', '<meta a=">', '<x>y</x>', '<a href=u>', '&#1', '<script></']) {
    const html = '<p ' + (piece === ' a=b' ? '' : '>') + piece.repeat(200000) + '>';
    const converter = new tolvane.HtmlToXml();
    converter.Html = html;
    must(converter, 'ToXmlSb', new tolvane.StringBuilder());
    must(Object.assign(new tolvane.HtmlToText(), { RightMargin: 1e9 }), 'ToText', html);
  }
});
