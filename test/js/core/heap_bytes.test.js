'use strict';
// The garbage collector knows only what it is told. Each class that can hold much tells its size, also when that was
// built by calls: else a loop of such objects takes all memory.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane } = require('../../support');

const { Csv, Gzip, Hashtable, HtmlToXml, JsonObject, Log, Rest, StringTable, Xml } = tolvane;

const tooLarge = process.env.TOLVANE_PRESET === 'tsan' && 'the thread sanitizer needs many times the memory';
test('a loop of large objects does not pile them up', { skip: tooLarge }, async () => {
  const text = 'x'.repeat(2e6), bytes = Buffer.from(text);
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
