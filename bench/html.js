'use strict';
// Pages as XML and as text beside xmllint's HTML parser.
const { tolvane, scratch, run, must } = require('../test/support');
const { compare } = require('./bench');

const dir = scratch();
const section = `<div class="section"><h2>A heading</h2><p>Running text with <b>bold</b> words, caf&eacute; &amp; a
<a href="https://example.org/page?a=1">link</a>, long enough to be wrapped once at the right margin.</p>
<ul><li>one<li>two</ul><table><tr><td align=left>a</td><td>b</td></tr></table></div>\n`;
const html = `<html><head><meta charset="utf-8"></head><body>${section.repeat(50000)}</body></html>`;
const page = dir('page.html', html);
const size = { bytes: html.length, turns: 3 };
const xmllint = () => run('xmllint', ['--html', '--xmlout', '--output', dir('theirs.xml'), page]);

compare('HTML to XML / xmllint --html', size, () => must(new tolvane.HtmlToXml(), 'ConvertFile', page, dir('ours.xml')), xmllint);
compare('HTML to text / xmllint --html', size, () => must(new tolvane.HtmlToText(), 'ToText', html), xmllint);
