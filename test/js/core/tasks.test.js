'use strict';
// Progress functions, Async twins and tasks, seen with a class that was made for it (probe.cpp).
const test = require('node:test');
const assert = require('node:assert');
const path = require('node:path');
const vm = require('node:vm');
const { AsyncLocalStorage } = require('node:async_hooks');
const { Worker } = require('node:worker_threads');
const { run: runProgram } = require('../../support');

const module_ = path.join(__dirname, '../../../build', process.env.TOLVANE_PRESET || 'default',
  `probe-${process.versions.modules}.node`);
const { Probe, Task, TaskChain } = require(module_);

const finished = (task) => new Promise((resolve) => assert.strictEqual(task.Run(resolve), true));
const numbered = (number) => Object.assign(new Probe(), { Number: number });

test('progress comes to the functions of the object, whose answer can stop the call', () => {
  const probe = new Probe();
  const seen = [];
  probe.PercentDone = function (...args) { seen.push(this === globalThis, ...args); };
  probe.ProgressInfo = (...args) => { seen.push(args.join()); };
  assert.ok(probe.AbortCheck === undefined && probe.Work(20));
  assert.ok([true, 25, 100, 'step,done'].every((x) => seen.includes(x)), seen.join(' '));
  // Short functions give values that mean nothing.
  let last;
  for (const [name, answer, stops] of [['PercentDone', (percent) => last = percent], ['PercentDone', async () => {}],
    ['AbortCheck', async () => true], ['AbortCheck', () => 'yes', true], ['PercentDone', () => true, true]]) {
    probe[name] = answer;
    assert.strictEqual(probe.Work(20), !stops, `${name} ${answer}`);
    probe[name] = null;
  }
  assert.ok(last === 100 && probe.AbortCheck === null && probe.Work(20));
});

test('a progress function may throw, call the object and change what the call was given', () => {
  const probe = numbered(1);
  let calls = 0;
  probe.PercentDone = () => { throw new Error(`call ${++calls}`); };
  assert.throws(() => probe.Work(60000), { message: 'call 1' });
  assert.ok(calls === 1 && !probe.LastMethodSuccess, 'that ends the call');
  probe.PercentDone = () => { probe.PercentDone = () => {}; probe.Work(5); };
  assert.ok(probe.Work(10));

  const other = numbered(10);
  const bytes = new Uint8Array(new ArrayBuffer(8)).fill(100);
  const task = probe.MakeAsync(7);
  assert.ok(task.Run());
  probe.AbortCheck = () => {
    structuredClone(bytes.buffer, { transfer: [bytes.buffer] });
    other.LoadTaskResult(task);
    probe.LoadTaskResult(task);
  };
  assert.strictEqual(probe.Sum(bytes, other), '811');
  assert.deepStrictEqual([bytes.length, probe.Number, other.Number], [0, 7, 7]);
  probe.Number = 8;
  assert.strictEqual(other.Number, 8, 'both have the result of the task');
});

test('rows that stand in a shared table act on the object', () => {
  const [probe, other] = [new Probe(), new Probe()];
  probe.SslProtocol = 'tls1.2 or higher';
  assert.deepStrictEqual([probe.SslProtocol, other.SslProtocol, probe.TlsVersion], ['TLS 1.2 or higher', 'DEFAULT', '']);
  assert.ok(!probe.SetSslClientCertPem('/nowhere', '') && /SetSslClientCertPem:[^]*Failed/.test(probe.LastErrorText));
});

test('a method that throws has failed', () => {
  const probe = new Probe();
  assert.ok(probe.Throw() === false && !probe.LastMethodSuccess);
  assert.match(probe.LastErrorText, /Throw:[^]*Out of memory/);
  const task = probe.ThrowAsync();
  task.Run();
  assert.ok(task.Finished && !task.TaskSuccess);
});

test('a task gives what the method gives', () => {
  const probe = new Probe();
  for (const [method, args, type, get, result, success] of [
    ['Work', [5], 'bool', 'GetResultBool', true, true],
    ['Sum', [Buffer.from([1, 2]), numbered(3)], 'string', 'GetResultString', '6', true],
    ['Bytes', [3], 'bytes', 'GetResultBytes', Buffer.from('xxx'), true],
    ['Bytes', [-1], 'bytes', 'GetResultBytes', Buffer.alloc(0), false],
    ['Unsigned', [], 'ulong', 'GetResultInt', 0x80000001 | 0, true],
    ['Count', [-3], 'int', 'GetResultInt', -3, false],
    ['Make', [5], 'object', 'GetResultString', null, true],
    ['Make', [-5], 'object', 'GetResultString', null, false],
  ]) {
    const task = probe[method + 'Async'](...args);
    assert.ok(task instanceof Task && task.Inert && task.Status === 'loaded' && !probe.LastMethodSuccess);
    assert.match(probe.LastErrorText, new RegExp(`${method}:[^]*Success\\.`));
    assert.ok(task.Run() && task.Finished && !task.Run(), method);
    assert.deepStrictEqual([task.ResultType, task.TaskSuccess, task[get]()], [type, success, result], method);
  }
  assert.throws(() => probe.SumAsync(Buffer.alloc(1), {}),
    { name: 'TypeError', message: 'Null object argument: argument 2 of Probe.Sum has to be of the class Probe' });
  assert.throws(() => probe.LoadTaskResult(probe), { name: 'TypeError', message: /^Null object argument: .* class Task$/ });
  probe.LoadTaskResult(probe.MakeAsync(1)); // has not run
  assert.ok(!probe.LastMethodSuccess && probe.ByHand('4') === 4);
});

test('tasks run beside the script and call it back', async () => {
  const probe = new Probe();
  const store = new AsyncLocalStorage();
  const task = probe.WorkAsync(50);
  task.UserData = 'mine';
  const done = await store.run('kept', () => new Promise((resolve) => task.Run((t) => resolve([t, store.getStore()]))));
  assert.ok(done[0] instanceof Task && done[0] !== task && done[0].UserData === 'mine' && done[0].TaskSuccess);
  assert.strictEqual(done[1], 'kept');
  const again = await finished(task); // it has run
  assert.ok(again.Finished && /loaded state/.test(again.LastErrorText));

  const long = probe.WorkAsync(60000);
  setTimeout(() => assert.ok(long.Live && long.Cancel()), 30);
  assert.strictEqual((await finished(long)).Status, 'aborted');

  const chain = new TaskChain();
  assert.ok(chain.Append(probe.WorkAsync(5)) && chain.Append(probe.BytesAsync(-1)) && chain.Append(probe.WorkAsync(5)));
  assert.strictEqual((await finished(chain)).Status, 'aborted');
  assert.deepStrictEqual([0, 1, 2].map((i) => chain.GetTask(i).Status), ['completed', 'completed', 'loaded']);
  assert.ok(chain.GetTask(3) === null && !chain.Append(chain.GetTask(0)));

  const watched = new TaskChain();
  watched.Append(probe.WorkAsync(60000));
  const end = finished(watched);
  assert.ok(watched.NumTasks === 1 && watched.GetTask(0) && watched.Live, 'who asks for its tasks waits for none');
  watched.Cancel();
  await end;
});

test('the tasks of an object run in the order of Run, and take no turn before theirs', async () => {
  const [probe, other] = [new Probe(), new Probe()];
  const order = [];
  const runs = Array.from({ length: 150 }, (_, i) => finished(probe.MakeAsync(i)).then(() => order.push(i)));
  await finished(other.WorkAsync(5));
  await Promise.all(runs);
  assert.deepStrictEqual(order, order.map((_, i) => i));

  const listeners = Array.from({ length: 150 }, () => other.WaitAsync(60000));
  const ends = listeners.map(finished);
  assert.ok((await finished(probe.WorkAsync(5))).TaskSuccess, 'they leave the turns to others');
  listeners.forEach((task) => assert.ok(task.Cancel()));
  await Promise.all(ends);
});

test('what is cancelled before its turn never begins', async () => {
  const probe = new Probe();
  const [running, canceled, next, chained] = [60000, 60000, 60000, 5].map((ms) => probe.WorkAsync(ms));
  const chain = new TaskChain();
  chain.Append(chained);
  const ends = [running, next, chain].map(finished);
  const end = finished(canceled);
  assert.ok(canceled.Status === 'queued' && canceled.Live && canceled.Cancel());
  assert.ok((await end).Status === 'canceled' && /canceled before/.test(canceled.ResultErrorText) && running.Live);
  assert.ok(chain.Cancel());
  while (running.Status !== 'running') await new Promise(setImmediate);
  probe.AbortCurrent = true;
  await Promise.all(ends);
  assert.deepStrictEqual([running.Status, next.Status, chained.Status === 'completed'], ['aborted', 'canceled', false]);
  assert.ok((await finished(probe.WorkAsync(5))).TaskSuccess);
});

test('a chain ends with the step that fails', async () => {
  const probe = new Probe();
  const run = async (step, stop, act = () => {}) => {
    const [chain, last] = [new TaskChain(), probe.MakeAsync(1)];
    chain.StopOnFailedTask = stop;
    assert.ok(chain.Append(step) && chain.Append(last));
    const end = finished(chain);
    act(chain, step);
    return `${(await end).Status} ${last.Status}`;
  };
  const later = (act) => (chain, step) => {
    const timer = setInterval(() => step.Status === 'running' && (clearInterval(timer), act(chain, step)), 5);
  };
  assert.strictEqual(await run(probe.CountAsync(-1), true), 'aborted loaded');
  assert.strictEqual(await run(probe.CountAsync(-1), false), 'completed completed');
  assert.strictEqual(await run(probe.WorkAsync(60000), true, later((chain, step) => step.Cancel())), 'aborted loaded');
  assert.strictEqual(await run(probe.WorkAsync(60000), false, later((chain, step) => step.Cancel())), 'completed completed');
  assert.strictEqual(await run(probe.WorkAsync(60000), false, later((chain) => chain.Cancel())), 'aborted loaded');
});

test('a progress function can wait for a task that needs its object', async () => {
  const probe = new Probe();
  const chain = new TaskChain();
  const [alone, chained] = [probe.WorkAsync(5), probe.WorkAsync(5)];
  chain.Append(chained);
  const waits = [[alone, () => alone.GetResultBool()], [chain, () => !chain.Append(chained)]];
  const runs = [];
  probe.AbortCheck = () => {
    for (const [task, result] of waits) {
      runs.push(finished(task));
      while (task.Inert) task.SleepMs(1);
      assert.ok(task.Live && result() && task.Finished);
    }
  };
  assert.strictEqual(probe.Sum(Buffer.alloc(1, 5), probe), '5');
  await Promise.all(runs);
  assert.ok(alone.TaskSuccess && chained.TaskSuccess);
});

test('a worker can end while its tasks and calls run', async () => {
  const end = async (script) => {
    const worker = new Worker(`const { Probe, TaskChain } = require(${JSON.stringify(module_)});
      const started = () => require('node:worker_threads').parentPort.postMessage(0);
      const probe = new Probe(); ${script}`, { eval: true });
    await new Promise((resolve) => worker.once('message', resolve));
    await new Promise((resolve) => setTimeout(resolve, 30));
    assert.strictEqual(await worker.terminate(), 1);
  };
  const live = new Probe().Live;
  await end('for (let i = 0; i < 8; i++) new Probe().WorkAsync(60000).Run(() => process.abort()); started();');
  await end(`const chain = new TaskChain(); chain.StopOnFailedTask = false;
    for (let i = 0; i < 9; i++) chain.Append(probe.WorkAsync(60000)); chain.Run(() => process.abort()); started();`);
  await end('probe.PercentDone = () => {}; started(); probe.Work(60000);');
  const exiting = new Worker(`const probe = new (require(${JSON.stringify(module_)}).Probe)();
    probe.PercentDone = () => { probe.WorkAsync(60000).Run(() => {}); process.exit(7); }; probe.Work(500);`, { eval: true });
  assert.strictEqual(await new Promise((resolve) => exiting.once('exit', resolve)), 7);
  assert.ok(new Probe().Live <= live + 1, 'its objects are gone');
});

test('only the call that was interrupted ends', () => {
  const probe = new Probe();
  const interrupted = { code: 'ERR_SCRIPT_EXECUTION_TIMEOUT' };
  for (const script of ['probe.Work(60000)', 'probe.Wait(60000)', 'probe.MakeAsync(1).SleepMs(60000)']) {
    assert.throws(() => vm.runInNewContext(script, { probe }, { timeout: 60 }), interrupted, script);
    assert.ok(probe.Work(100) && probe.Wait(100), script);
  }
});

test('the process ends without waiting for tasks, and reports what a callback throws', () => {
  const run = (script) => runProgram(process.execPath, ['--expose-gc', '-e',
    `const { Probe } = require(${JSON.stringify(module_)}); const probe = new Probe(); ${script}`]).toString();
  run('for (let i = 0; i < 9; i++) new Probe().WorkAsync(60000).Run(() => {}); setTimeout(process.exit, 20);');
  run('probe.WorkAsync(60000).Run(() => {}); process.exit();');
  run(`let n = 0; probe.PercentDone = () => { ++n === 1 ? probe.WorkAsync(60000).Run(() => {}) : n === 9 && process.exit(); };
    probe.Work(60000);`);
  assert.strictEqual(run(`process.on('uncaughtException', (e) => console.log(e.message));
    probe.WorkAsync(1).Run(() => { throw new Error('mine'); });`), 'mine\n');
  assert.strictEqual(run(`for (let i = 0; i < 500; i++) { const p = new Probe(); p.AbortCheck = () => p; p.MakeAsync(1).Run(); }
    setTimeout(() => { gc(); console.log(probe.Live < 50); }, 10);`), 'true\n');
});
