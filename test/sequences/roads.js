'use strict';
// One connection after the other, by the roads that the script chooses, while the socket changes hands: it is cloned, taken
// over, put into a set. The servers say by which road they were reached, and send back each line.
const fs = require('node:fs');
const path = require('node:path');
const tolvane = require('../..');
const { literal } = require('./machine');
const record = require('./recorder');

const data = (name) => fs.readFileSync(path.join(__dirname, '../data/pki/signers', name), 'latin1');

async function servers(hear, keys) {
  const net = require('node:net');
  const tls = require('node:tls');
  const listen = (server) => new Promise((resolve) => server.listen(0, '127.0.0.1', () => resolve(server.address().port)));
  const ports = {};
  for (const road of ['direct', 'socks', 'http']) {
    for (const secure of [false, true]) {
      const talk = (socket) => {
        const name = `${road}${secure ? ', TLS' : ''}`;
        socket.on('error', () => {}).write(`${name}\n`);
        let unread = '';
        socket.on('data', (bytes) => {
          const lines = (unread + bytes).split('\n');
          unread = lines.pop();
          for (const line of lines) socket.write(`${name}: ${line}\n`);
        });
      };
      const server = secure ? tls.createServer({ ...keys, maxVersion: 'TLSv1.2' }, talk).on('tlsClientError', () => {}) : net.createServer(talk);
      ports[`${road} ${secure}`] = await listen(server);
    }
  }
  // Each proxy leads to servers of its own, and takes its time.
  const proxy = (road, dialogue) => listen(net.createServer(async (client) => {
    client.on('error', () => {});
    const next = () => new Promise((resolve) => client.once('data', resolve));
    const target = await dialogue(client, next);
    const there = net.connect(ports[`${road} ${target === ports['direct true']}`], '127.0.0.1').on('error', () => client.destroy());
    client.pipe(there).pipe(client);
  }));
  ports.socks = await proxy('socks', async (client, next) => {
    await next();
    client.write(Buffer.from([5, 0]));
    const request = await next();
    client.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]));
    return request.readUInt16BE(request.length - 2);
  });
  ports.http = await proxy('http', async (client, next) => {
    const request = await next();
    client.write('HTTP/1.1 200 OK\r\n\r\n');
    return Number(/:(\d+) /.exec(request)[1]);
  });
  return ports;
}

const open = { when: (view) => view.isOpen };
const idle = { when: (view) => view.isOpen && !view.due.length };
const roads = ['direct', 'socks', 'http'];
const ends = (view) => Object.assign(view, { isOpen: false, due: [] });
const begins = (view, secure) => {
  view.name = `${view.road}${secure ? ', TLS' : ''}`;
  Object.assign(view, { isOpen: true, due: [view.name] });
};
const changeHands = (how) => ({
  when: (view) => view.isOpen && !view.isSet,
  make: () => ({ text: `change(${literal(how)})`, then: (view) => { view.isSet = how === 'TakeSocket'; } }),
});

module.exports = {
  async open() {
    const { place, close } = await record(servers, { cert: data('rsa.pem'), key: data('rsa.key') });
    return { ports: place, close };
  },
  steps: {
    'choose a road': {
      weight: 2,
      make: (random, view) => {
        const road = random.pick(view.isSet ? roads.slice(1) : roads); // a set cannot take a member's proxy away
        return { text: `goBy(${literal(road)})`, then: (view) => { view.road = road; } };
      },
    },
    connect: {
      weight: 4,
      make: (random) => {
        const secure = random.chance(0.5);
        return { text: `connect(${secure})`, then: (view) => begins(view, secure) };
      },
    },
    'connect and talk in tasks': {
      weight: 2,
      make: (random) => {
        const secure = random.chance(0.5);
        return { text: `inTasks(${secure}, 'task')`, then: (view) => { begins(view, secure); view.due.push(`${view.name}: task`); } };
      },
    },
    'a line': { weight: 3, ...open, make: () => ({ text: "s.SendString('line\\n')", then: (view) => view.due.push(`${view.name}: line`) }) },
    read: {
      weight: 4, when: (view) => view.due.length,
      make: () => ({ text: 'read()', then: (view, result) => { view.isWrong ||= result !== view.due.shift(); } }),
    },
    'a wait that is too short': { ...idle, make: () => ({ text: '(s.MaxReadIdleMs = 10, s.ReceiveString(), s.MaxReadIdleMs = 3000)' }) },
    'a wait that is interrupted': { ...idle, make: () => ({ text: 'interrupted()' }) },
    'another object takes over': changeHands('TakeConnection'),
    'a clone goes on': changeHands('CloneSocket'),
    'a set has it': changeHands('TakeSocket'),
    'a refused connect': { make: () => ({ text: "s.Connect('127.0.0.1', 1, false, 3000)", then: ends }), when: (view) => view.road === 'direct' },
    close: { when: (view) => view.isOpen && !view.isSet, make: () => ({ text: 's.Close(10)', then: ends }) },
  },
  begin({ ports }) {
    const run = (task) => new Promise((resolve) => task.Run(() => resolve(task.TaskSuccess)));
    const names = { s: Object.assign(new tolvane.Socket(), { MaxReadIdleMs: 3000 }) };
    names.goBy = (road) => Object.assign(names.s, {
      SocksVersion: road === 'socks' ? 5 : 0, SocksHostname: '127.0.0.1', SocksPort: ports.socks,
      HttpProxyHostname: road === 'http' ? '127.0.0.1' : '', HttpProxyPort: ports.http,
    });
    names.connect = (secure) => names.s.Connect('127.0.0.1', ports[`direct ${secure}`], secure, 3000);
    names.read = () => names.s.ReceiveStringUntilByte(10);
    names.inTasks = (secure, line) => Promise.all([names.s.ConnectAsync('127.0.0.1', ports[`direct ${secure}`], secure, 3000), names.s.SendStringAsync(`${line}\n`)].map(run));
    names.interrupted = () => {
      setTimeout(() => { names.s.AbortCurrent = true; }, 20);
      return run(names.s.ReceiveStringAsync());
    };
    names.change = (how) => {
      const before = names.s;
      names.s = how === 'CloneSocket' ? before.CloneSocket() : new tolvane.Socket();
      if (how !== 'CloneSocket') names.s[how](before);
      if (how === 'TakeSocket') names.s.SelectorIndex = 0;
    };
    return { names, view: { road: 'direct', isOpen: false, due: [] } };
  },
  judge({ names, view }) {
    if (view.isWrong || view.due.some((line) => line !== names.read())) return ['lines'];
    names.connect(true);
    return names.read() === `${view.road}, TLS` ? [] : ['the road of the next connection'];
  },
};
