'use strict';
// A NUL character in a text, or a U+FEFF in front: data goes through whole. Whatever names or selects something may hold no
// NUL, since the system, or a peer, would read another name.
const assert = require('node:assert');
const { createHash } = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane: m, scratch, must } = require('../../support');

const dir = scratch();

test('data with a NUL goes through whole', () => {
  for (const text of ['a\0b', 'ж\0ж'.repeat(400), `${'x'.repeat(2000)}\0x`, 'é\0'.repeat(400) + 'x']) {
    const bytes = Buffer.from(text);
    const data = new m.BinData();
    must(data, 'AppendString', text, 'utf-8');
    assert.deepStrictEqual(data.GetBinary(), bytes);
    assert.strictEqual(data.GetString('utf-8'), text);

    const crypt = Object.assign(new m.Crypt2(), { HashAlgorithm: 'sha256', EncodingMode: 'hex', Charset: 'utf-8' });
    assert.strictEqual(crypt.HashStringENC(text).toLowerCase(), createHash('sha256').update(bytes).digest('hex'));
    crypt.SetEncodedKey('00112233445566778899aabbccddeeff', 'hex');
    crypt.KeyLength = 128;
    assert.strictEqual(crypt.DecryptStringENC(crypt.EncryptStringENC(text)), text);

    const json = new m.JsonObject();
    must(json, 'UpdateString', 'member', text);
    assert.strictEqual(JSON.parse(json.Emit()).member, text);
    assert.strictEqual(json.StringOf('member'), text);
  }
});

test('a signature covers what follows a NUL', () => {
  const rsa = new m.Rsa();
  must(rsa, 'GenerateKey', 1024);
  rsa.EncodingMode = 'base64';
  const signature = must(rsa, 'SignStringENC', 'amount=10', 'sha256');
  assert.ok(rsa.VerifyStringENC('amount=10', 'sha256', signature));
  assert.ok(!rsa.VerifyStringENC('amount=10\0&amount=99999', 'sha256', signature));
  assert.ok(!rsa.VerifyStringENC('amount=10\0', 'sha256', signature));
  const long = 'x'.repeat(2000);
  assert.ok(!rsa.VerifyStringENC(`${long}\0`, 'sha256', must(rsa, 'SignStringENC', long, 'sha256')));
});

test('a U+FEFF in front is a letter of data, and nothing in front of a document or a name', () => {
  const text = '\uFEFFGrüße', cases = [];
  for (const [charset, bytes] of [['utf-8', Buffer.from(text)], ['utf-16', Buffer.from(text, 'utf16le')]]) {
    const crypt = Object.assign(new m.Crypt2(), { HashAlgorithm: 'sha256', EncodingMode: 'hex', Charset: charset });
    crypt.SetEncodedKey('11'.repeat(32), 'hex');
    cases.push([crypt.DecryptStringENC(must(crypt, 'EncryptStringENC', text)), text]);
    const rsa = Object.assign(new m.Rsa(), { Charset: charset });
    must(rsa, 'GenerateKey', 1024);
    cases.push([rsa.DecryptString(must(rsa, 'EncryptString', text, false), true), text]);
    const [jwe, header, coded] = [new m.Jwe(), new m.JsonObject(), new m.StringBuilder()];
    must(header, 'Load', '{"alg":"dir","enc":"A256GCM"}');
    must(jwe, 'SetProtectedHeader', header);
    must(jwe, 'SetWrappingKey', 0, '11'.repeat(32), 'hex');
    must(jwe, 'LoadJwe', must(jwe, 'Encrypt', text, charset));
    must(coded, 'Append', text);
    must(coded, 'Encode', 'base64', charset);
    must(coded, 'Decode', 'base64', charset);
    cases.push([jwe.Decrypt(0, charset), text], [coded.GetAsString(), text]);
    const data = new m.BinData();
    must(data, 'AppendString', text, charset);
    cases.push([data.GetBinary(), bytes], [crypt.HashStringENC(text).toLowerCase(), createHash('sha256').update(bytes).digest('hex')]);
  }
  const [builder, json, xml, csv] = [new m.StringBuilder(), new m.JsonObject(), new m.Xml(), new m.Csv()];
  must(builder, 'Append', text);
  must(builder, 'Append', text);
  must(json, 'Load', '\uFEFF{"a":1}');
  must(json, 'UpdateString', 'b', text);
  must(xml, 'LoadXml', '\uFEFF<a/>');
  must(xml, 'UpdateAttribute', 'b', text);
  must(csv, 'LoadFromString', '\uFEFFa,b');
  must(csv, 'SetCell', 0, 1, text);
  cases.push([builder.GetAsString(), text + text], [builder.Replace('\uFEFF', '-'), 2], [json.Emit(), `{"a":1,"b":"${text}"}`],
    [xml.GetAttrValue('b'), text], [csv.SaveToString(), `a,${text}\r\n`], [new m.FileAccess().FileExists(`\uFEFF${dir('mark', '')}`), true]);
  const [mail, table] = [new m.Email(), `${text}\0`];  // which some programs read as UTF-8 only with the mark
  must(mail, 'AddStringAttachment', 'a.csv', table);
  must(mail, 'AddStringAttachment2', 'b.csv', table, 'utf-8');
  for (const i of [0, 1]) cases.push([mail.GetAttachmentData(i), Buffer.from(table)]);
  for (const [found, expected] of cases) assert.deepStrictEqual(found, expected);
});

test('paths, names, addresses, headers and commands with a NUL fail, and say why', () => {
  const photo = dir('photo', 'content');
  const bad = `${photo}\0.png`;
  const cases = [
    [m.FileAccess, 'ReadEntireTextFile', null, bad, 'utf-8'],
    [m.FileAccess, 'FileExists', false, bad],
    [m.FileAccess, 'FileDelete', false, bad],
    [m.FileAccess, 'FileSize', -1, bad],
    [m.FileAccess, 'WriteEntireTextFile', false, bad, 'text', 'utf-8', false],
    [m.BinData, 'LoadFile', false, bad],
    [m.Http, 'QuickGetStr', null, 'http://127.0.0.1:1/\0x'],
    [m.StringArray, 'Find', -1, bad, 0],
    [m.JsonObject, 'IndexOf', -1, bad],
    [m.Socket, 'Connect', false, '127.0.0.1\0.example.com', 1, false, 100],
    [m.Imap, 'SendRawCommand', null, 'NOOP\0x'],
    [m.Socket, 'SetSslClientCertPfx', false, bad, 'password'],
  ];
  for (const [Class, method, result, ...args] of cases) {
    const object = new Class();
    assert.strictEqual(object[method](...args), result, method);
    assert.strictEqual(object.LastMethodSuccess, false, method);
    if ('LastErrorText' in object) assert.match(object.LastErrorText, /Argument 1 holds a NUL character/);
  }
  assert.strictEqual(fs.readFileSync(photo, 'utf8'), 'content');
  assert.strictEqual(new m.Http().QuickGetStrAsync('http://127.0.0.1:1/\0x'), null);
  assert.throws(() => { new m.Http().ProxyDomain = 'a\0b'; }, TypeError);
});

test('a file whose NUL makes it look like UTF-16 is refused with a reason', () => {
  const files = new m.FileAccess();
  assert.strictEqual(files.ReadEntireTextFile(dir('short', 'a\0b'), 'utf-8'), null);
  assert.match(files.LastErrorText, /look like UTF-16/);
});
