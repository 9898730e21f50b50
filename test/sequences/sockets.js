'use strict';
// A set of sockets, whose members are chosen in all ways. Each has a peer that sends back the lines that it gets, and what
// is due to a member must come to it.
const tolvane = require('../..');
const { literal } = require('./machine');
const record = require('./recorder');

async function echoServer() {
  const net = require('node:net');
  const server = net.createServer((socket) => {
    let rest = '';
    socket.on('error', () => {}).on('data', (data) => {
      const lines = (rest + data).split('\n');
      rest = lines.pop();
      for (const line of lines) socket.write(`${line}\n`);
      if (lines.includes('goodbye')) socket.destroySoon();
    });
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  return server.address().port;
}

const chosen = { when: (view) => view.chosen };
const notes = (view, what, came, due) => { if (came !== due) view.wrong ??= what; };

// The members among which an index counts.
const candidates = {
  '': (view) => view.members,
  Write: (view) => view.members,
  Read: (view) => view.members.filter((member) => member.due.length),
};
const choice = (kind) => ({
  weight: 2, when: (view) => candidates[kind](view).length,
  make: (random, view) => {
    const list = candidates[kind](view);
    const member = random.pick(list);
    return { text: `choose('${kind}', ${list.indexOf(member)}, ${list.length})`,
      then: (now, name) => { notes(now, 'the member that was chosen', name, member.name); now.chosen = now.members.find(({ name }) => name === member.name); } };
  },
});

const steps = {
  'a new member': {
    weight: 3, when: (view) => view.members.length < 4,
    make: (random, view) => {
      const name = `${view.count}`;
      return { text: `take('${name}')`, then: (now) => { now.count++; now.members.push({ name, due: [] }); } };
    },
  },
  'choose by SelectorIndex': choice(''),
  'choose by SelectorReadIndex': choice('Read'),
  'choose by SelectorWriteIndex': choice('Write'),
  'send a line': {
    weight: 4, ...chosen,
    make: (random) => {
      const line = random.pick(['a', 'größe', 'x'.repeat(5000)]);
      return { text: `set.SendString(${literal(`${line}\n`)})`, then: (view, ok) => { notes(view, 'a send', ok, true); view.chosen.due.push(`${line}\n`); } };
    },
  },
  'read a line': {
    weight: 3, when: (view) => view.chosen?.due.length,
    make: () => ({ text: "set.ReceiveUntilMatch('\\n')", then: (view, line) => notes(view, 'a line', line, view.chosen.due.shift()) }),
  },
  'a wait that is too short': { when: (view) => view.chosen && !view.chosen.due.length, make: () => ({ text: '(set.MaxReadIdleMs = 20, set.ReceiveString(), set.MaxReadIdleMs = 3000)' }) },
  'a new connection, after a proxy that is switched off again': {
    ...chosen,
    make: () => ({ text: 'reconnect()', then: (view, connected) => { notes(view, 'a new connection', connected, 'false,true'); view.chosen.due = []; } }),
  },
  'the peer says goodbye and goes, and only a send tells': {
    ...chosen,
    make: () => ({ text: 'lastWords()', then: (view, text) => {
      notes(view, 'the last words', text, `${view.chosen.due.join('')}goodbye\n`);
      view.members = view.members.filter((member) => member !== view.chosen);
      view.chosen = null;
    } }),
  },
};

module.exports = {
  async open() {
    const server = await record(echoServer);
    return { port: server.place, close: server.close };
  },
  steps,
  async begin({ port }) {
    const set = new tolvane.Socket();
    const take = (name) => {
      const socket = Object.assign(new tolvane.Socket(), { MaxReadIdleMs: 3000, StringCharset: 'utf-8', UserData: name });
      return socket.Connect('127.0.0.1', port, false, 3000) && set.TakeSocket(socket);
    };
    const choose = (kind, index, n) => {
      for (let i = 0; kind && i < 100 && set[`SelectFor${kind === 'Read' ? 'Reading' : 'Writing'}`](30) < n; i++);
      set[`Selector${kind}Index`] = index;
      return set.UserData;
    };
    const reconnect = () => [5, 0].map((version) => {
      Object.assign(set, { SocksVersion: version, SocksHostname: '127.0.0.1', SocksPort: 1 });
      return set.Connect('127.0.0.1', port, false, 3000);
    }).join();
    const lastWords = () => {
      for (set.SendString('goodbye\n'); set.SendString('x'); set.SleepMs(1));
      let text = '';
      for (let more; (more = set.ReceiveString()) !== null;) text += more;
      set.Close(0);
      return text;
    };
    return { names: { set, take, choose, reconnect, lastWords }, view: { members: [], chosen: null, count: 0 } };
  },
  async judge({ names: { set }, view }) {
    if (view.wrong) return [view.wrong];
    for (const [i, member] of view.members.entries()) {
      set.SelectorIndex = i;
      if (set.UserData !== member.name || member.due.some((line) => set.ReceiveUntilMatch('\n') !== line)) return ['what was due'];
    }
    return [];
  },
};
