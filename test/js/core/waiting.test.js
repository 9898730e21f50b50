'use strict';
// Calls that wait for somebody: nobody else waits with them, and every one of them can be ended. See probe.cpp.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs/promises');
const path = require('node:path');
const { Worker } = require('node:worker_threads');
const { run: runProgram } = require('../../support');

const module_ = path.join(__dirname, '../../../build', process.env.TOLVANE_PRESET || 'default',
  `probe-${process.versions.modules}.node`);
const { Probe } = require(module_);

const hour = 3600e3;
const finished = (task) => new Promise((resolve) => assert.strictEqual(task.Run(resolve), true));
const waiting = async (task) => {
  const end = finished(task);
  while (task.Inert) task.SleepMs(1);
  task.SleepMs(5);
  return { end };
};

test('a call that waits leaves the script, the object and other tasks alone', async () => {
  const probe = new Probe();
  const calls = await Promise.all(Array.from({ length: 20 }, () => waiting(probe.WaitAsync(hour))));
  await fs.readFile(__filename);
  probe.SslProtocol = 'TLS 1.2';
  assert.ok(probe.Work(5) && probe.Wait(5));
  assert.match(probe.LastErrorText, /Wait:[^]*ms: 5[^]*Success\./);
  assert.ok(probe.Close());
  const tasks = await Promise.all(calls.map((call) => call.end));
  assert.match(probe.LastErrorText, /Wait:[^]*Failed\.|Close:[^]*Success\./);  // of the call that ended last
  for (const task of tasks) {
    assert.ok(task.Finished && !task.TaskSuccess);
    assert.match(task.ResultErrorText, /Wait:[^]*ms: 3600000[^]*Failed\./);
  }
});

test('commands to one peer take turns', async () => {
  const probe = new Probe();
  const tasks = await Promise.all(Array.from({ length: 5 }, () => finished(probe.WaitInTurnAsync(5))));
  assert.ok(tasks.every((task) => task.TaskSuccess));

  // A progress function can neither wait for the end of the call that called it, nor for a task that does.
  const other = probe.WaitInTurnAsync(5);
  let asked = 0;
  probe.HeartbeatMs = 10;
  probe.AbortCheck = () => {
    if (asked++) return false;
    assert.ok(!probe.WaitInTurn(5) && /waits for this one/.test(probe.LastErrorText));
    finished(other);
    while (other.Inert) other.SleepMs(1);
    return other.GetResultBool();
  };
  assert.ok(probe.WaitInTurn(200) && asked > 0 && !other.TaskSuccess);
});

test('a wait ends when the script or the worker asks for it', async () => {
  const probe = new Probe();
  for (const end of [(task) => task.Cancel(), () => { probe.AbortCurrent = true; }, () => probe.Close()]) {
    const task = probe.WaitAsync(hour);
    const call = await waiting(task);
    end(task);
    const { TaskSuccess, Status } = await call.end;
    assert.deepStrictEqual([TaskSuccess, Status], [false, 'aborted']);
  }
  probe.HeartbeatMs = 10;
  probe.AbortCheck = () => probe.Close();
  assert.strictEqual(probe.WaitInTurn(hour), false);

  for (const call of ['Wait(3600e3)', 'Work(3600e3)', 'WaitAsync(3600e3).Run()', 'WaitInTurnAsync(3600e3).Run(() => {})']) {
    const worker = new Worker(`const probe = new (require(${JSON.stringify(module_)}).Probe)();
      require('node:worker_threads').parentPort.postMessage(0); probe.${call};`, { eval: true });
    await new Promise((resolve) => worker.once('message', resolve));
    await new Promise((resolve) => setTimeout(resolve, 30));
    assert.strictEqual(await worker.terminate(), 1, call);
  }
  runProgram(process.execPath, ['-e', `const probe = new (require(${JSON.stringify(module_)}).Probe)();
    for (let i = 0; i < 9; i++) probe.WaitAsync(3600e3).Run(() => process.abort()); setTimeout(process.exit, 20);`], { timeout: 20e3 });
});
