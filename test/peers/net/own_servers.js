'use strict';
// Servers in the process of the test. Clients must talk to them in tasks, or both would wait forever.
const assert = require('node:assert');
const net = require('node:net');

// Gives the port. The functions in `cleanup` end the server and its connections.
function listen(server, cleanup) {
  const sockets = new Set();
  server.on('connection', (socket) => {
    sockets.add(socket.on('error', () => {}).on('close', () => sockets.delete(socket)));
  });
  cleanup.push(() => {
    server.close();
    for (const socket of sockets) socket.destroy();
  });
  return new Promise((resolve) => server.listen(0, '127.0.0.1', () => resolve(server.address().port)));
}

// A server that answers each line with what `answer(line, state)` gives. The first line is empty, and the state belongs
// to the connection.
const lines = (answer, cleanup) => listen(net.createServer(async (socket) => {
  const state = {};
  let unread = '';
  socket.on('data', async (bytes) => {
    unread += bytes.toString('latin1');
    for (let end; (end = unread.indexOf('\r\n')) >= 0;) {
      const line = unread.slice(0, end);
      unread = unread.slice(end + 2);
      socket.write(await answer(line, state));
    }
  });
  socket.write(await answer('', state));
}), cleanup);

// Makes a call as a task. Gives its result, or null after a failure; the log is in call.log.
async function call(object, method, ...args) {
  const task = await new Promise((resolve) => assert.ok(object[`${method}Async`](...args).Run(resolve)));
  call.log = task.ResultErrorText;
  if (!task.TaskSuccess) return null;
  const type = { bool: 'Bool', string: 'String', bytes: 'Bytes', int: 'Int' }[task.ResultType];
  return type ? task[`GetResult${type}`]() : true;
}

module.exports = { listen, lines, call };
