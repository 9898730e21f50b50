'use strict';
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, must } = require('../../support');

process.env.TZ = 'Europe/Berlin';

function at(timestamp) {
  const time = new tolvane.QxDateTime();
  must(time, 'SetFromTimestamp', timestamp);
  return time;
}

test('one instant goes out and comes back in every form', () => {
  const forms = [
    ['UnixTime', 1553163300, 1553166900],
    ['UnixTime64', 1553163300, 1553166900],
    ['DateTimeTicks', 636887601000000000, 636887637000000000],
    ['OleDate', 43545 + 10.25 / 24, 43545 + 11.25 / 24],
    ['DosDate', 0x4e7551e0, 0x4e7559e0],
    ['DateTime', new Date(1553163300e3), new Date(1553163300e3)],
  ];
  for (const [form, ...values] of forms) {
    for (const local of [false, true]) {
      assert.deepStrictEqual(at('190321101500Z')[`GetAs${form}`](local), values[+local], form);
      const time = new tolvane.QxDateTime();
      must(time, `SetFrom${form}`, local, values[+local]);
      assert.strictEqual(time.GetAsRfc822(false), 'Thu, 21 Mar 2019 10:15:00 GMT', form);
    }
  }
  const time = new tolvane.QxDateTime();
  time.SetFromNtpTime(3762152100);
  assert.strictEqual(time.GetAsIso8601('DD.MM.YYYY hh:mm:ss TZD', true), '21.03.2019 11:15:00 +0100');
  assert.strictEqual(time.Serialize(), '2019 3 21 10 15 0 1');
  assert.strictEqual(at('2019-03-21 10:15:00').Serialize(), time.Serialize());
});

test('dates before 1970 and after 2106', () => {
  const time = new tolvane.QxDateTime();
  time.SetFromDateTime(false, new Date('1965-05-05T05:05:05Z'));
  assert.strictEqual(time.GetAsUnixTimeStr(false), '-147034495');
  for (const noDate of [new Date('soon'), '2024-07-01', undefined]) {
    assert.throws(() => time.SetFromDateTime(false, noDate), { name: 'TypeError', message: 'Argument is not a valid Date' });
  }
  time.SetFromOleDate(false, -1.25);
  assert.strictEqual(time.GetAsTimestamp(false), '1899-12-29T06:00:00Z');
  assert.strictEqual(time.GetAsOleDate(false), -1.25);
  must(time, 'SetFromRfc822', 'Mon, 01 Jan 1601 00:00:00 GMT');
  assert.strictEqual(time.GetAsTimestamp(false), '1601-01-01T00:00:00Z');
  const late = at('2200-12-31T23:59:59Z');
  late.AddSeconds(1);
  late.GetAsDosDate(false);
  assert.strictEqual(late.GetAsRfc822(false), 'Thu, 01 Jan 2201 00:00:00 GMT');
});

test('the year may stand behind the time', () => {
  const time = new tolvane.QxDateTime();
  for (const text of ['Thu Mar  7 10:15:00 2019', 'Thu Mar 7 05:15:00 EST 2019\r\n']) {
    must(time, 'SetFromRfc822', text);
    assert.strictEqual(time.GetAsTimestamp(false), '2019-03-07T10:15:00Z');
  }
  assert.strictEqual(time.SetFromRfc822('Mar 7 10:15:00'), false);
});

test('arithmetic across a change of the clocks', () => {
  const [before, after] = [at('2019-03-30T12:00:00+01:00'), at('2019-03-30T12:00:00+01:00')];
  after.AddDays(1);
  assert.strictEqual(after.GetAsTimestamp(true), '2019-03-31T12:00:00+02:00');
  assert.deepStrictEqual([after.DiffSeconds(before), before.IsDst, after.IsDst], [23 * 3600, 0, 1]);
  const old = at('1930-01-01T00:00:00Z');
  old.AddSeconds(3e9);
  assert.deepStrictEqual([old.GetAsTimestamp(false), old.DiffSeconds(at('1930-01-01T00:00:00Z'))], ['2025-01-24T05:20:00Z', 3e9]);
  const soon = new tolvane.QxDateTime();
  soon.AddSeconds(7200);
  assert.deepStrictEqual([soon.ExpiresWithin(1, 'Day'), soon.ExpiresWithin(90, 'minutes')], [true, false]);
  assert.deepStrictEqual([before.OlderThan(1, 'days'), before.OlderThan(1e6, 'days')], [true, false]);
});

test('what is no date leaves the time alone', () => {
  for (const [method, ...args] of [['AddDays', 2e9], ['AddDays', -2e9], ['SetFromOleDate', false, 1e9], ['SetFromDosDate', false, 0]]) {
    const time = at('2019-03-21T10:15:00Z');
    assert.deepStrictEqual([time[method](...args), time.GetAsTimestamp(false)], [false, '2019-03-21T10:15:00Z'], method);
  }
  const time = at('2019-03-21T10:15:00Z');
  must(time, 'AddSeconds', -(2 ** 31));
  assert.strictEqual(time.GetAsTimestamp(false), '1951-03-03T07:00:52Z');
});

test('fields', () => {
  const fields = at('2019-07-01T22:30:00Z').GetDtObj(true);
  assert.deepStrictEqual([fields.Serialize(), fields.StructTmYear, fields.StructTmMonth], ['2019 7 2 0 30 0 0', 119, 6]);
  fields.StructTmMonth = 0;
  const time = new tolvane.QxDateTime();
  time.SetFromDtObj(fields);
  time.DeSerialize('1999 1');
  assert.strictEqual(time.GetAsRfc822(true), 'Wed, 02 Jan 2019 00:30:00 +0100');
  fields.DeSerialize('2020 14 x');
  assert.strictEqual(fields.Serialize(), '2020 12 2 0 30 0 0');
});

test('the log says what is wrong with a text, and can show the time', () => {
  const time = new tolvane.QxDateTime();
  assert.strictEqual(time.SetFromRfc822('21 Foo 2019 10:00'), false);
  assert.match(time.LastErrorText, /invalid month abbreviation\s+monthAbbrev: foo/);
  assert.strictEqual(time.SetFromTimestamp('2019-03-21'), false);
  assert.match(time.LastErrorText, /no time of day/);
  assert.strictEqual(time.SetFromTimestamp('1553163300000'), false);
  const log = new tolvane.Log();
  log.LogDateTime('now', false);
  assert.ok(Math.abs(Date.parse(/now: (.* \+0[12]00)/.exec(log.LastErrorText)[1]) - Date.now()) < 600e3);
});
