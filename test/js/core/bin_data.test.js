'use strict';
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { BinData, StringBuilder } = require('../../..');

const of = (bytes) => {
  const bd = new BinData();
  bd.LoadBinary(Buffer.from(bytes));
  return bd;
};

test('what is appended stands at the end in the right bytes', () => {
  for (const [method, args, hex] of [
    ['AppendByte', [254], 'fe'], ['AppendByte', [300], 'ff'], ['AppendByte', [-1], 'ff'], ['AppendByte', [0], '00'],
    ['AppendInt2', [0x1234, true], '3412'], ['AppendInt2', [0x1234, false], '1234'],
    ['AppendInt4', [1, false], '00000001'], ['AppendInt4', [-2, true], 'feffffff'],
    ['AppendString', ['é€', 'windows-1252'], 'e980'], ['AppendString', ['é', 'utf-16be'], '00e9'],
    ['AppendEncoded', ['AP8=', 'base64'], '00ff'], ['AppendEncoded', ['a%20b', 'url'], '612062'],
    ['AppendEncoded', ['0x41, 0X4a', 'hex'], '414a'],
    ['AppendBom', ['utf-8'], 'efbbbf'], ['AppendBom', ['utf-16'], 'fffe'], ['AppendBom', ['windows-1252'], ''],
    ['AppendBom', ['utf-32'], 'fffe0000'], ['AppendBom', ['utf-32be'], '0000feff'],
  ]) {
    const bd = of([7]);
    assert.ok(bd[method](...args), method);
    assert.strictEqual(bd.GetBinary().toString('hex'), '07' + hex, `${method}(${args})`);
  }
  const bd = of([7]);
  assert.ok(!bd.AppendBom('no such charset') && !bd.AppendString('x', 'no such charset'));
  assert.ok(bd.AppendBd(bd) && bd.AppendBd(bd));
  assert.strictEqual(bd.NumBytes, 4);
});

test('parts are read and removed within the content', () => {
  const bd = of([1, 2, 3, 4, 5]);
  assert.deepStrictEqual([...bd.GetBinaryChunk(2, 100)], [3, 4, 5]);
  assert.ok(bd.GetBinaryChunk(5, 1).length === 0 && !bd.LastMethodSuccess);
  assert.deepStrictEqual([bd.GetEncodedChunk(3, 9, 'hex'), bd.GetEncodedChunk(5, 1, 'hex')], ['0405', null]);
  assert.deepStrictEqual([bd.RemoveChunk(-1, 1), bd.RemoveChunk(1, 2), bd.RemoveChunk(50, 2)].slice(0, 2), [false, true]);
  assert.deepStrictEqual([...bd.GetBinary()], [1, 4, 5]);
  assert.ok(bd.RemoveChunk(1, 2 ** 31 - 1) && bd.NumBytes === 1);
  assert.ok(!bd.ContentsEqual(of([2])) && bd.LastMethodSuccess && bd.ContentsEqual(bd));
});

test('text comes out in a charset or an encoding', () => {
  const sb = new StringBuilder();
  const bd = of(Buffer.from('é'));
  assert.deepStrictEqual([bd.GetString('utf-8'), bd.GetString(''), bd.GetString('windows-1252')], ['é', 'é', 'Ã©']);
  assert.ok(bd.GetEncodedSb('hex', sb) && bd.GetEncodedSb('hexlower', sb));
  assert.strictEqual(sb.GetAsString(), 'C3A9c3a9');
  assert.strictEqual(bd.GetEncoded('no such encoding'), 'w6k=');
  assert.ok(new BinData().GetEncoded('base64') === '');
});

test('surrogates within UTF-8 come out as Node decodes them, wherever they stand', () => {
  for (const [size, at] of [[100, 50], [300, 50], [300, 290], [300, 296]]) {
    const bytes = Buffer.alloc(size, 'ы');
    bytes.set([0xED, 0xA0, 0x80, 0x61], at);
    assert.strictEqual(of(bytes).GetString('utf-8'), bytes.toString(), `${at} of ${size}`);
  }
});

test('files are loaded and written whole', (t) => {
  const dir = fs.mkdtempSync(path.join(os.tmpdir(), 'bin-data-'));
  t.after(() => fs.rmSync(dir, { recursive: true }));
  const file = path.join(dir, 'ä b.bin');
  const bytes = Buffer.from([0, 10, 13, 255]);
  assert.ok(of(bytes).WriteFile(file));
  assert.deepStrictEqual(fs.readFileSync(file), bytes);
  const bd = of([1]);
  assert.ok(bd.LoadFile(file));
  assert.deepStrictEqual(bd.GetBinary(), bytes);
  assert.ok(!bd.LoadFile(path.join(dir, 'missing')) && bd.NumBytes === 0);
  assert.ok(!bd.WriteFile(path.join(dir, 'no', 'such')));
});
