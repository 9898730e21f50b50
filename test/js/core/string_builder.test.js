'use strict';
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { scratch } = require('../../support');
const { BinData, StringBuilder } = require('../../..');

const of = (text) => {
  const sb = new StringBuilder();
  sb.SetString(text);
  return sb;
};

test('every operation gives its result and leaves the right text', () => {
  // text, method, arguments, result, text afterwards (none: unchanged)
  const cases = [
    ['ab', 'Append', ['cü'], true, 'abcü'],
    ['ab', 'AppendLine', ['c', true], true, 'abc\r\n'],
    ['ab', 'AppendLine', ['c', false], true, 'abc\n'],
    ['ab', 'AppendInt', [-7], true, 'ab-7'],
    ['ab', 'ReplaceI', ['b', 3e9], 1, 'a3000000000'],
    ['ab', 'Prepend', ['ü'], true, 'üab'],
    ['Das Öl', 'Contains', ['das', true], false],
    ['Das Öl', 'Contains', ['das', false], true],
    ['слово и дело', 'ContainsWord', ['дело', true], true],
    ['слово и дело', 'ContainsWord', ['тело', true], false],
    ['a word', 'ContainsWord', ['wor', true], false],
    ['МИР и труд', 'Contains', ['мир', false], true],
    ['Миру МИР', 'ContainsWord', ['мир', false], true],
    ['ΩΜΕΓΑ', 'ContainsWord', ['ωμ', false], false],
    ['我们是朋友', 'ContainsWord', ['我们', true], true],
    ['скот и кот', 'ReplaceWord', ['кот', 'пёс'], 1, 'скот и пёс'],
    ['а→б→в', 'GetNth', [1, '→', false, false], 'б'],
    ['а→б', 'SetNth', [3, 'г', '→', false, false], true, 'а→б→→г'],
    ['а→б→в', 'SetNth', [1, '', '→', false, false], true, 'а→→в'],
    ['Élan', 'ContentsEqual', ['éLAN', false], true],
    ['Élan', 'ContentsEqual', ['éLAN', true], false],
    ['Élan', 'StartsWith', ['é', false], true],
    ['Élan', 'EndsWith', ['AN', false], true],
    ['a<b>c</b><b>d</b>', 'GetBetween', ['<b>', '</b>'], 'c'],
    ['a<b>c', 'GetBetween', ['<b>', '</b>'], null],
    ['x=1 y=2;', 'GetAfterBetween', ['x', 'y=', ';'], '2'],
    ['x=1 y=2;', 'GetAfterBetween', ['z', 'y=', ';'], null],
    ['a,"b,c",d', 'GetNth', [1, ',', true, false], 'b,c'],
    ['a,b', 'GetNth', [5, ',', false, false], null],
    ['a,b', 'SetNth', [1, 'x', ',', false, false], true, 'a,x'],
    ['1\n2\n3\n', 'LastNLines', [1, false], ''],
    ['1\n2\n3\n', 'LastNLines', [2, true], '3\r\n'],
    ['1\n2\n3', 'LastNLines', [5, false], '1\n2\n3'],
    ['a/b/c', 'GetAfterFinal', ['/', true], 'c', 'a/b'],
    ['a/b/c', 'GetAfterFinal', ['-', true], 'a/b/c', ''],
    ['a/b/c', 'GetBefore', ['/', true], 'a', 'b/c'],
    ['a/b/c', 'GetBefore', ['-', false], 'a/b/c'],
    ['a/b/c', 'RemoveAfterFinal', ['/'], true, 'a/b'],
    ['a/b/c', 'RemoveAfterFinal', [''], false],
    ['a/b/c', 'RemoveBefore', ['/'], true, 'b/c'],
    ['a-a', 'Replace', ['a', 'bb'], 2, 'bb-bb'],
    ['a-a', 'Replace', ['x', 'bb'], 0],
    ['a-a', 'ReplaceI', ['a', -12], 2, '-12--12'],
    ['Größe Größen кот', 'ReplaceWord', ['Größe', 'ж'], 1, 'ж Größen кот'],
    ['a-a', 'ReplaceFirst', ['a', 'b'], true, 'b-a'],
    ['a/b/c', 'ReplaceAfterFinal', ['/', 'x'], true, 'a/b/x'],
    ['a<b>c', 'ReplaceAllBetween', ['<', '>', 'x', false], true, 'a<x>c'],
    ['a<b>c', 'ReplaceAllBetween', ['<', '>', 'x', true], true, 'axc'],
    ['a<a>a<a', 'ReplaceBetween', ['<', '>', 'a', 'b'], 1, 'a<b>a<a'],
    ['&lt;b&gt; &eacute;&#8364;', 'EntityDecode', [], true, '<b> é€'],
    ['&alpha;&le;&amp;amp;amp;', 'EntityDecode', [], true, 'α≤&amp;'],
    ['%PDF-1.4 ü', 'PunyEncode', [], true, '%PDF-1.4 -y9a'],
    ['&#256;&#x1F600; ?a&copy=1&none;', 'EntityDecode', [], true, 'Ā😀 ?a&copy=1&none;'],
    ['>', 'AppendEncoded', [Buffer.from('ééé'), 'qp-12'], true, '>=C3=A9=C3=\r\n=A9=C3=A9'],
    ['a\nb\r\n', 'ToCRLF', [], true, 'a\r\nb\r\n'],
    ['a\r\nb', 'ToLF', [], true, 'a\nb'],
    ['ÄÖ Ж', 'ToLowercase', [], true, 'äö ж'],
    ['äö ж', 'ToUppercase', [], true, 'ÄÖ Ж'],
    [' \t a \r\n', 'Trim', [], true, 'a'],
    [' \t\r\na', 'TrimInsideSpaces', [], true, ' a'],
    ['é', 'GetEncoded', ['hex', 'windows-1252'], 'E9'],
    ['é', 'GetEncoded', ['base64', 'utf-8'], 'w6k='],
    ['é', 'Encode', ['url', 'utf-8'], true, '%C3%A9'],
    ['%C3%A9', 'Decode', ['url', 'utf-8'], true, 'é'],
    ['bücher', 'PunyEncode', [], true, 'bcher-kva'],
    ['bcher-kva', 'PunyDecode', [], true, 'bücher'],
  ];
  for (const [text, method, args, result, after = text] of cases) {
    const sb = of(text);
    const what = `${JSON.stringify(text)}.${method}(${args.map((a) => JSON.stringify(a)).join(', ')})`;
    assert.strictEqual(sb[method](...args), result, what);
    assert.strictEqual(sb.LastMethodSuccess, result !== null && !(result === false && /^Remove/.test(method)), what);
    assert.strictEqual(sb.GetAsString(), after, what);
  }
});

test('other objects give and take', () => {
  const sb = of('Grüße 😀');
  assert.ok(sb.AppendSb(sb) && sb.ContentsEqualSb(of('grÜSSE'.replace('SS', 'ß') + ' 😀Grüße 😀'), false));
  assert.strictEqual(sb.Length, sb.GetAsString().length);
  for (const [method, ...args] of [['Append', '😀'], ['ToUppercase'], ['AppendLine', 'é', true], ['Replace', 'ß', 'ss'], ['Clear']]) {
    sb[method](...args);
    assert.strictEqual(sb.Length, sb.GetAsString().length, method);
  }
  sb.Append('Grüße 😀Grüße 😀');
  const bytes = new BinData();
  assert.strictEqual(sb.AppendBd(bytes, 'utf-8', 0, 0), false);
  bytes.AppendEncoded('616263', 'hex');
  sb.Clear();
  assert.ok(sb.AppendBd(bytes, 'utf-8', 0, 0) && sb.AppendBd(bytes, 'utf-8', 1, 1) && sb.AppendBd(bytes, 'utf-8', 2, 0));
  for (const [offset, n] of [[3, 0], [0, 4], [-1, 1], [1, -1]]) assert.strictEqual(sb.AppendBd(bytes, 'utf-8', offset, n), false);
  assert.strictEqual(sb.GetAsString(), 'abcbc');
  assert.ok(!sb.AppendEncoded(Buffer.from('x'), 'no such') && sb.Length === 5);
  assert.deepStrictEqual(of('AP8=').GetDecoded('base64'), Buffer.from([0, 255]));
  assert.deepStrictEqual(['', 'ab+/=\r\n', 'a=b', 'a-b'].map((text) => of(text).IsBase64), [true, true, false, false]);
});

test('a long text can be taken apart line by line', () => {
  const lines = Array.from({ length: 2e5 }, (_, i) => `${i} 😀`);
  const sb = of(lines.join('\n'));
  lines[lines.length - 1] += '!';
  lines.forEach((line, i) => { // minutes, if what is left moved each time
    if (i === 500) assert.ok(sb.Append('!') && sb.Length === lines.slice(i).join('\n').length);
    if (i === 1000) assert.ok(sb.StartsWith('1000 ', true));
    const { Length } = sb;
    assert.strictEqual(i % 2 ? sb.GetBefore('\n', true) : sb.GetBefore('\n', false), line);
    if (i % 2 === 0) sb.RemoveBefore('\n');
    assert.strictEqual(Length - sb.Length, line.length + (i < lines.length - 1));
  });
  assert.strictEqual(sb.GetAsString(), '');
});

test('SecureClear leaves nothing behind, also of a text that has grown', () => {
  const key = [83, 117, 101, 114, 101, 116, 83, 117, 101, 114, 101, 116, 49, 50, 51, 52]; // as text nowhere else
  const standsAt = (memory, end) => key.every((byte, i) => memory[end - 15 + i] === byte);
  const all = Array.from({ length: 20 }, () => {
    const sb = of('q'.repeat(64));
    for (const byte of key) sb.Append(String.fromCharCode(byte));
    for (let i = 0; i < 100; i++) sb.Append('p'.repeat(50));
    return sb;
  });
  for (const sb of all) sb.SecureClear();
  const file = fs.openSync('/proc/self/mem');
  for (const [, from, to] of fs.readFileSync('/proc/self/maps', 'latin1').matchAll(/^(\w+)-(\w+) rw.*(?:\[heap\]| 0 *)$/gm)) {
    const start = parseInt(from, 16), memory = Buffer.alloc(Math.min(parseInt(to, 16) - start, 2 ** 28));
    try { fs.readSync(file, memory, 0, memory.length, start); } catch { continue; }
    for (let end = 14; (end = memory.indexOf(key[15], end + 1)) >= 0;) assert.ok(!standsAt(memory, end));
    memory.fill(0);
  }
  fs.closeSync(file);
});

test('a file can be checked against its charset', () => {
  const file = scratch()('text', Buffer.from([0x41, 0x81]));
  const loads = (charset) => new StringBuilder().LoadFile(file, charset);
  assert.deepStrictEqual(['windows-1252', 'windows-1252-verify', 'utf-8-verify', 'ibm850-verify'].map(loads), [true, false, false, true]);
});

test('bytes that are no UTF-8 cost neither their neighbours nor time', () => {
  const loaded = (bytes) => {
    const sb = new StringBuilder();
    assert.ok(sb.LoadFile(scratch()('text', bytes), 'utf-8'));
    return sb;
  };
  const name = loaded(Buffer.from('ab\xe9c', 'latin1'));
  assert.deepStrictEqual([name.PunyEncode(), name.GetAsString()], [true, 'abc-']);
  const long = loaded(Buffer.from(`ba${'\x80'.repeat(4e6)} a`, 'latin1')); // an hour, when each byte looks back
  assert.ok(long.ContainsWord('a', true));
});
