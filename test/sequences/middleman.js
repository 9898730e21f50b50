'use strict';
// Between a client and its server, on a thread of its own. It passes on what they say, until a sequence spoils the next
// command of any client:
//
//   const between = await middleman(serverPort, (line) => '-ERR not now\r\n');  // connect to between.port
//   await between.spoil('refuse')  the command gets that answer, and the server never hears of it
//   await between.spoil('lose')    the line breaks before the server hears of it
//   await between.spoil('cut', 9)  the server hears it, and the line breaks behind 9 bytes of the answer
//   await between.spoil('refuse', 0, 3)  the same, but three more commands go well before
//   await between.spoil()          no more: all goes well again
const { Worker } = require('node:worker_threads');

function pass({ parentPort, workerData: { port, refusal } }) {
  const net = require('node:net');
  const refuse = new Function(`return ${refusal}`)();
  let plan = {};
  parentPort.on('message', (next) => { plan = next; parentPort.postMessage(null); });
  const between = net.createServer({ noDelay: true }, (client) => {
    const server = net.connect({ port, host: '127.0.0.1', noDelay: true });
    const end = () => { client.end(); server.destroy(); };
    let left = Infinity;
    for (const side of [client, server]) side.on('error', end).on('close', end);
    client.on('data', (bytes) => {
      if (plan.passes-- > 0) return server.write(bytes);
      const { how, after } = plan;
      plan = {};
      if (how === 'lose') return end();
      if (how === 'cut') left = after;
      const behind = how === 'refuse' ? bytes.indexOf('\n') + 1 : 0;
      if (behind) client.write(refuse(`${bytes.subarray(0, behind)}`));
      server.write(bytes.subarray(behind));
    });
    server.on('data', (bytes) => {
      client.write(bytes.subarray(0, left));
      if ((left -= bytes.length) <= 0) end();
    });
  });
  between.listen(0, '127.0.0.1', () => parentPort.postMessage(between.address().port));
}

module.exports = async function middleman(port, refusal) {
  const thread = new Worker(`(${pass})(require('node:worker_threads'))`, { eval: true, workerData: { port, refusal: `${refusal}` } });
  const answer = () => new Promise((resolve) => thread.once('message', resolve));
  const place = await answer();
  thread.unref();
  return {
    port: place,
    spoil(how, after, passes = 0) {
      thread.postMessage({ how, after, passes });
      return answer();
    },
    close: () => thread.terminate(),
  };
};
