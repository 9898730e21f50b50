'use strict';
const assert = require('node:assert');
const test = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const hexOf = (asn) => must(asn, 'GetEncodedDer', 'hex');
function loaded(hex) {
  const asn = new tolvane.Asn();
  must(asn, 'LoadEncoded', hex, 'hex');
  return asn;
}

test('each kind of value is appended', () => {
  for (const [hex, method, ...args] of [
    ['0202FF7F', 'AppendInt', -129],
    ['020500B2D05E00', 'AppendInt', 3e9],
    ...[['020200FF', 'ff'], ['0202017F', '0000017f'], ['020100', '0000']].map(([hex, number]) => [hex, 'AppendBigInt', number, 'hex']),
    ['0303000102', 'AppendBits', 'AQI=', 'base64'],
    ['0101FF', 'AppendBool', true],
    ['0500', 'AppendNull'],
    ['04024142', 'AppendOctets', 'QUI=', 'no such encoding'],
    ['0603550403', 'AppendOid', '2.5.4.3'],
    ['BF810000', 'AppendContextConstructed', 128],
    ['820141', 'AppendContextPrimitive', 2, '41', 'hex'],
    ['3100', 'AppendSet'],
    ['130141', 'AppendString', ' PrintAble ', 'A'],
    ['12023120', 'AppendString', 'numeric', '1 '],
    ...[['printable', 'Aé'], ['ia5', 'jörg@firma.de'], ['numeric', '1 x'], ['t61', '你']].map((text) => [null, 'AppendString', ...text]),
    ['1401FB', 'AppendString', 't61', 'ß'],
    ['1E060041D83DDE00', 'AppendString', 'bmp', 'A😀'],
    ['1C040001F600', 'AppendString', 'universal', '😀'],
    ['170D3939313233313233353935395A', 'AppendTime', 'utc', ' 991231235959Z '],
    ['170F393931323331323335392D30313330', 'AppendTime', 'utc', '9912312359-0130'],
    ...['no time', 'abc', '991331235959Z', '991231235959', '1999-12-31'].map((text) => [null, 'AppendTime', 'utc', text]),
    [null, 'AppendTime', 'Generalized', 'now'],
    [null, 'AppendString', 'other', 'A'],
    [null, 'AppendOid', '1.2.x'],
    [null, 'AppendBigInt', '', 'hex'],
    [null, 'AppendOctets', '!!!', 'base64'],
    [null, 'AppendContextConstructed', -1],
  ]) {
    const asn = new tolvane.Asn();
    assert.strictEqual(asn[method](...args), hex !== null, `${method} ${args}`);
    assert.strictEqual(hexOf(asn).slice(4), hex ?? '', `${method} ${args}`);
  }
  assert.strictEqual(loaded('020105').AppendNull(), false);
});

test('objects share a tree', () => {
  const top = new tolvane.Asn();
  assert.deepStrictEqual([top.NumSubItems, top.TagValue, top.Constructed, top.AsnToXml()], [0, 0, false, null]);
  const walker = top.AppendSequenceR();
  walker.AppendSet2();
  walker.AppendInt(1);
  walker.GetLastSubItem().IntValue = -1;
  assert.strictEqual(hexOf(top), '3007300531030201FF');
  assert.deepStrictEqual([top.GetSubItem(-1), top.GetSubItem(1), top.DeleteSubItem(0), hexOf(top)], [null, null, true, '3000']);
  assert.deepStrictEqual([walker.Tag, walker.GetSubItem(0).IntValue], ['set', -1]);
});

test('content is read and written by its type', () => {
  for (const [before, text, after] of [
    ['06012A', '2.999.1', '0603883701'],
    ['0C00', 'é', '0C02C3A9'],
    ['1400', 'ß', '1401FB'],
    ['1E00', 'Aé', '1E04004100E9'],
    ['1C00', 'A', '1C0400000041'],
  ]) {
    const asn = loaded(before);
    asn.ContentStr = text;
    assert.deepStrictEqual([hexOf(asn), loaded(after).ContentStr], [after, text]);
  }
  const bits = loaded('03020001');
  must(bits, 'SetEncodedContent', '0102', 'hex');
  assert.deepStrictEqual([hexOf(bits), bits.GetEncodedContent('hex')], ['0303000102', '0102']);
  assert.strictEqual(loaded('3000').SetEncodedContent('0500', 'hex'), false);
});

test('bytes come and go by files and BinData', () => {
  const [asn, bytes, file] = [loaded('3080020105000099'), new tolvane.BinData(), scratch()('a.der')];
  must(asn, 'WriteBinaryDer', file);
  must(asn, 'LoadBinaryFile', file);
  for (const method of ['WriteBd', 'WriteBd', 'LoadBd']) must(asn, method, bytes);
  assert.deepStrictEqual([bytes.GetEncoded('hex'), hexOf(asn)], ['30030201053003020105', '3003020105']);
  assert.deepStrictEqual([asn.LoadBinary(Buffer.of(0x30)), asn.TagValue], [false, 0]);
});

test('the XML form goes both ways', () => {
  for (const [hex, xml] of [
    ['30080201050101FF0500', '<sequence><int>05</int><bool>1</bool><null /></sequence>'],
    ['0201FF', '<int negative="1">FF</int>'],
    ['020200FF', '<int>00FF</int>'],
    ['030206C0', '<bits n="2">C0</bits>'],
    ['030100', '<bits n="0" />'],
    ['0C0520413C2620', '<utf8> A&lt;&amp; </utf8>'],
    ['02050102030405', '<int>0102030405</int>'],
    ['0C03610062', '<universal tag="12" constructed="0">YQBi\r\n</universal>'],
    ['A00480024142', '<contextSpecific tag="0" constructed="1"><contextSpecific tag="0" constructed="0">QUI=\r\n</contextSpecific></contextSpecific>'],
    ['A403040105', '<contextSpecific tag="4" constructed="1"><octets>BQ==</octets></contextSpecific>'],
    ['28020500', '<universal tag="8" constructed="1"><null /></universal>'],
    ['310706022A03410100', '<set><oid>1.2.3</oid><application tag="1" constructed="0">AA==\r\n</application></set>'],
  ]) {
    const asn = loaded(hex);
    assert.strictEqual(asn.AsnToXml(), xml);
    must(asn, 'LoadAsnXml', xml);
    assert.strictEqual(hexOf(asn), hex);
  }
  for (const xml of ['<bits>00</bits>', '<int />', '<other />', 'text']) assert.strictEqual(new tolvane.Asn().LoadAsnXml(xml), false, xml);
});

test('depth without end and lengths that lie are refused', () => {
  const asn = new tolvane.Asn();
  for (const hex of ['3080'.repeat(1e6), '2480'.repeat(1e6), '3084FFFFFFFF0500', '04847FFFFFFF00', '1FFFFFFFFF0100'])
    assert.strictEqual(asn.LoadEncoded(hex, 'hex'), false, hex.slice(0, 16));
  const nested = (depth) => '<sequence>'.repeat(depth) + '</sequence>'.repeat(depth);
  assert.deepStrictEqual([200, 201, 1e5].map((depth) => asn.LoadAsnXml(nested(depth))), [true, false, false]);

  const walker = asn.AppendSequenceR();
  for (let i = 0; i < 1e5; i++) walker.AppendSequence2();
  assert.strictEqual(asn.GetEncodedDer('hex'), null);
  must(asn, 'LoadEncoded', '0500', 'hex'); // which lets go of the whole tree
});
