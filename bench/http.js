'use strict';
// Http beside what scripts use otherwise, both against nginx.
const http = require('node:http');
const { tolvane, scratch, run, must, dataFile, freePort, serve } = require('../test/support');
const { compare, compareAsync } = require('./bench');

(async () => {
  const dir = scratch(), port = freePort(), tlsPort = freePort(), site = `http://127.0.0.1:${port}`;
  const bytes = 1 << 28, calls = 5000;
  dir('www/page', 'x'.repeat(1300));
  dir('www/file', Buffer.alloc(bytes, 'tolvane'));
  run('chmod', ['-R', 'a+rX', dir()]);
  const folders = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map((name) => `${name}_temp_path ${dir(name)};`).join(' ');
  dir('nginx.conf', `daemon off; master_process off; pid ${dir('pid')}; events {}
    http { access_log off; sendfile on; keepalive_requests 10000000; root ${dir('www')}; ${folders}
      ssl_certificate ${dataFile('tls/server.pem')}; ssl_certificate_key ${dataFile('tls/peer.key')};
      server { listen 127.0.0.1:${port}; listen 127.0.0.1:${tlsPort} ssl; } }`);
  const server = await serve(null, ['nginx', '-c', dir('nginx.conf'), '-e', dir('errors')], { port, from: 'nginx' });

  const client = new tolvane.Http();
  const getMany = () => {
    for (let i = 0; i < calls; i++) must(client, 'QuickGetStr', `${site}/page`);
  };
  const agent = new http.Agent({ keepAlive: true, maxSockets: 1 });
  const get = () => new Promise((resolve, reject) => {
    http.get(`${site}/page`, { agent }, async (answer) => resolve(Buffer.concat(await answer.toArray()).toString())).on('error', reject);
  });
  await compareAsync('QuickGetStr, 1.3 KB / http.get', { calls }, getMany, async () => {
    for (let i = 0; i < calls; i++) await get();
  });
  agent.destroy();
  compare('QuickGetStr, 1.3 KB / curl', { calls }, getMany, () => run('curl', ['-s', '-o', '/dev/null', `${site}/page?[1-${calls}]`]));
  for (const [name, url] of [['Download / curl', `${site}/file`], ['Download over TLS / curl', `https://127.0.0.1:${tlsPort}/file`]]) {
    const ours = () => must(client, 'Download', url, dir('ours'));
    compare(name, { bytes }, ours, () => run('curl', ['-sk', '--tls-max', '1.2', '-o', dir('theirs'), url]));
  }
  await server.stop();
})();
