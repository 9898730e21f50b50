'use strict';
// Requests of one Rest object over its connection, which servers end now and then.
const fs = require('node:fs');
const tolvane = require('../..');
const { literal } = require('./machine');
const { open, pages, compareWithNew, done, cancelled } = require('./web_servers');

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
      return { text: `r.Connect('127.0.0.1', ports[${server}], ${server === 1}, true)`, setting: 'connection', then: (view) => { view.server = server; } };
    },
  },
  get: request(4, (path, random) => `r.FullRequestNoBody(${literal(random.pick(['GET', 'GET', 'DELETE']))}, ${path})`),
  'post a text': request(3, (path, random) => `r.FullRequestString(${literal(random.pick(['POST', 'PUT']))}, ${path}, ${literal(random.pick(texts))})`),
  'post a form': request(2, (path) => `r.FullRequestFormUrlEncoded('POST', ${path})`),
  'post bytes': request(1, (path) => `r.FullRequestBinary('POST', ${path}, Buffer.from([0, 1, 255]))`),
  'post a file': request(2, (path) => `r.FullRequestStream('PUT', ${path}, source)`),
  'post parts': request(1, (path) => `[r.PartSelector = '1', r.SetMultipartBodyString('part'), r.PartSelector = '', r.FullRequestMultipart('POST', ${path})]`),
  'get into a file': request(2, (path) => `[r.SendReqNoBody('GET', ${path}), r.ReadResponseHeader(), r.ReadRespBodyStream(sink, false), read()]`),
  'read a part of the file': { make: () => ({ text: 'source.ReadNBytes(3)' }) },
  'a header of authorization': setting('login', () => "r.Authorization = 'Own secret'"),
  'a part of the path': setting('path', (random) => `r.AddPathParam('text', ${literal(random.pick(['latin', 'text?x=1']))})`),
  'send, then read': request(2, (path) => `[r.SendReqNoBody('GET', ${path}), r.ReadResponseHeader(), r.ReadRespBodyString()]`),
  'send, and read no body': request(2, (path) => `[r.SendReqNoBody('GET', ${path}), r.ReadResponseHeader()]`),
  'into a buffer': request(1, (path) => `((d) => [r.FullRequestNoBodyBd('GET', ${path}, d), d.GetBinary()])(new N.BinData())`),
  'from a server that has closed': request(2, (path, random) => random.pick(["r.FullRequestNoBody('GET', '/tired')",
    "((d) => [r.FullRequestNoBodyBd('GET', '/tired', d), d.GetBinary()])(new N.BinData())"])),
  'only the head': request(1, (path) => `r.FullRequestNoBody('HEAD', ${path})`),
  'a task': request(2, (path) => `done(r.FullRequestNoBodyAsync('GET', ${path}))`),
  'a task that is interrupted': {
    when: (view) => view.server !== undefined,
    make: (random) => ({ text: `cancelled(r.${random.pick(['FullRequestNoBodyAsync("GET", "/slow")', 'FullRequestStringAsync("POST", "/slow", "{}")', 'FullRequestStreamAsync("POST", "/slow", source)'])})` }),
  },
  'from a socket': {
    make(random) {
      const server = random.below(2);
      return { text: `(s.Connect('127.0.0.1', ports[${server}], ${server === 1}, 1000), r.UseConnection(s, true))`, setting: 'connection', then: (view) => { view.server = server; } };
    },
  },
  'the connection ends': { make: () => ({ text: 'r.Disconnect(10)' }) },
  'answers into a file': setting('stream', (random) => `r.SetResponseBodyStream(${random.pick([200, -200, 404])}, true, sink)`),
  'answers into memory': setting('stream', () => 'r.ClearResponseBodyStream()'),
  'asking before the body goes': setting('expect', () => "r.AddHeader('Expect', '100-continue')"),
  'not asking': setting('expect', () => "r.RemoveHeader('Expect')"),
  'packed bodies': setting('coding', () => "r.AddHeader('Content-Encoding', 'gzip')"),
  'plain bodies': setting('coding', () => "r.RemoveHeader('Content-Encoding')"),
  'a type': setting('type', (random) => `r.AddHeader('Content-Type', ${literal(random.pick(['application/json', 'text/plain; charset=iso-8859-1']))})`),
  'no type': setting('type', () => "r.RemoveHeader('Content-Type')"),
  'post much': request(1, () => `r.FullRequestBinary('POST', '/early', Buffer.alloc(3e6))`),
  'a parameter': setting('parameter a', (random) => `r.AddQueryParam('a', ${literal(random.pick(['1', 'ä &', '']))})`),
  'no parameter': setting('parameter a', () => "r.RemoveQueryParam('a')"),
  'a field': setting('field', (random) => `r.AddHeader('X-A', ${literal(random.pick(['1', '2']))})`),
  'no field': setting('field', () => "r.RemoveHeader('X-A')"),
  'a login': setting('login', (random) => `r.SetAuthBasic(${literal(random.pick(['ann', 'joe']))}, 'secret')`),
  'a token': setting('login', () => 'r.SetAuthOAuth2(token())'),
  'a signature': setting('login', () => 'r.SetAuthAws(aws())'),
  'a signature of OAuth 1': setting('login', (random) => `r.SetAuthOAuth1(oauth1(), ${random.chance(0.3)})`),
  'no login': setting('login', () => 'r.ClearAuth()'),
};

const namesFor = (world) => ({
  N: tolvane, s: new tolvane.Socket(), done, cancelled,
  r: Object.assign(new tolvane.Rest(), { IdleTimeoutMs: 5000 }),
  ports: world.urls.map((url) => Number(url.split(':')[2])),
  source: Object.assign(new tolvane.Stream(), { SourceFile: __filename, SourceFilePartSize: 1000, SourceFilePart: 1 }),
  sink: Object.assign(new tolvane.Stream(), { SinkFile: world.file }),
  read: () => (fs.existsSync(world.file) ? fs.readFileSync(world.file, 'latin1') : null),
  token: () => Object.assign(new tolvane.OAuth2(), { AccessToken: 'secret-token' }),
  oauth1: () => Object.assign(new tolvane.OAuth1(), { ConsumerKey: 'k', ConsumerSecret: 's', Token: 't', TokenSecret: 'ts' }),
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
