'use strict';
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');

function convertAll(pages) {
  const dir = scratch();
  const converter = new tolvane.HtmlToXml();
  return pages.map((page, i) => {
    must(converter, 'ConvertFile', page, dir(`${i}.xml`));
    return dir(`${i}.xml`);
  });
}

function samplePages(count) {
  const pages = run('find', ['/usr/share/doc', '-name', '*.html', '-type', 'f', '-size', '-300k']).toString().split('\n');
  const sample = pages.filter(Boolean).filter((page, i, all) => i % Math.ceil(all.length / count) === 0);
  assert.ok(sample.length > 0);
  return sample;
}

test('xmllint reads what becomes of the pages on this machine', () => {
  run('xmllint', ['--noout', '--huge', ...convertAll(samplePages(100))]);
});

test('xmllint reads what becomes of tag soup', () => {
  const pieces = ['<', '>', '</', '/>', '"', "'", '=', ' ', '\n', '&', '&#0;', '&#xFFFF;', '&eacute;', ']]>', '<!--', '-->', '<!', '<?']
    .concat(['a', '1', '-', '\x01', '\xff', '\xed\xa0\x80', '\\', '<p ', '<td>', '<pre>', '<script>', '</script>', '<li>', '</ul>']);
  let state = 1;
  const next = () => pieces[(state = (state * 48271) % 0x7fffffff) % pieces.length];
  const dir = scratch();
  const pages = Array.from({ length: 300 }, (_, i) => {
    const soup = (i % 2 ? '<meta charset=utf-8>' : '') + Array.from({ length: 200 }, next).join('');
    return dir(`${i}.html`, Buffer.from(soup, 'latin1'));
  });
  run('xmllint', ['--noout', ...convertAll(pages)]);
});

test('xmllint reads letters that only Windows has in the charset of a page', () => {
  const dir = scratch();
  for (const [charset, letter, text] of [
    ['gb2312', 'e946', '镕'],
    ['shift_jis', '8740', '①'],
    ['iso-8859-1', '80', '€'],
  ]) {
    const page = Buffer.concat([Buffer.from(`<meta charset=${charset}><p>`), Buffer.from(letter, 'hex')]);
    const [xml] = convertAll([dir('page.html', page)]);
    assert.equal(run('xmllint', ['--xpath', 'string(//text)', xml]).toString().trim(), text);
  }
});

// Prints the pages in whose text the letters are not those that Python finds outside the head, scripts and styles.
const compareLetters = `
import html, html.parser, json, re, sys
class Page(html.parser.HTMLParser):
    hidden, text = 0, ''
    def handle_starttag(self, tag, _): self.hidden += tag in ('head', 'script', 'style')
    def handle_endtag(self, tag): self.hidden -= self.hidden > 0 and tag in ('head', 'script', 'style')
    def handle_data(self, data): self.text += '' if self.hidden else data
letters = lambda text: re.sub(r'[\\W_]', '', html.unescape(html.unescape(text)))
for name, source, ours in json.load(sys.stdin):
    page = Page()
    page.feed(source)
    if letters(page.text) != letters(ours): print(name)
`;

test('the text of the pages on this machine has every letter that Python finds', () => {
  const reader = new tolvane.HtmlToXml();
  const converter = Object.assign(new tolvane.HtmlToText(), { SuppressLinks: true, RightMargin: 0 });
  const texts = samplePages(30).map((page) => {
    must(reader, 'SetHtmlFromFile', page);
    return [page, reader.Html, must(converter, 'ToText', reader.Html)];
  });
  assert.strictEqual(run('python3', ['-c', compareLetters], { input: JSON.stringify(texts) }).toString(), '');
});
