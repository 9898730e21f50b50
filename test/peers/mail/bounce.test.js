'use strict';
// Real bounces, as flufl.bounce reads them.
const assert = require('node:assert');
const path = require('node:path');
const { test } = require('node:test');
const { tolvane, scratch, run, must, lacks } = require('../../support');

test('real bounces and their recipients', { skip: lacks('flufl-bounce') }, () => {
  const dir = scratch();
  const found = Object.entries(JSON.parse(run('/usr/bin/python3', [path.join(__dirname, 'bounce_peer.py')], { from: 'flufl-bounce' })));
  const bounce = new tolvane.Bounce();
  let same = 0;
  for (const [name, [text, addresses]] of found) {
    must(bounce, 'ExamineEml', dir(name, Buffer.from(text, 'latin1')));
    if (addresses.length) assert.notStrictEqual(bounce.BounceType, 0, name);
    same += addresses.includes(bounce.BounceAddress.toLowerCase());
  }
  // Many name their recipient in words that no list has.
  assert.ok(found.length > 100 && same >= 70, `${same} of ${found.length}`);
});
