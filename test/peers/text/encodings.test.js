'use strict';
// Bytes as text: Python, Node and OpenSSL read what we write, and we read what they write.
const assert = require('node:assert');
const { createHash } = require('node:crypto');
const { test } = require('node:test');
const { tolvane, run, must } = require('../../support');

const noise = (size) => createHash('shake128', { outputLength: size }).update(String(size)).digest();
const samples = [...Array.from({ length: 66 }, (_, i) => noise(i + 1)), noise(601), noise(1700), Buffer.alloc(46),
  Buffer.from('.dot\r\nFrom me \r\n\ttab\t\r\n' + 'x'.repeat(74) + '=é ')];
const texts = ['bücher', 'a b_c=?d,e', 'ليهمابتكلموشعربي؟', '他们为什么不说中文', '3年B組金八先生', 'é😀'.repeat(40)];

function encode(bytes, encoding) {
  const data = new tolvane.BinData();
  data.AppendBinary(bytes);
  return must(data, 'GetEncoded', encoding);
}

function decode(text, encoding) {
  const data = new tolvane.BinData();
  must(data, 'LoadEncoded', text, encoding);
  return data.GetBinary();
}

// Asks Python all questions at once. Each is an expression, its input and a check of the answer. The input is `s` as
// text, and `b` as the bytes that it spells in hex.
function askPython(questions) {
  const answers = JSON.parse(run('python3', ['-c', `
import base64, binascii, codecs, email.header, json, re, sys, urllib.parse
DIGITS = '123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz'
def base58(b):
    number, text = int.from_bytes(b, 'big'), ''
    while number:
        number, digit = divmod(number, 58)
        text = DIGITS[digit] + text
    return '1' * (len(b) - len(b.lstrip(bytes(1)))) + text
def answer(expression, s):
    result = eval(expression, globals(), {'s': s, 'b': re.fullmatch('([0-9a-f]{2})*', s) and bytes.fromhex(s)})
    return result if isinstance(result, str) else result.decode()
json.dump([answer(*row) for row in json.load(sys.stdin)], sys.stdout)`],
  { input: JSON.stringify(questions.map(([expression, input]) => [expression, input])) }));
  questions.forEach(([, , check], i) => check(answers[i]));
}

test('Python agrees on bytes', () => {
  const withOneRightText = [
    ['base32', 'base64.b32encode(b)'],
    ['base58', 'base58(b)'],
    ['modbase64', 'base64.urlsafe_b64encode(b)'],
    ['hex', 'base64.b16encode(b)'],
    ['fingerprint', 'b.hex(":")'],
    ['url', 'urllib.parse.quote(b, safe=",")'],
    ['url_rfc2396', `urllib.parse.quote(b, safe="!'()*")`],
  ];
  const inLines = [
    ['base64_mime', 'base64.encodebytes(b)', 'base64.decodebytes(s.encode())'],
    ['qp', 'binascii.b2a_qp(b, istext=False)', 'binascii.a2b_qp(s)'],
    ['uu', 'codecs.encode(b, "uu")', 'codecs.decode(s.replace("\\r", "").encode(), "uu")'],
  ];
  askPython([['str(int.from_bytes(b, "big"))', noise(1700).toString('hex'), (text) => {
    assert.strictEqual(encode(noise(1700), 'decimal'), text);
    assert.deepStrictEqual(decode(text, 'decimal'), noise(1700));
  }], ...samples.flatMap((bytes) => {
    const hex = bytes.toString('hex');
    return [
      ...[...withOneRightText, ...inLines].map(([encoding, write, read]) => [write, hex, (text) => {
        assert.deepStrictEqual(decode(text, encoding), bytes, encoding);
        if (!read) assert.strictEqual(encode(bytes, encoding), text, encoding);
      }]),
      ...inLines.map(([encoding, , read]) =>
        [`${read}.hex()`, encode(bytes, encoding), (theirs) => assert.strictEqual(theirs, hex, encoding)]),
    ];
  })]);
});

test('Python agrees on header words and Punycode', () => {
  const sb = new tolvane.StringBuilder();
  const words = [...texts.map((text) => ['utf-8', text]), ['iso-8859-2', 'žluťoučký kůň '.repeat(9) + 'x'],
    ['koi8-r', 'булок'], ['iso-2022-jp', '金八先生'.repeat(20)]];
  askPython([
    ...texts.flatMap((text) => ['q', 'b'].map((encoding) => ['str(email.header.make_header(email.header.decode_header(s)))',
      encode(Buffer.from(text), encoding), (theirs) => assert.strictEqual(theirs, text)])),
    ...words.map(([charset, text]) => [`email.header.Header(s, "${charset}").encode().replace("\\n", "")`, text,
      (header) => assert.strictEqual(String(decode(header, 'q')), text)]),
    ...texts.map((text) => ['s.encode("punycode")', text, (ascii) => {
      assert.ok(sb.SetString(text) && sb.PunyEncode() && sb.ContentsEqual(ascii, true), ascii);
      assert.ok(sb.PunyDecode() && sb.ContentsEqual(text, true), ascii);
    }]),
  ]);
});

test('Node and OpenSSL agree on base64 and hex', () => {
  for (const [ours, nodes] of [['base64', 'base64'], ['base64url', 'base64url'], ['hexlower', 'hex']]) {
    for (const bytes of samples) {
      assert.strictEqual(encode(bytes, ours), bytes.toString(nodes));
      assert.deepStrictEqual(decode(bytes.toString(nodes), ours), bytes);
    }
  }
  for (const bytes of [noise(48), noise(57), noise(3001)]) {
    assert.deepStrictEqual(run('openssl', ['base64', '-d'], { input: encode(bytes, 'base64_mime') }), bytes);
    assert.deepStrictEqual(decode(String(run('openssl', ['base64'], { input: bytes })), 'base64'), bytes);
  }
});
