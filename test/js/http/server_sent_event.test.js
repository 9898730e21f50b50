'use strict';
const test = require('node:test');
const assert = require('node:assert');
const { tolvane, must } = require('../../support');

test('the fields of an event', () => {
  const event = new tolvane.ServerSentEvent();
  const fields = (text) => {
    must(event, 'LoadEvent', text);
    return [event.EventName, event.Data, event.LastEventId, event.Retry];
  };
  for (const [text, ...expected] of [
    ['event: add\r\nid: 7\r\nretry: 3000ms\r\ndata: a\r\ndata:   b: c \r\n\r\n', 'add', 'a\r\nb: c\r\n', '7', 3000],
    ['data\rdata:Gr\u00FC\u00DFe\n:comment\nData: no\nother: x\n', '', '\r\nGr\u00FC\u00DFe\r\n', '', 0],
    ['event: one\nevent: two\nid: 1\nid\nretry: 5\nretry: abc', 'two', '', '', 0],
    ['', '', '', '', 0],
  ]) assert.deepStrictEqual(fields(text), expected, text);
});
