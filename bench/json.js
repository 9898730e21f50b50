'use strict';
// JsonObject and JsonArray beside the JSON and the objects of JavaScript.
const { JsonArray, JsonObject } = require('..');
const { compare } = require('./bench');

function records(count, city) {
  return Array.from({ length: count }, (_, i) => ({
    id: i,
    name: `Customer number ${i}`,
    active: i % 3 === 0,
    balance: (i * 7919) / 100,
    address: { street: `${i % 977} "Long" Road`, city, zip: String(10000 + (i % 89999)) },
    tags: ['alpha', 'beta', `t${i % 50}`],
    note: null,
  }));
}

const documents = {
  records: () => ({ customers: records(250e3, 'Springfield') }),
  Unicode: () => ({ customers: records(250e3, 'Zürich 東京') }),
  numbers: () => ({ points: Array.from({ length: 1.5e6 }, (_, i) => [i / 7, -i / 3]) }),
  texts: () => ({ pages: Array.from({ length: 50e3 }, (_, i) => `${i} ${'Some words of a text, and more. '.repeat(30)}\n`) }),
};

for (const [name, make] of Object.entries(documents)) {
  const value = make();
  const text = JSON.stringify(value);
  const size = { bytes: Buffer.byteLength(text), turns: 3 };
  const json = new JsonObject();
  compare(`Load ${name} / JSON.parse`, size, () => json.Load(text), () => JSON.parse(text));
  compare(`Emit ${name} / JSON.stringify`, size, () => json.Emit(), () => JSON.stringify(value));
  json.Clear();
}

// A million calls on one large object, beside the same calls on an object with one member: searching adds little.
const calls = 1e6;
const names = Array.from({ length: calls }, (_, i) => `member${i}`);
const [large, small] = [new JsonObject(), new JsonObject()];
const times = (count, work) => () => {
  for (let i = 0; i < count; i++) work(i);
};
compare('UpdateString, new / one member', { calls, turns: 1 },
  times(calls, (i) => large.UpdateString(names[i], 'value')), times(calls, () => small.UpdateString('member', 'value')));
compare('StringOf / one member', { calls, turns: 3 },
  times(calls, (i) => large.StringOf(names[i])), times(calls, () => small.StringOf('member')));
const plain = Object.fromEntries(names.map((name) => [name, 'value']));
compare('Delete, last / delete of a key', { calls, turns: 1 },
  times(calls, (i) => large.Delete(names[calls - 1 - i])), times(calls, (i) => delete plain[names[calls - 1 - i]]));
const array = new JsonArray();
compare('AddStringAt, front / end', { calls, turns: 1 },
  times(calls, () => array.AddStringAt(0, 'value')), times(calls, () => array.AddStringAt(-1, 'value')));

const token = JSON.stringify(records(1, 'Springfield')[0]);
compare('Load 170 bytes / JSON.parse', { calls: 1e5 }, times(1e5, () => small.Load(token)), times(1e5, () => JSON.parse(token)));
