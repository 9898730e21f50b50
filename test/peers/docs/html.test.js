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

test('xmllint reads what becomes of the pages on this machine', () => {
  const pages = run('find', ['/usr/share/doc', '-name', '*.html', '-type', 'f', '-size', '-300k']).toString().split('\n');
  const sample = pages.filter(Boolean).filter((page, i, all) => i % Math.ceil(all.length / 100) === 0);
  assert.ok(sample.length > 0);
  run('xmllint', ['--noout', '--huge', ...convertAll(sample)]);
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
