'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const dir = scratch();
const past = 'Thu, 21 Mar 2019 10:15:00 GMT';

function cacheIn(name, level = 0) {
  const cache = Object.assign(new tolvane.Cache(), { Level: level });
  cache.AddRoot(dir(name));
  return cache;
}

test('Cache keeps bytes and texts with an ETag and a date', () => {
  const cache = cacheIn('a');
  cache.FetchFromCache('no');
  assert.deepStrictEqual([cache.LastMethodSuccess, cache.LastKeyFetched], [false, '']);
  must(cache, 'SaveToCacheNoExpire', 'http://h/a', 'tag', Buffer.from('a\0b'));
  assert.deepStrictEqual(must(cache, 'FetchFromCache', 'http://h/a'), Buffer.from('a\0b'));
  assert.deepStrictEqual([cache.LastKeyFetched, cache.LastEtagFetched, cache.LastHitExpired], ['http://h/a', 'tag', false]);
  assert.strictEqual(must(cache, 'FetchText', 'http://h/a'), 'a');

  must(cache, 'SaveTextStr', 'é', past, '', 'alt');
  assert.deepStrictEqual([must(cache, 'FetchText', 'é'), cache.LastHitExpired, cache.LastExpirationFetchedStr], ['alt', true, past]);
  const later = new tolvane.QxDateTime();
  later.AddDays(1);
  must(cache, 'UpdateExpirationDt', 'é', later);
  assert.strictEqual(must(cache, 'GetExpirationDt', 'é').GetAsUnixTime(false), later.GetAsUnixTime(false));
  assert.strictEqual(cache.SaveTextStr('x', 'soon', '', ''), false);
  assert.strictEqual(cache.SaveTextNoExpire('x', 'e'.repeat(8000), ''), false);
});

test('Cache keeps its dates when the clock changes', (t) => {
  const cache = cacheIn('clock');
  const zone = process.env.TZ;
  t.after(() => (zone === undefined ? delete process.env.TZ : (process.env.TZ = zone)));
  const dateIn = (TZ, key) => {
    process.env.TZ = TZ;
    return Date.parse(must(cache, 'GetExpirationStr', key));
  };
  process.env.TZ = 'Asia/Tokyo';
  for (const key of ['new', 'changed', 'old']) must(cache, 'SaveTextStr', key, past, '', 'text');
  must(cache, 'UpdateExpirationStr', 'changed', past);
  for (const key of ['new', 'changed']) assert.strictEqual(dateIn('America/New_York', key), Date.parse(past));
  // Older files have what the clocks showed, here 10:15 as well.
  const file = fs.readFileSync(cache.GetFilename('old'));
  file[4] = 1;
  fs.writeFileSync(cache.GetFilename('old'), file);
  assert.strictEqual(dateIn('America/New_York', 'old'), Date.parse(past.replace('GMT', '-0400')));
});

test('Cache spreads its items over roots and levels', () => {
  const cache = cacheIn('r0', 7);
  cache.AddRoot(dir('r1') + '/');
  cache.AddRoot(dir('r1'));
  cache.AddRoot('');
  assert.deepStrictEqual([cache.Level, cache.NumRoots], [2, 2]);
  for (const key of ['a', 'b', 'c', 'd']) {
    const digest = crypto.createHash('md5').update(key).digest();
    const file = path.join(dir(`r${digest[0] % 2}`), `${digest[1]}`, `${digest[2]}`, `${digest.toString('hex').toUpperCase()}.dat`);
    assert.strictEqual(cache.GetFilename(key), file);
    must(cache, 'SaveTextNoExpire', key, '', key);
    assert.ok(fs.existsSync(file));
  }
  assert.strictEqual(new tolvane.Cache().GetFilename('a'), null);
});

test('Cache deletes what it is asked to, and nothing beside it', () => {
  const cache = cacheIn('d', 1);
  const beside = dir('d/mine.txt', 'x');
  for (const [key, date] of [['old', past], ['new', 'Wed, 21 Mar 2199 10:15:00 GMT']]) must(cache, 'SaveTextStr', key, date, '', '');
  must(cache, 'SaveTextNoExpire', 'ever', '', '');
  fs.utimesSync(cache.GetFilename('new'), 1e9, 1e9);
  assert.strictEqual(cache.DeleteAllExpired(), 1);
  assert.strictEqual(cache.DeleteOlderStr(past), 1);
  assert.strictEqual(cache.DeleteOlderStr('soon'), -1);
  assert.deepStrictEqual(['old', 'new', 'ever'].map((key) => cache.IsCached(key)), [false, false, true]);
  for (const key of ['old', 'never there']) must(cache, 'DeleteFromCache', key);
  assert.strictEqual(cache.DeleteAll(), 1);
  assert.ok(fs.existsSync(beside));
  // In the folder of a program, too.
  const flat = cacheIn('flat', 0);
  const own = ['invoices.csv', 'app.dat'].map((name) => dir(`flat/${name}`, 'x'));
  must(flat, 'SaveTextNoExpire', 'a', '', '');
  assert.strictEqual(flat.DeleteAll(), 1);
  assert.deepStrictEqual(own.map((file) => fs.existsSync(file)), [true, true]);
});

test('Cache refuses files that are none of its own', () => {
  const cache = cacheIn('bad');
  const file = cache.GetFilename('k');
  fs.mkdirSync(dir('bad'), { recursive: true });
  for (const [hex, message] of [
    ['', /Not a valid cache file. \(1\)/],
    ['ffffffff', /Invalid header size/],
    ['1500000001001234000000000000000000000000' + '00', /Not a valid cache file. \(1\)/],
    ['1500000001009afe00000000000000000000ff00' + '00', /Not a valid cache file. \(1\)/],
  ]) {
    fs.writeFileSync(file, Buffer.from(hex, 'hex'));
    cache.FetchFromCache('k');
    assert.match(cache.LastErrorText, message);
  }
});
