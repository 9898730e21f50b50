'use strict';
// What a call costs, beside the calls of Node's own Buffer that a script would make instead. Above 1: slower than those.
const { StringBuilder, StringArray } = require(process.env.MODULE || '..');

function nanoseconds(work, times) {
  let best = Infinity;
  for (let round = 0; round < 7; round++) {
    const start = process.hrtime.bigint();
    work(times);
    best = Math.min(best, Number(process.hrtime.bigint() - start) / times);
  }
  return best;
}

function compare(what, times, ours, theirs) {
  const a = nanoseconds(ours, times);
  const b = nanoseconds(theirs, times);
  console.log(`${what.padEnd(48)} ${(a / b).toFixed(2).padStart(6)}   (${a.toFixed(0)} and ${b.toFixed(0)} ns)`);
}

const sb = new StringBuilder();
const list = new StringArray();
const short = 'a short text';
list.Append(short);
const buffer = Buffer.from(short);
const other = Buffer.from('a short texu');

compare('a number in, a number out / buffer.compare', 1e6,
  (n) => { for (let i = 0; i < n; i++) list.GetStringLen(0); },
  (n) => { for (let i = 0; i < n; i++) buffer.compare(other); });

compare('a short text in and out / Buffer.from, toString', 1e6,
  (n) => { for (let i = 0; i < n; i++) sb.SetString(short) && sb.GetAsString(); },
  (n) => { for (let i = 0; i < n; i++) Buffer.from(short).toString(); });

for (const [name, text] of [['ASCII', 'plain text '.repeat(100)], ['Cyrillic', 'текст'.repeat(200)], ['Chinese', '文字'.repeat(500)]]) {
  sb.SetString(text);
  const bytes = Buffer.from(text);
  compare(`1,000 letters out, ${name} / buffer.toString`, 1e5,
    (n) => { for (let i = 0; i < n; i++) sb.GetAsString(); },
    (n) => { for (let i = 0; i < n; i++) bytes.toString(); });
}

const texts = Array.from({ length: 1e6 }, (_, i) => 'text ' + (i % 500000));
compare('a million short texts: Append / push, join', 1e6,
  () => { const b = new StringBuilder(); for (const text of texts) b.Append(text); b.GetAsString(); },
  () => { const parts = []; for (const text of texts) parts.push(text); parts.join(''); });

compare('a million short texts: Unique / Set', 1e6,
  () => { const a = new StringArray(); a.Unique = true; for (const text of texts) a.Append(text); },
  () => { const s = new Set(); for (const text of texts) s.add(text); });
