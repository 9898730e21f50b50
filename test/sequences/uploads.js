'use strict';
// One Upload object: files and parameters that change, refusals, lost connections, and uploads in the background.
const fs = require('node:fs');
const tolvane = require('../..');
const { literal } = require('./machine');
const { open, pages, compareWithNew, done, cancelled } = require('./web_servers');

let count = 0; // what adds to a list is a setting of its own
const setting = (kind, make) => ({ make: (random) => ({ text: make(random), setting: kind }) });
const added = (make) => ({ make: (random) => ({ text: make(random), setting: `added ${++count}` }) });
const request = (weight, call) => ({
  weight,
  make: (random) => {
    const server = random.below(2);
    return { text: `(to(${server}, '/${random.pick(pages)}'), ${call(random)})`, isRequest: true, server };
  },
});

const steps = {
  upload: request(4, () => '[u.BlockingUpload(), u.UploadSuccess, u.ResponseStatus, String(u.ResponseBody)]'),
  'as a task': request(2, () => 'done(u.BlockingUploadAsync()).then(() => [u.UploadSuccess, u.ResponseStatus, String(u.ResponseBody)])'),
  'in the background': request(2, () => '(u.BeginUpload(), ended()).then(() => [u.UploadSuccess, u.ResponseStatus, String(u.ResponseBody)])'),
  'that is interrupted': { make: () => ({ text: "(to(0, '/slow'), cancelled(u.BlockingUploadAsync()))" }) },
  'that is interrupted in the background': { make: () => ({ text: "(to(0, '/slow'), u.BeginUpload(), u.AbortUpload(), ended())" }) },
  'a parameter': added((random) => `u.AddParam(${literal(random.pick(['a', 'ü']))}, ${literal(random.pick(['1', 'größe', 'a\r\nb']))})`),
  'a file': added((random) => `u.AddFileReference('f', ${random.pick(['file', 'file', '"/no/such/file"'])})`),
  'a login': setting('login', (random) => `(u.Login = ${literal(random.pick(['ann', '']))}, u.Password = 'secret@object')`),
  'a field': setting('field', (random) => `u.AddCustomHeader('X-A', ${literal(random.pick(['1', '']))})`),
  'asking before the body goes': setting('expect', (random) => `u.Expect100Continue = ${random.chance(0.5)}`),
  'small pieces': setting('pieces', (random) => `u.ChunkSize = ${random.pick([300, 65535])}`),
  'a proxy': setting('proxy', (random) => `(u.ProxyDomain = ${literal(random.pick(['127.0.0.1', '']))}, u.ProxyPort = ports[0], u.ProxyLogin = u.ProxyPassword = 'p')`),
};

const namesFor = (world) => {
  const u = Object.assign(new tolvane.Upload(), { IdleTimeoutMs: 5000 });
  const ports = world.urls.map((url) => Number(url.split(':')[2]));
  return {
    u, ports, file: __filename, done, cancelled,
    to: (server, path) => Object.assign(u, { Hostname: new URL(world.urls[server]).hostname, Port: ports[server], Ssl: server === 1, Path: path }),
    async ended() { while (u.UploadInProgress) await new Promise((resolve) => setTimeout(resolve, 2)); },
  };
};

module.exports = {
  open,
  steps,
  begin: async (world) => ({ names: namesFor(world), view: {} }),
  judge: (trial, world) => compareWithNew(trial, world, namesFor, ({ u }) => ({ sent: u.NumBytesSent, size: u.TotalUploadSize, percent: u.PercentUploaded })),
};
