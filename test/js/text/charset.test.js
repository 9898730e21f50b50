'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const charsetWith = (settings) => Object.assign(new tolvane.Charset(), settings);
const hex = (text) => Buffer.from(text, 'hex');

test('Charset keeps its settings when a name is unknown', () => {
  const charset = charsetWith({ ToCharset: 'UTF-8' });
  assert.strictEqual(charset.AltToCharset, '');
  Object.assign(charset, { ToCharset: 'xyz-nothing', AltToCharset: 'latin1' });
  assert.deepStrictEqual([charset.ToCharset, charset.AltToCharset], ['UTF-8', 'iso-8859-1']);
  assert.deepStrictEqual([' UTF-8 ', 'xyz-nothing'].map((name) => charset.CharsetToCodePage(name)), [65001, 0]);
  assert.deepStrictEqual([1252, 12345].map((page) => charset.CodePageToCharset(page)), ['windows-1252', null]);
});

test('Charset tells of what the target lacks and gives the rest', () => {
  const charset = charsetWith({ ToCharset: 'us-ascii', SaveLast: true });
  assert.strictEqual(charset.ConvertData(Buffer.from('a中b')).toString(), 'ab');
  assert.strictEqual(charset.LastMethodSuccess, false);
  assert.match(charset.LastErrorText, /Non-convertable/);
  assert.deepStrictEqual([charset.LastInputAsQP, charset.LastOutputAsHex], ['a=E4=B8=ADb', '6162']);
  charset.ErrorAction = 1;
  charset.SetErrorString('??', 'us-ascii');
  assert.strictEqual(charset.ConvertFromUnicode('a中b').toString(), 'a??b');
});

test('Charset converts bytes and strings', () => {
  for (const [settings, method, input, output] of [
    [{}, 'ConvertData', hex(''), hex('')],
    [{}, 'ConvertData', hex('41004200'), hex('4142')],
    [{ FromCharset: 'utf-16' }, 'ConvertToUtf16', hex('fffe4100'), hex('4100')],
    [{ ToCharset: 'koi8-r' }, 'ConvertFromUtf16', hex('4f04'), hex('d1')],
    [{}, 'EntityEncodeDec', 'aé😀', 'a&#233;&#128512;'],
    [{}, 'EntityEncodeHex', 'é', '&#xe9;'],
    [{}, 'HtmlDecodeToStr', '&lt;&eacute;&#x1F600;&#20013;&alpha;&x;', '<é😀中α&x;'],
    [{ ToCharset: 'windows-1252' }, 'HtmlEntityDecode', Buffer.from('é&euro;&#338;'), hex('e9808c')],
    [{}, 'UrlDecodeStr', 'a%2Bb+%C3%A9', 'a+b é'],
    [{}, 'UpperCase', 'éя', 'ÉЯ'],
    [{}, 'GetHtmlCharset', Buffer.from('<META content="text/html; charset=big5" http-equiv=content-type>'), 'big5'],
    [
      { ToCharset: 'utf-16' },
      'ConvertHtml',
      Buffer.from('<html lang=fr><meta http-equiv="Content-Type" content="text/html;charset=iso-8859-1">é', 'latin1'),
      Buffer.from('<html lang=fr><head><META http-equiv="Content-Type" content="text/html;charset=utf-16"></head><body>é</body></html>', 'utf16le'),
    ],
  ]) {
    assert.deepStrictEqual(must(charsetWith(settings), method, input), output, method);
  }
});

test('Charset verifies bytes', () => {
  const charset = new tolvane.Charset();
  for (const [name, bytes, message] of [
    ['utf-8', hex('c328'), /does not conform/],
    ['utf-8', Buffer.from('%PDF-1.4\xff', 'latin1'), /does not conform/],
    ['shift_jis', hex('4181'), /does not conform/],
    ['xyz-nothing', hex('41'), /Invalid charset name/],
  ]) {
    assert.strictEqual(must(charset, 'VerifyData', name, bytes), false, name);
    assert.match(charset.LastErrorText, message);
  }
});

test('Charset converts files', () => {
  const dir = scratch();
  const convert = (settings, method, content) => {
    must(charsetWith(settings), method, dir('in', content), dir('out'));
    assert.strictEqual(charsetWith(settings)[method](dir('in'), dir('none/out')), false);
    return fs.readFileSync(dir('out'), 'utf8');
  };
  assert.strictEqual(convert({ FromCharset: 'iso-8859-1' }, 'ConvertFile', hex('e9')), '\ufeffé');
  assert.strictEqual(convert({}, 'ConvertFile', '\ufeffé'), '\ufeffé');
  assert.strictEqual(convert({ FromCharset: 'iso-8859-1' }, 'ConvertFileNoPreamble', hex('e9')), 'é');
  assert.strictEqual(convert({ FromCharset: 'koi8-r' }, 'HtmlEntityDecodeFile', hex('d1266c743b')), '\ufeffя<');
  assert.match(convert({ FromCharset: 'koi8-r' }, 'ConvertHtmlFile', hex('d1')), /charset=utf-8.*<body>я/);

  const file = dir('kept', 'text');
  for (const method of ['ConvertFile', 'ConvertHtmlFile', 'HtmlEntityDecodeFile']) {
    assert.strictEqual(charsetWith({ ToCharset: 'euc-tw' })[method](file, file), false);
  }
  const charset = new tolvane.Charset();
  assert.strictEqual(charset.ReadFile(file).toString(), 'text');
  must(charset, 'WriteStringToFile', 'я', file, 'koi8-r');
  assert.strictEqual(charset.ReadFileToString(file, 'koi8-r'), 'я');
  assert.strictEqual(charset.VerifyFile('utf-8', file), false);
});
