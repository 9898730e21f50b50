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
const buffer = Buffer.from('some bytes');
const other = Buffer.from('some bytez');
const short = 'a short text';

compare('a number in and out / buffer.compare', 1e6,
  (n) => { for (let i = 0; i < n; i++) sb.IntValue = i; },
  (n) => { for (let i = 0; i < n; i++) buffer.compare(other); });

compare('a property / buffer.compare', 1e6,
  (n) => { for (let i = 0; i < n; i++) sb.IntValue; },
  (n) => { for (let i = 0; i < n; i++) buffer.compare(other); });

const list = new StringArray();
for (let i = 0; i < 10; i++) list.Append(short);
compare('a number in, a short text out / buffer.toString', 1e6,
  (n) => { for (let i = 0; i < n; i++) list.GetString(5); },
  (n) => { for (let i = 0; i < n; i++) buffer.toString(); });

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

compare('a million short texts: Append / push, join', 1e6,
  (n) => { const b = new StringBuilder(); for (let i = 0; i < n; i++) b.Append(short); b.GetAsString(); },
  (n) => { const parts = []; for (let i = 0; i < n; i++) parts.push(short); parts.join(''); });

const names = Array.from({ length: 1e6 }, (_, i) => 'name' + (i % 500000));
compare('a million short texts: Unique / Set', 1e6,
  () => { const a = new StringArray(); a.Unique = true; for (const name of names) a.Append(name); },
  () => { const s = new Set(); for (const name of names) s.add(name); });
