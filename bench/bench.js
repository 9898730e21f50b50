'use strict';
// Speed, side by side, for benchmarks in JavaScript. It prints the same lines as bench.h: ours, theirs, and how many
// times as fast we are.

const secondsSince = (start) => Number(process.hrtime.bigint() - start) / 1e9;

function seconds(work) {
  const start = process.hrtime.bigint();
  work();
  return secondsSince(start);
}

function print(name, { bytes = 0, calls = 1 }, ours, theirs) {
  const figure = (time) =>
    bytes ? `${(bytes / time / 1e6).toFixed(0).padStart(10)} MB/s` : `${((time / calls) * 1e6).toFixed(3).padStart(10)} us  `;
  console.log(`${name.padEnd(34)} ${figure(ours)} ${figure(theirs)}   x ${(theirs / ours).toFixed(2)}`);
}

// Runs both sides in turns and prints the best of each. With `bytes` it prints MB/s, else microseconds for each of the
// `calls` that one turn makes. `tidy` runs after each turn and is not timed.
function compare(name, { bytes = 0, calls = 1, turns = 5, tidy }, ours, theirs) {
  let [a, b] = [Infinity, Infinity];
  for (let turn = 0; turn < turns; turn++) {
    a = Math.min(a, seconds(ours));
    b = Math.min(b, seconds(theirs));
    tidy?.();
  }
  print(name, { bytes, calls }, a, b);
}

// The same for peers that give promises, which are awaited one by one.
async function compareAsync(name, { turns = 5, ...unit }, ours, theirs) {
  let [a, b] = [Infinity, Infinity];
  for (let turn = 0; turn < turns; turn++) {
    a = Math.min(a, seconds(ours));
    const start = process.hrtime.bigint();
    await theirs();
    b = Math.min(b, secondsSince(start));
  }
  print(name, unit, a, b);
}

module.exports = { compare, compareAsync };
