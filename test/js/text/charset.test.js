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

test('Charset: references are the character\'s own, and pages name one charset', () => {
  const ascii = charsetWith({ ToCharset: 'us-ascii', ErrorAction: 2 });
  assert.strictEqual(ascii.ConvertFromUnicode('é😀').toString(), '&#xE9;&#x1F600;');
  const wide = charsetWith({ FromCharset: 'utf-16' });
  assert.strictEqual(wide.ConvertToUnicode(hex('feff0041042f')), 'AЯ');
  assert.strictEqual(charsetWith({}).ConvertToUnicode(hex('0041')), '\0A');
  assert.deepStrictEqual(wide.ConvertToUtf16(hex('feff0041')), hex('4100'));
  const page = '<?xml version="1.0" encoding="utf-8"?><html><head><meta charset="utf-8"></head><body>éЯ</body></html>';
  const converted = must(charsetWith({ ToCharset: 'iso-8859-1' }), 'ConvertHtml', Buffer.from(page)).toString('latin1');
  assert.doesNotMatch(converted, /utf-8/);
  assert.match(converted, /encoding="iso-8859-1".*charset=iso-8859-1.*é&#x42F;</);
});

test('a text that the charset cannot hold is refused, and the old one stays', () => {
  const dir = scratch(), { Csv, Crypt2, FileAccess, Stream, StringBuilder, StringTable } = tolvane;
  const sb = new StringBuilder(), table = new StringTable(), csv = new Csv(), files = new FileAccess();
  sb.Append('a Я');
  table.Append('a Я');
  csv.SetCell(0, 0, 'a Я');
  for (const charset of ['iso-8859-1', 'no-such-charset']) {
    const file = dir('old', 'old');
    assert.ok(files.FileOpen(file, 3, 3, 4, 0));
    for (const [what, wanted, result] of [
      ['Encode', false, sb.Encode('base64', charset)],
      ['GetEncoded', null, sb.GetEncoded('base64', charset)],
      ['EncodeString', null, new Crypt2().EncodeString('a Я', charset, 'base64')],
      ['SaveToFile', false, table.SaveToFile(charset, true, file)],
      ['WriteEntireTextFile', false, files.WriteEntireTextFile(file, 'a Я', charset, false)],
      ['AppendText', false, files.AppendText('a Я', charset)],
      ['AppendSb', false, files.AppendSb(sb, charset)],
      ['SaveFile2', false, csv.SaveFile2(file, charset)],
      ['WriteStringToFile', false, new tolvane.HtmlToText().WriteStringToFile('a Я', file, charset)],
      ['WriteString', false, Object.assign(new Stream(), { StringCharset: charset, SinkFile: file }).WriteString('a Я')],
    ]) {
      assert.strictEqual(result, wanted, what);
    }
    files.FileClose();
    assert.deepStrictEqual([sb.GetAsString(), fs.readFileSync(file, 'utf8')], ['a Я', 'old']);
  }
});

test('files that are called "ansi" are read as UTF-8 or Windows-1252, and an unknown charset is logged', () => {
  const dir = scratch(), files = new tolvane.FileAccess(), table = new tolvane.StringTable();
  for (const bytes of [Buffer.from('é'), Buffer.from('é', 'latin1'), Buffer.from('\ufeffé', 'utf16le')]) {
    for (const charset of ['ansi', 'windows1252']) {
      assert.strictEqual(files.ReadEntireTextFile(dir('old', bytes), charset), 'é');
      assert.strictEqual(/Unrecognized fromCharset/.test(files.LastErrorText), charset !== 'ansi');
    }
  }
  must(table, 'AppendFromFile', 100, 'ansi', dir('old', Buffer.from('é', 'latin1')));
  assert.strictEqual(table.StringAt(0), 'é');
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
  for (const encoding of ['utf8', 'utf16le']) {  // the mark holds over what the page says
    const page = Buffer.from('\ufeff<meta charset="iso-8859-1">é日', encoding);
    assert.match(convert({}, 'ConvertHtmlFile', page), /charset=utf-8.*<body>é日</);
    assert.match(convert({}, 'HtmlEntityDecodeFile', page), /é日$/);
  }

  // letters of Windows-1252 in what is called UTF-8
  assert.strictEqual(charsetWith({}).ConvertToUnicode(Buffer.from('Größe', 'latin1')), 'Gr\uFFFD\uFFFDe');

  const file = dir('kept', 'text');
  for (const method of ['ConvertFile', 'ConvertHtmlFile', 'HtmlEntityDecodeFile']) {
    assert.strictEqual(charsetWith({ ToCharset: 'euc-tw' })[method](file, file), false);
  }
  const charset = charsetWith({ ToCharset: 'us-ascii' });
  for (const [action, result, left] of [[0, false, 'a'], [2, true, 'a&#xE9;']]) {  // unless the script has chosen, a loss fails
    charset.ErrorAction = action;
    assert.deepStrictEqual([charset.ConvertFile(dir('lossy', 'aé'), dir('out')), fs.readFileSync(dir('out'), 'utf8')], [result, left]);
  }
  assert.strictEqual(charset.ReadFile(file).toString(), 'text');
  must(charset, 'WriteStringToFile', 'я', file, 'koi8-r');
  assert.strictEqual(charset.ReadFileToString(file, 'koi8-r'), 'я');
  assert.strictEqual(charset.VerifyFile('utf-8', file), false);
});
