'use strict';
// Whole tables: every code of a page is read as Python or iconv reads it, and its character is written back.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, run } = require('../../support');

const range = (first, last) => Array.from({ length: last - first + 1 }, (_, i) => first + i);
const bytesOf = (code) => (code > 0xff ? [code >> 8, code & 0xff] : [code]);

// Our name, the peer's, and the codes that we read differently on purpose. Names in capitals are those of iconv.
const C1 = '80-9F';
const JAMO = `8441-87A1 DAD4-DAFE ${range(2, 20).map((initial) => (0x8041 + (initial << 10)).toString(16)).join(' ')}`;
const pages = [
  ...[437, 737, 775, 850, 852, 855, 860, 861, 862, 863, 865, 866].map((n) => [`ibm${n}`, `CP${n}`]),
  ...[1250, 1251, 1252, 1253, 1254, 1256, 1257].map((n) => [`windows-${n}`, `CP${n}`]),
  ...[2, 3, 4, 5, 6, 7, 8, 9].map((n) => [`iso-8859-${n}`, `ISO-8859-${n}`, '80']),
  ...range(1140, 1149).map((n) => [`ibm0${n}`, `IBM${n}`]),
  ...[277, 280, 284, 297, 420, 500].map((n) => [`ibm${n}`, `IBM${n}`]),
  // Here iconv disagrees with the tables of IBM and Microsoft.
  ['ibm278', 'IBM278', '71 E0'], ['ibm285', 'IBM285', 'A1'], ['ibm423', 'IBM423', 'AF BA CC'], ['ibm870', 'IBM870', 'B0'],
  ['ibm871', 'IBM871', '4A C0'], ['ibm880', 'IBM880', '6A'], ['ibm905', 'IBM905', '9D B0'],

  ['ibm424', 'cp424'], ['ibm1026', 'cp1026'], ['cp875', 'cp875', 'DC E1 EC ED FC FD'],
  ['ibm037', 'IBM037'], ['ibm273', 'IBM273'], ['ibm01047', 'IBM1047'], ['cp1025', 'IBM1025'],
  ['ibm00858', 'IBM858'], ['dos-720', 'cp720'], ['ibm857', 'CP857'], ['ibm864', 'cp864', '25'], ['ibm869', 'CP869'],
  ['windows-874', 'CP874'], ['windows-1255', 'cp1255'], ['windows-1258', 'cp1258'],
  ['iso-8859-1', 'ISO-8859-1', C1], ['iso-8859-13', 'ISO-8859-13'], ['iso-8859-15', 'ISO-8859-15'],
  ['iso-8859-8-i', 'ISO-8859-8'], ['us-ascii', 'ASCII'], ['koi8-r', 'KOI8-R'], ['koi8-u', 'KOI8-U', 'AE BE'],
  ['macintosh', 'mac_roman', 'BD'], ['x-mac-greek', 'mac_greek', '9C AF FF'], ['x-mac-cyrillic', 'mac_cyrillic', 'A2 B6 FF'],
  ['x-mac-romanian', 'mac_romanian'], ['x-mac-ukrainian', 'mac_cyrillic', 'FF'], ['x-mac-ce', 'mac_latin2'],
  ['x-mac-icelandic', 'mac_iceland', 'BD DB'], ['x-mac-turkish', 'mac_turkish', 'BD'], ['x-mac-croatian', 'mac_croatian', 'BD DB'],
  ['x-ia5-german', 'DIN_66003'], ['x-ia5-swedish', 'SEN_850200_C'], ['x-ia5-norwegian', 'NS_4551-2'],
  ['shift_jis', 'CP932', '8790-8792 8795-8797 879A-879C ED40-EEFC FA4A-FA54 FA58-FA5B'],
  ['gb2312', 'GBK'], ['ks_c_5601-1987', 'CP949'], ['euc-kr', 'EUC-KR', `${C1} A2E8`], ['big5', 'CP950', 'A2A4-A2A7 A2CC A2CE F9FA-F9FD'],
  ['euc-jp', 'EUC-JP', `${C1} A1C1 A1C2 A1DD A1F1 A1F2 A2CC`], // read as their twins in Shift_JIS are
  ['johab', 'JOHAB', `5C D9E8 ${JAMO}`],
];
const withPairs = ['shift_jis', 'gb2312', 'ks_c_5601-1987', 'euc-kr', 'big5', 'euc-jp', 'johab'];

// Prints [code, character] for every code that is one character.
const peer = `
import ctypes, json, sys
libc = ctypes.CDLL(None)
libc.iconv_open.restype = ctypes.c_void_p
def by_iconv(name):
    handle, room = ctypes.c_void_p(libc.iconv_open(b'UTF-8', name.encode())), ctypes.create_string_buffer(16)
    def decode(data):
        left = ctypes.c_size_t(16)
        places = ctypes.c_char_p(data), ctypes.c_size_t(len(data)), ctypes.c_void_p(ctypes.addressof(room)), left
        return room.raw[:16 - left.value].decode() if libc.iconv(handle, *map(ctypes.byref, places)) >= 0 else ''
    return decode
def table(name, pairs):
    decode = by_iconv(name) if name.isupper() else lambda data: data.decode(name, 'ignore')
    codes = [*range(1, 256), *(code for code in range(0x8131, 0xFEFF * pairs) if code & 255 > 0x30)]
    texts = ((code, decode(code.to_bytes(1 + (code > 255), 'big'))) for code in codes)
    return [(code, text) for code, text in texts if len(text) == 1]
json.dump([table(*page) for page in json.load(sys.stdin)], sys.stdout)`;

const converter = (FromCharset, ToCharset) => Object.assign(new tolvane.Charset(), { FromCharset, ToCharset });

test('every code of every page means what it means to a peer', () => {
  const input = JSON.stringify(pages.map(([ours, theirs]) => [theirs, withPairs.includes(ours)]));
  const tables = JSON.parse(run('python3', ['-c', peer], { input }));
  pages.forEach(([name, , exceptions = ''], i) => {
    const excepted = new Set(exceptions.split(' ').flatMap((codes) => {
      const [first, last = first] = codes.split('-').map((code) => parseInt(code, 16));
      return range(first, last);
    }));
    const rows = tables[i].filter(([code]) => !excepted.has(code));
    assert.ok(rows.length > 100, name);
    const text = rows.map(([, character]) => character).join('');
    const read = (bytes) => [...String(converter(name, 'utf-8').ConvertData(bytes))];
    const firstWrong = (characters) => rows.find(([, character], at) => characters[at] !== character);
    assert.strictEqual(firstWrong(read(Buffer.from(rows.flatMap(([code]) => bytesOf(code))))), undefined, `reading ${name}`);
    assert.strictEqual(firstWrong(read(converter('utf-8', name).ConvertData(Buffer.from(text)))), undefined, `writing ${name}`);
  });
});
