'use strict';
// The real classes on several threads at once. The results are checked here; PRESET=tsan finds the races behind them.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { Worker } = require('node:worker_threads');
const zlib = require('node:zlib');
const { tolvane, scratch, run, must, dataFile } = require('../../support');

const dir = scratch();
const text = 'Grüße\r\n'.repeat(500);
const plain = dir('tree/plain.txt', text);
const [certFile, keyFile] = ['pem', 'key'].map((kind) => dataFile(`pki/signers/rsa.${kind}`));
const make = (name, properties) => Object.assign(new tolvane[name](), properties);
const loaded = (object, method, ...args) => (must(object, method, ...args), object);
const finished = (task) => new Promise((resolve) => task.Run(resolve));

// Runs in a worker, so it can use nothing from outside.
function firstUseOfTables({ tolvane: m, must }, { certFile, keyFile }) {
  const [charset, crypt, cert, xml, json] = ['Charset', 'Crypt2', 'Cert', 'Xml', 'JsonObject'].map((name) => new m[name]());
  const results = ['shift_jis', 'gb18030', 'koi8-r'].map((ToCharset) =>
    Object.assign(charset, { FromCharset: 'utf-8', ToCharset }).ConvertData(Buffer.from('да')).toString('hex'));
  crypt.SecretKey = Buffer.alloc(32, 1);
  for (crypt.CryptAlgorithm of ['aes', 'twofish', 'blowfish2']) results.push(must(crypt, 'EncryptStringENC', 'text'));
  for (const Algorithm of ['deflate', 'bzip2', 'lzw']) results.push(Object.assign(new m.Compression(), { Algorithm }).CompressStringENC('text'));
  must(cert, 'LoadFromFile', certFile);
  must(cert, 'SetPrivateKeyPem', require('node:fs').readFileSync(keyFile, 'utf8'));
  must(crypt, 'SetSigningCert', cert);
  results.push(crypt.VerifyString('text', must(crypt, 'SignString', 'text')), cert.SignatureVerified, cert.ValidToStr);
  results.push(must(new m.Ecc(), 'GenEccKey', 'secp256r1', new m.Prng()).BitLength);
  must(xml, 'LoadXml', must(Object.assign(new m.HtmlToXml(), { Html: '<p>&auml;' }), 'ToXml'));
  must(json, 'Load', JSON.stringify({ ...Array(100).fill(1) }));
  return [...results, xml.GetXml(), json.IntOf('99')];
}

test('what is built on first use can be asked for by several workers at once', async () => {
  const count = 3;
  const script = `const { parentPort, workerData } = require('node:worker_threads');
    const support = require(${JSON.stringify(require.resolve('../../support'))});
    for (Atomics.add(workerData.ready, 0, 1); Atomics.load(workerData.ready, 0) < ${count}; ) Atomics.wait(workerData.ready, 1, 0, 1);
    parentPort.postMessage((${firstUseOfTables})(support, workerData));`;
  const workerData = { certFile, keyFile, ready: new Int32Array(new SharedArrayBuffer(8)) };
  const results = await Promise.all(Array.from({ length: count }, () => new Promise((resolve, reject) =>
    new Worker(script, { eval: true, workerData }).on('message', resolve).on('error', reject))));
  assert.deepStrictEqual(results, Array(count).fill(firstUseOfTables({ tolvane, must }, workerData)));
});

test('connections that end while a worker runs are not taken from its own', async () => {
  const worker = new Worker(`const { Xml } = require(${JSON.stringify(require.resolve('../../../'))});
    const { parentPort } = require('node:worker_threads');
    parentPort.on('message', () => parentPort.postMessage(new Xml().LoadXml('<a/>')));
    parentPort.postMessage(false);`, { eval: true });
  const answer = () => new Promise((resolve, reject) => worker.once('message', resolve).once('exit', reject));
  const server = loaded(new tolvane.Socket(), 'BindAndListen', 0, 5);
  assert.strictEqual(await answer(), false);
  must(server, 'Close', 10);
  worker.postMessage('go on');
  assert.strictEqual(await answer(), true);
  await worker.terminate();
});

test('a script uses an object, its arguments and its handles while their task runs', async () => {
  let files = 0;
  const bytes = (content = Buffer.from(text)) => loaded(make('BinData'), 'LoadBinary', content);
  const stream = () => make('Stream', { SourceFile: plain, SinkFile: dir(`sink${++files}`) });
  const zip = () => loaded(make('Zip'), 'AppendFiles', dir('tree/plain.*'), false);
  const cert = () => loaded(make('Cert'), 'LoadFromFile', certFile);
  const cipher = (properties) => make('Crypt2', { SecretKey: Buffer.alloc(32), IV: Buffer.alloc(12), ...properties });
  const tar = () => loaded(make('Tar'), 'AddDirRoot', dir('tree'));
  // The object, its method, the arguments, and objects that share something with it.
  const calls = [
    () => [make('Compression', { Algorithm: 'zlib' }), 'CompressSb', [loaded(make('StringBuilder'), 'Append', text), bytes()]],
    () => [make('Gzip'), 'UncompressBd', [bytes(zlib.gzipSync(text))]],
    () => [cipher(), 'QxEncryptFile', [plain, dir('out')]],
    () => [cipher({ CryptAlgorithm: 'chacha20', CipherMode: 'aead' }), 'EncryptStream', [stream()]],
    (to = cert()) => [loaded(cipher({ CryptAlgorithm: 'pki' }), 'SetEncryptCert', to), 'QxEncryptFile', [plain, dir('out')], to],
    (root = cert()) => [make('TrustedRoots'), 'AddJavaKeyStore', [loaded(make('JavaKeyStore'), 'AddTrustedCert', root, 'a')], root],
    () => [make('Pem'), 'LoadPemFile', [certFile, '']],
    () => [stream(), 'RunStream', []],
    () => [tar(), 'WriteTarGz', [dir('out')]],
    (archive = zip()) => [archive, 'WriteBd', [make('BinData')], archive.FirstEntry()],
    (archive = zip()) => [archive.FirstEntry(), 'UnzipToBd', [bytes()], archive],
  ];
  const objectsOf = ([object, , args, ...others]) => [object, ...args.filter((arg) => typeof arg === 'object'), ...others];
  for (const call of calls) {
    for (const [index, sample] of objectsOf(call()).entries()) {
      // A task for each property: the first one that waits for the task would hide the races of the others.
      for (const property of Object.keys(sample)) {
        const parts = call();
        const [object, method, args] = parts;
        const used = objectsOf(parts)[index];
        const task = object[`${method}Async`](...args);
        const done = finished(task);
        while (task.Inert);
        used[property] = used[property];
        await done;
        assert.ok(task.TaskSuccess, `${property} during ${task.ResultErrorText}`);
      }
    }
  }
});

test('tasks outlive their collected objects, and end with the process', () => {
  fs.truncateSync(dir('endless', ''), 500e9);
  const script = `const m = require(${JSON.stringify(require.resolve('../../support'))}).tolvane;
    const [plain, endless] = process.argv.slice(1);
    const packed = (data = new m.BinData()) => (data.LoadFile(plain), new m.Gzip().CompressBdAsync(data));
    Promise.all(Array.from({ length: 50 }, () => new Promise((resolve) => packed().Run(resolve)))).then((tasks) => {
      console.log(tasks.every((task) => task.TaskSuccess));
      const waiting = [new m.Crypt2().HashFileAsync(endless), new m.ZipCrc().FileCrcAsync(endless),
        new m.Gzip().CompressFileToMemAsync(endless), new m.Stream().ReadBytesAsync()];
      for (const task of waiting) task.Run(() => process.abort());
      setInterval(() => waiting.every((task) => !task.Inert) && process.exit(), 5);
    });
    gc();`;
  assert.strictEqual(`${run(process.execPath, ['--expose-gc', '-e', script, plain, dir('endless')], { timeout: 60e3 })}`, 'true\n');
});
