'use strict';
// The garbage collector knows only what it is told. Each class that can hold much tells its size, also when that was
// built by calls: else a loop of such objects takes all memory.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, must, run } = require('../../support');

const { BinData, Compression, Csv, Email, Gzip, Hashtable, Http, HtmlToXml, JsonObject, Log, Mime, Rest, SecureString, Socket, StringTable, Xml, Zip } = tolvane;

const tooLarge = process.env.TOLVANE_PRESET === 'tsan' && 'the thread sanitizer needs many times the memory';
// In a program that has run for a while V8 has much room for young objects, and collects them late.
const roomy = '--min-semi-space-size=16';
if (process.execArgv.includes(roomy)) {
  test('a loop of many small objects does not pile them up', () => {
    const bytes = Buffer.alloc(50000, 1);
    for (const [name, count, fill] of [
      ['BinData', 10000, () => new BinData().LoadBinary(bytes)],
      ['Compression', 100, () => Object.assign(new Compression(), { Algorithm: 'deflate' }).BeginCompressBytes(bytes)],
      ['Http', 30000, () => new Http()],
    ]) {
      const before = process.memoryUsage.rss();
      for (let i = 0; i < count; i++) fill();
      const grown = process.memoryUsage.rss() - before;
      assert.ok(grown < 300e6, `${name}: ${grown / 1e6} MB`);
    }
  });

  test('connections that nobody closes are given back before there are thousands', () => {
    const server = new Socket();
    must(server, 'BindAndListen', 0, 5);
    let most = 0;
    for (let i = 1; i <= 1500; i++) {
      must(new Socket(), 'Connect', '127.0.0.1', server.LocalPort, false, 5000);
      must(server, 'AcceptNextConnection', 5000);
      if (i % 100 === 0) most = Math.max(most, fs.readdirSync('/proc/self/fd').length);
    }
    assert.ok(most < 1500, `${most} are open`);
  });
  return;
}
const keepsFreed = process.env.TOLVANE_PRESET === 'asan' && 'the address sanitizer keeps freed memory for a while';
test('in a program that has run for a while', { skip: tooLarge || keepsFreed }, () => run(process.execPath, [roomy, __filename]));

test('a loop of large objects does not pile them up', { skip: tooLarge }, async () => {
  const text = 'x'.repeat(2e6), bytes = Buffer.from(text);
  const [message, part] = [new Mime(), new Mime()];
  must(message, 'NewMultipartMixed');
  must(message, 'AppendPart', part);
  const letter = message.GetPart(0);
  must(part, 'SetBodyFromPlainText', text);
  for (const [name, fill] of Object.entries({
    StringTable: () => new StringTable().Append(text),
    Hashtable: () => new Hashtable().AddStr('key', text),
    Log: () => new Log().LogInfo(text),
    'Xml, children': () => new Xml().NewChild2('a', text),
    'Xml, content': () => { const xml = new Xml(); xml.Content = text; xml.HasAttribute('a'); },
    JsonObject: () => new JsonObject().UpdateString('a.b', text),
    Csv: () => new Csv().SetCell(0, 0, text),
    HtmlToXml: () => new HtmlToXml().SetHtmlBytes(bytes),
    Rest: () => { const rest = new Rest(); rest.PartSelector = '1'; rest.SetMultipartBodyString(text); },
    Task: () => new Gzip().CompressMemoryAsync(bytes),
    SecureString: () => new SecureString().Append(text),
    'Zip, comment': () => Object.assign(new Zip(), { Comment: text }),
    'Mime, removed parts': () => { letter.SetBody('x'); message.AppendPart(part); message.GetPart(1); message.RemovePart(1); },
    'Email, subject': () => Object.assign(new Email(), { Subject: text }),
  })) {
    const before = process.memoryUsage.rss();
    let most = 0;
    for (let i = 0; i < 400; i++) {
      fill();
      if (i % 20 === 0) most = Math.max(most, process.memoryUsage.rss() - before);
    }
    assert.ok(most < 400e6, `${name}: ${most / 1e6} MB`);
  }
});
