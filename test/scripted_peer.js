'use strict';
// The process in which the peers of test/servers.js play their parts. It ends with the test that started it.
const net = require('node:net');
const tls = require('node:tls');

const parts = new Map(); // number of the part: { server, talks }, where a talk is { ended: promise, socket }

class Peer {
  constructor(socket, isServer) {
    this.isServer = isServer;
    this.heard = '';
    this.unread = '';
    this.closed = false;
    this.use(socket);
  }

  use(socket) {
    this.socket = socket;
    socket.on('data', (bytes) => {
      this.heard += bytes.toString('latin1');
      this.unread += bytes.toString('latin1');
      this.wake?.();
    });
    for (const event of ['end', 'error', 'close']) {
      socket.on(event, () => {
        if (socket !== this.socket) return;
        this.closed = true;
        this.wake?.();
      });
    }
  }

  send(data) {
    return new Promise((resolve) => this.socket.write(data, resolve));
  }

  change() {
    return new Promise((resolve) => { this.wake = resolve; });
  }

  async expect(pattern) {
    for (;;) {
      const match = pattern.exec(this.unread);
      if (match) {
        this.unread = this.unread.slice(match.index + match[0].length);
        return match;
      }
      if (this.closed) throw new Error(`${pattern} did not come, but: ${JSON.stringify(this.unread.slice(0, 500))}`);
      await this.change();
    }
  }

  async startTls(options) {
    const plain = this.socket;
    plain.pause(); // or what follows is lost
    plain.removeAllListeners('data');
    if (this.unread) plain.unshift(Buffer.from(this.unread, 'latin1'));
    this.unread = '';
    const socket = this.isServer ? new tls.TLSSocket(plain, { isServer: true, ...options })
      : tls.connect({ rejectUnauthorized: false, ...options, socket: plain });
    this.use(socket);
    const failed = (reject) => (error) => reject(new Error(`TLS did not begin: ${error?.message || 'closed'}`));
    await new Promise((resolve, reject) => socket.once('secure', resolve).once('error', failed(reject)).once('close', failed(reject)));
  }

  async play(steps) {
    for (const step of steps) {
      if (step instanceof RegExp) await this.expect(step);
      else if (typeof step === 'string' || step instanceof Uint8Array) await this.send(step);
      else if (step === Infinity) while (!this.closed) await this.change();
      else if (typeof step === 'number') await new Promise((resolve) => setTimeout(resolve, step));
      else if (step.code) await new Function('require', `return (${step.code})`)(require)(this);
      else if (step.tls) await this.startTls(step.tls);
      else if (step.reset) this.socket.resetAndDestroy();
      else throw new Error(`unknown step ${JSON.stringify(step)}`);
    }
  }
}

function talk(socket, steps, isServer) {
  const peer = new Peer(socket, isServer);
  const ended = peer.play(steps).then(() => peer.heard).finally(() => peer.socket.end());
  ended.catch(() => {});
  return { ended, socket };
}

const orders = {
  serve(id, { serve: dialogues }) {
    const talks = [];
    const server = net.createServer({ noDelay: true }, (socket) => {
      const steps = dialogues[talks.length];
      if (steps) talks.push(talk(socket, steps, true));
      else socket.destroy(); // nobody was to call so often
    });
    parts.set(id, { server, talks });
    return new Promise((resolve) => server.listen(0, '127.0.0.1', () => resolve({ part: id, port: server.address().port })));
  },

  connect(id, { connect: port, steps }) {
    const part = { talks: [], server: { close() { part.over = true; } } };
    const started = new Promise((resolve) => { part.started = resolve; });
    part.talks.push({ ended: started.then((talk) => talk.ended), socket: { destroy() {} } });
    part.talks[0].ended.catch(() => {}); // heard() tells the test
    parts.set(id, part);
    (function attempt() {
      if (part.over) return;
      const socket = net.connect({ port, host: '127.0.0.1', noDelay: true });
      socket.once('error', () => setTimeout(attempt, 5)); // nobody listens yet
      socket.once('connect', () => {
        socket.removeAllListeners('error');
        const begun = talk(socket, steps, false);
        part.talks[0].socket = socket;
        part.started(begun);
      });
    })();
    return { part: id, port };
  },

  async heard(id, { heard, connection }) {
    const { talks } = parts.get(heard);
    for (const end = Date.now() + 5000; !talks[connection]; await new Promise((resolve) => setTimeout(resolve, 5))) {
      if (Date.now() > end) throw new Error('nobody has connected');
    }
    return talks[connection].ended;
  },

  end(id, { end }) {
    const { server, talks } = parts.get(end);
    server.close();
    for (const { socket } of talks) socket.destroy();
    parts.delete(end);
  },
};

process.on('message', async (message) => {
  const order = Object.keys(orders).find((name) => name in message);
  try {
    process.send({ id: message.id, result: await orders[order](message.id, message) });
  } catch (error) {
    process.send({ id: message.id, error: error.message });
  }
});
process.on('disconnect', () => process.exit());
