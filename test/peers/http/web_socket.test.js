'use strict';
// WebSocket over TLS, through nginx, to the server of the package "ws".
const assert = require('node:assert');
const path = require('node:path');
const { test } = require('node:test');
const { tolvane, scratch, run, must, dataFile, freePort, serve, lacks } = require('../../support');

test('a WebSocket behind nginx', { skip: lacks('nginx') }, async (t) => {
  const dir = scratch(), [port, tlsPort] = [freePort(), freePort()];
  run('chmod', ['a+rwX', dir()]);
  dir('nginx.conf', `daemon off; master_process off; pid ${dir('pid')}; error_log ${dir('errors')}; events {}
    http {
      access_log off;
      ${['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map((name) => `${name}_temp_path ${dir(`temp_${name}`)};`).join(' ')}
      server {
        listen 127.0.0.1:${tlsPort} ssl; ssl_certificate ${dataFile('tls/server.pem')}; ssl_certificate_key ${dataFile('tls/peer.key')};
        location / { proxy_pass http://127.0.0.1:${port}; proxy_http_version 1.1; proxy_set_header Upgrade $http_upgrade; proxy_set_header Connection "upgrade"; }
      }
    }`);
  await serve(t, [process.execPath, path.join(__dirname, '../../js/http/web_socket_server.js'), port], { port });
  await serve(t, ['nginx', '-c', dir('nginx.conf'), '-e', dir('errors')], { port: tlsPort, from: 'nginx' });

  const rest = new tolvane.Rest(), socket = Object.assign(new tolvane.WebSocket(), { IdleTimeoutMs: 5000 });
  must(rest, 'Connect', 'localhost', tlsPort, true, false);
  must(socket, 'UseConnection', rest);
  must(socket, 'AddClientHeaders');
  rest.FullRequestNoBody('GET', '/');
  must(socket, 'ValidateServerHandshake');

  assert.strictEqual(socket.PollDataAvailable(), false); // though the server may have sent session tickets
  const large = new tolvane.BinData(), back = new tolvane.BinData();
  large.AppendBinary(Buffer.alloc(5e6, 'tolvane'));
  must(socket, 'SendFrameBd', large, true);
  for (const end = Date.now() + 5000; !socket.PollDataAvailable();) assert.ok(Date.now() < end);
  must(socket, 'ReadFrame');
  must(socket, 'GetFrameDataBd', back);
  assert.ok(back.ContentsEqual(large));

  must(socket, 'SendFrame', 'cut', true);
  while (socket.IsConnected) assert.strictEqual(socket.PollDataAvailable(), false); // the end is no data
  assert.strictEqual(socket.ReadFrame(), false);
  assert.strictEqual(socket.ReadFrameFailReason, 3);
});
