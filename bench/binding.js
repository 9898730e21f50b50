'use strict';
// What a call costs, beside the calls of Node's own Buffer and collections that a script would make instead.
const { BinData, StringArray, StringBuilder } = require('..');
const { compare } = require('./bench');

const calls = 1e4;
const small = { calls, turns: 50 };
const short = 'a short text';
const [sb, list] = [new StringBuilder(), new StringArray()];
const [buffer, other] = [Buffer.from(short), Buffer.from('a short texu')];
list.Append(short);
sb.Append(`${short};`);

compare('a number / buffer.compare', small,
  () => { for (let i = 0; i < calls; i++) list.GetStringLen(0); },
  () => { for (let i = 0; i < calls; i++) buffer.compare(other); });
compare('a text in, one out / Buffer', small,
  () => { for (let i = 0; i < calls; i++) sb.GetBefore(';', false); },
  () => { for (let i = 0; i < calls; i++) Buffer.from(short).toString(); });
compare('a text out, with a log / Buffer', small,
  () => { for (let i = 0; i < calls; i++) list.GetString(0); },
  () => { for (let i = 0; i < calls; i++) Buffer.from(short).toString(); });

for (const [name, unit] of [['ASCII', 'plain text'], ['German', 'grüßen'], ['Cyrillic', 'текст'], ['Chinese', '文字']]) {
  for (const [size, length, turns] of [['1,000', 1e3, 1e4], ['1 MB', 1e6, 10]]) {
    const text = unit.repeat(length / unit.length);
    const bytes = Buffer.from(text);
    compare(`${size} ${name} in / Buffer.from`, { calls: turns },
      () => { for (let i = 0; i < turns; i++) sb.SetString(text); },
      () => { for (let i = 0; i < turns; i++) Buffer.from(text); });
    compare(`${size} ${name} out / toString`, { calls: turns },
      () => { for (let i = 0; i < turns; i++) sb.GetAsString(); },
      () => { for (let i = 0; i < turns; i++) bytes.toString(); });
  }
}

let texts;
const makeTexts = () => { texts = Array.from({ length: 1e6 }, (_, i) => `text ${i % 500000}`); };
makeTexts();
const million = { calls: texts.length, turns: 3 };
compare('a million Append / push, join', million,
  () => { const all = new StringBuilder(); for (const text of texts) all.Append(text); all.GetAsString(); },
  () => { const parts = []; for (const text of texts) parts.push(text); parts.join(''); });
// V8 keeps the hash of a text in it from the first time on. A script mostly asks once, so each turn has new texts.
compare('a million Unique / Set', { ...million, tidy: makeTexts },
  () => { const all = new StringArray(); all.Unique = true; for (const text of texts) all.Append(text); },
  () => { const all = new Set(); for (const text of texts) all.add(text); });

const piece = 'x'.repeat(1000);
const append = (pieces) => { const all = new StringBuilder(); while (pieces--) all.Append(piece); all.Clear(); };
compare('Append 300 MB / 10 times 30 MB', { bytes: 300e6, turns: 2 },
  () => append(300e3),
  () => { for (let i = 0; i < 10; i++) append(30e3); });

const bytes = require('node:crypto').randomBytes(100e6);
const base64 = bytes.toString('base64');
const data = new BinData();
data.LoadBinary(bytes);
compare('base64 / Buffer', { bytes: bytes.length, turns: 2 }, () => data.GetEncoded('base64'), () => bytes.toString('base64'));
compare('base64, back / Buffer', { bytes: bytes.length, turns: 2 }, () => data.LoadEncoded(base64, 'base64'), () => Buffer.from(base64, 'base64'));
