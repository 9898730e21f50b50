'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');

const iconv = (from, to, input) => run('iconv', ['-f', from, '-t', to], { input });
const converter = (FromCharset, ToCharset) => Object.assign(new tolvane.Charset(), { FromCharset, ToCharset });

const samples = [
  ['windows-1252', 'Œuvre à 5 € — “déjà”'],
  ['iso-8859-2', 'Příliš žluťoučký kůň'],
  ['koi8-r', 'Съешь ещё этих булок'],
  ['windows-1253', 'Ξεσκεπάζω την ψυχοφθόρα'],
  ['windows-1256', 'نص حكيم له سر'],
  ['ibm037', 'Mainframe [text] ¢'],
  ['shift_jis', 'いろは 漢字 ｶﾀｶﾅ'],
  ['euc-jp', 'いろは 漢字'],
  ['iso-2022-jp', 'abc いろは 漢字 xyz'],
  ['gb2312', '天地玄黄 宇宙洪荒'],
  ['big5', '天地玄黃 宇宙洪荒'],
  ['euc-kr', '다람쥐 헌 쳇바퀴'],
  ['iso-2022-kr', 'abc 다람쥐 xyz'],
  ['utf-7', 'a + é 😀 z'],
  ['utf-16be', 'é 😀 中'],
  ['utf-32be', 'é 😀 中'],
];

test('iconv and Charset read each other', () => {
  for (const [charset, text] of samples) {
    const ours = must(converter('utf-8', charset), 'ConvertData', Buffer.from(text));
    assert.strictEqual(iconv(charset, 'utf-8', ours).toString(), text, charset);
    const theirs = iconv('utf-8', charset, text);
    assert.strictEqual(must(converter(charset, 'utf-8'), 'ConvertToUnicode', theirs), text, charset);
    assert.ok(new tolvane.Charset().VerifyData(charset, theirs), charset);
  }
});

test('a large file is converted in pieces, also onto itself', () => {
  const dir = scratch();
  const text = Buffer.from('いろは 漢字 abc\n'.repeat(530001));
  const file = dir('large.txt', text);
  fs.symlinkSync(file, dir('link.txt'));
  must(converter('utf-8', 'iso-2022-jp'), 'ConvertFile', file, dir('link.txt'));
  assert.ok(iconv('iso-2022-jp', 'utf-8', fs.readFileSync(file)).equals(text));
  const back = converter('iso-2022-jp', 'utf-16');
  must(back, 'ConvertFile', file, dir('wide.txt'));
  assert.match(back.LastErrorText, /Streaming file/);
  assert.ok(fs.readFileSync(dir('wide.txt')).equals(iconv('utf-8', 'utf-16', text)));
  assert.deepStrictEqual(fs.readdirSync(dir()).sort(), ['large.txt', 'link.txt', 'wide.txt']);
});
