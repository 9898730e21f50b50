'use strict';
// Requests of one Rest object over its connection, which servers end now and then.
const fs = require('node:fs');
const tolvane = require('../..');
const { literal } = require('./machine');
const { open, pages, compareWithNew } = require('./web_servers');

const request = (weight, call) => ({
  weight,
  when: (view) => view.server !== undefined,
  make: (random, view) => ({
    text: call(literal(`/${random.pick(pages)}${random.pick(['', '', '?z=1'])}`), random), isRequest: true, server: view.server,
  }),
});
const setting = (kind, make) => ({ make: (random) => ({ text: make(random), setting: kind }) });
const texts = ['', '{"größe": 5}', 'x'.repeat(3000)];

const steps = {
  connect: {
    weight: 3,
    make(random) {
      const server = random.below(2);
      return { text: `r.Connect('127.0.0.1', ports[${server}], false, true)`, setting: 'connection', then: (view) => { view.server = server; } };
    },
  },
  get: request(4, (path, random) => `r.FullRequestNoBody(${literal(random.pick(['GET', 'GET', 'DELETE']))}, ${path})`),
  'post a text': request(3, (path, random) => `r.FullRequestString(${literal(random.pick(['POST', 'PUT']))}, ${path}, ${literal(random.pick(texts))})`),
  'post a form': request(2, (path) => `r.FullRequestFormUrlEncoded('POST', ${path})`),
  'post bytes': request(1, (path) => `r.FullRequestBinary('POST', ${path}, Buffer.from([0, 1, 255]))`),
  'post a file': request(2, (path) => `r.FullRequestStream('PUT', ${path}, source)`),
  'post parts': request(1, (path) => `[r.PartSelector = '1', r.SetMultipartBodyString('part'), r.PartSelector = '', r.AddHeader('Content-Type', 'multipart/mixed; boundary=b'), r.FullRequestMultipart('POST', ${path}), r.RemoveHeader('Content-Type')].slice(0, 5)`),
  'get into a file': request(2, (path) => `[r.SendReqNoBody('GET', ${path}), r.ReadResponseHeader(), r.ReadRespBodyStream(sink, false), read()]`),
  'read a part of the file': { make: () => ({ text: 'source.ReadNBytes(3)' }) },
  'a header of authorization': setting('login', () => "r.Authorization = 'Own secret'"),
  'a part of the path': setting('path', (random) => `r.AddPathParam('text', ${literal(random.pick(['latin', 'text?x=1']))})`),
  'send, then read': request(2, (path) => `[r.SendReqNoBody('GET', ${path}), r.ReadResponseHeader(), r.ReadRespBodyString()]`),
  'send, and read no body': request(2, (path) => `[r.SendReqNoBody('GET', ${path}), r.ReadResponseHeader()]`),
  'a parameter': setting('parameter a', (random) => `r.AddQueryParam('a', ${literal(random.pick(['1', 'ä &', '']))})`),
  'no parameter': setting('parameter a', () => "r.RemoveQueryParam('a')"),
  'a field': setting('field', (random) => `r.AddHeader('X-A', ${literal(random.pick(['1', '2']))})`),
  'no field': setting('field', () => "r.RemoveHeader('X-A')"),
  'a login': setting('login', (random) => `r.SetAuthBasic(${literal(random.pick(['ann', 'joe']))}, 'secret')`),
  'a token': setting('login', () => 'r.SetAuthOAuth2(token())'),
  'a signature': setting('login', () => 'r.SetAuthAws(aws())'),
  'no login': setting('login', () => 'r.ClearAuth()'),
};

const namesFor = (world) => ({
  r: Object.assign(new tolvane.Rest(), { IdleTimeoutMs: 5000 }),
  ports: world.urls.map((url) => Number(url.split(':')[2])),
  source: Object.assign(new tolvane.Stream(), { SourceFile: __filename, SourceFilePartSize: 1000, SourceFilePart: 1 }),
  sink: Object.assign(new tolvane.Stream(), { SinkFile: world.file }),
  read: () => (fs.existsSync(world.file) ? fs.readFileSync(world.file, 'latin1') : null),
  token: () => Object.assign(new tolvane.OAuth2(), { AccessToken: 'secret-token' }),
  aws: () => Object.assign(new tolvane.AuthAws(), { AccessKey: 'key', SecretKey: 'secret', ServiceName: 's3', Region: 'here' }),
});

module.exports = {
  open,
  steps,
  begin: async (world) => ({ names: namesFor(world), view: {} }),
  judge: async (trial, world) => compareWithNew(trial, world, namesFor, ({ r }) => ({
    status: r.ResponseStatusCode, success: r.LastMethodSuccess, header: r.ResponseHeader.replace(/Date:.*/, ''),
  })),
};
