'use strict';
// A peer on a thread of its own, since our calls block the thread of the script. `code` runs there, without anything
// from outside but `given`: `code(hear, given)` calls hear(value) for each thing that it hears, and gives a promise of what
// the caller needs, such as its ports. `heard()` takes all that came since the last call.
const { MessageChannel, Worker, receiveMessageOnPort } = require('node:worker_threads');

module.exports = async function record(code, given) {
  const { port1, port2 } = new MessageChannel();
  const ready = new Int32Array(new SharedArrayBuffer(4));
  const thread = new Worker(`
    const { parentPort, workerData: { port, ready } } = require('node:worker_threads');
    let heard = [];
    parentPort.on('message', () => {
      port.postMessage(heard);
      heard = [];
      Atomics.store(ready, 0, 1);
      Atomics.notify(ready, 0);
    });
    (${code})((value) => heard.push(value), ${JSON.stringify(given)}).then((place) => parentPort.postMessage(place));
  `, { eval: true, workerData: { port: port2, ready }, transferList: [port2] });
  const place = await new Promise((resolve, reject) => thread.once('message', resolve).once('error', reject));
  thread.unref();
  return {
    place,
    heard() {
      Atomics.store(ready, 0, 0);
      thread.postMessage('');
      Atomics.wait(ready, 0, 0);
      return receiveMessageOnPort(port1).message;
    },
    close: () => thread.terminate(),
  };
};
