'use strict';
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, run } = require('../../support');

// Years 1601 to 9999 in long strides, and every half hour around the clock changes of these zones.
const instants = [];
for (let t = -11644300000; t < 253402100000; t += 499999937) instants.push(t);
for (const day of ['2019-03-30', '2019-04-06', '2019-10-05', '2019-10-26', '2019-11-02', '2014-10-25', '2011-12-29'])
  for (let step = 0; step < 96; step++) instants.push(Date.parse(day) / 1000 + step * 1800);

for (const zone of ['UTC', 'Europe/Dublin', 'Europe/Moscow', 'Australia/Lord_Howe', 'America/St_Johns', 'Pacific/Apia']) {
  test(`local times in ${zone} are those of date`, () => {
    process.env.TZ = zone;
    const input = instants.map((t) => `@${t}\n`).join('');
    const lines = String(run('date', ['-f', '-', '+%FT%T%:z|%a'], { input, env: { ...process.env, LC_ALL: 'C' } }));
    const time = new tolvane.QxDateTime();
    lines.split('\n', instants.length).forEach((line, i) => {
      time.SetFromUnixTime64(false, instants[i]);
      assert.strictEqual(`${time.GetAsTimestamp(true)}|${time.GetAsRfc822(true).slice(0, 3)}`, line);
      assert.strictEqual(time.GetAsUnixTime64(false), instants[i], `${line} is still the same instant`);
      if (instants[i] < 1e8) return; // before that, offsets had seconds, which the text drops
      time.SetFromRfc822(time.GetAsRfc822(true));
      assert.strictEqual(time.GetAsUnixTime64(false), instants[i], line);
    });
  });
}
