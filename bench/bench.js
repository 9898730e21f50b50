'use strict';
// Speed, side by side, for benchmarks in JavaScript. It prints the same lines as bench.h: ours, theirs, and how many
// times as fast we are.

function seconds(work) {
  const start = process.hrtime.bigint();
  work();
  return Number(process.hrtime.bigint() - start) / 1e9;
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
  const figure = (time) =>
    bytes ? `${(bytes / time / 1e6).toFixed(0).padStart(10)} MB/s` : `${((time / calls) * 1e6).toFixed(3).padStart(10)} us  `;
  console.log(`${name.padEnd(34)} ${figure(a)} ${figure(b)}   x ${(b / a).toFixed(2)}`);
}

module.exports = { compare };
