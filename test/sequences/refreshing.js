'use strict';
// One OAuth2 object that refreshes its token: at one provider and the other, over sockets that lead to either of them.
const tolvane = require('../..');
const { literal } = require('./machine');
const { open, compareWithNew, done, cancelled } = require('./web_servers');

const setting = (kind, make) => ({ make: (random) => ({ text: make(random), setting: kind }) });
const pages = ['token', 'token', 'formToken', 'refused', 'busy', 'cut', 'close', 'gone', 'missing', 'there', 'empty', 'private'];
const request = (weight, call) => ({
  weight,
  make: (random) => {
    const server = random.below(2);
    return { text: `(at(${server}, '/${random.pick(pages)}'), ${call})`, isRequest: true, server };
  },
});

const steps = {
  refresh: request(5, 'o.RefreshAccessToken()'),
  'as a task': request(2, 'done(o.RefreshAccessTokenAsync())'),
  'that is interrupted': { make: (random) => ({ text: `(at(${random.below(2)}, '/slow'), cancelled(o.RefreshAccessTokenAsync()))` }) },
  'at nobody': { make: () => ({ text: "(o.TokenEndpoint = 'http://127.0.0.1:1/', o.RefreshAccessToken())" }) },
  'a socket': setting('socket', (random) => `(connect(${random.below(2)}), o.UseConnection(s))`),
  'a new socket': setting('socket', () => 'o.UseConnection(new N.Socket())'),
  'the socket ends': { make: () => ({ text: 's.Close(10)' }) },
  'the socket leads elsewhere': { make: (random) => ({ text: `connect(${random.below(2)})` }) },
  'a login': setting('login', (random) => `o.UseBasicAuth = ${random.chance(0.5)}`),
  'a field': setting('field', (random) => `o.SetRefreshHeader('X-A', ${literal(random.pick(['1', '']))})`),
};

const namesFor = (world) => {
  const o = Object.assign(new tolvane.OAuth2(), { ClientId: 'id', ClientSecret: 'secret@object' });
  const s = Object.assign(new tolvane.Socket(), { MaxReadIdleMs: 5000 });
  const port = (server) => Number(world.urls[server].split(':')[2]);
  return {
    N: tolvane, o, s, done, cancelled,
    connect: (server) => s.Connect(new URL(world.urls[server]).hostname, port(server), server === 1, 2000),
    at: (server, path) => Object.assign(o, { TokenEndpoint: world.urls[server] + path, AccessToken: 'old', RefreshToken: 'again' }),
  };
};

module.exports = {
  open,
  steps,
  begin: async (world) => ({ names: namesFor(world), view: {} }),
  judge: (trial, world) => compareWithNew(trial, world, namesFor, ({ o }) => ({ token: o.AccessToken, refresh: o.RefreshToken })),
};
