'use strict';
// The servers that the calls of fuzz/calls.js find on their machine, at the usual ports. They agree to nearly everything.
const http = require('node:http');
const https = require('node:https');
const net = require('node:net');
const { data, files } = require('./call_values');

const pick = (list) => list[Math.floor(Math.random() * list.length)];
const message = data('fuzz/inputs/email/nested').toString('latin1').replace(/\r?\n/g, '\r\n');
const listing = '-rw-r--r-- 1 a b 12 Jan  2 2020 a.txt\r\ndrwxr-xr-x 1 a b 0 Jan  2 10:11 dir\r\n';

// The answer to a line, from the first pattern that fits. An answer may be a function of the match and the socket.
const dialogues = {
  21: ['220 ready\r\n', [
    [/^USER/i, '331 password?\r\n'],
    [/^PASS/i, '230 in\r\n'],
    [/^(EPSV|PASV)/i, ([, command], socket) => new Promise((resolve) => {
      const server = net.createServer().listen(0, '127.0.0.1', () => {
        const { port } = server.address();
        resolve(command === 'EPSV' ? `229 (|||${port}|)\r\n` : `227 (127,0,0,1,${port >> 8},${port & 255})\r\n`);
      });
      socket.transfer = new Promise((connected) => server.once('connection', connected));
    })],
    [/^(LIST|NLST|MLSD|RETR|STOR|APPE)/i, ([, command], socket) => {
      socket.transfer?.then((transfer) => {
        transfer.on('error', () => {}).on('close', () => socket.write('226 done\r\n')).resume();
        if (!/^[SA]/i.test(command)) transfer.end(command === 'RETR' ? data(pick(files)) : listing);
      });
      return '150 go on\r\n';
    }],
    [/^PWD/i, '257 "/"\r\n'],
    [/^SIZE/i, '213 12\r\n'],
    [/^MDTM/i, '213 20200102030405\r\n'],
    [/^FEAT/i, '211-\r\n MLST type*;size*;modify*;\r\n SIZE\r\n UTF8\r\n211 end\r\n'],
    [/^(RNFR|REST)/i, '350 go on\r\n'],
    [/^QUIT/i, '221 bye\r\n'],
    [/./, '200 ok\r\n'],
  ]],
  25: ['220 ready\r\n', [
    [/^EHLO/i, '250-here\r\n250-AUTH PLAIN LOGIN CRAM-MD5\r\n250-PIPELINING\r\n250-DSN\r\n250 SIZE 1000000\r\n'],
    [/^AUTH PLAIN/i, '235 in\r\n'],
    [/^AUTH/i, '334 VXNlcm5hbWU6\r\n'],
    [/^DATA/i, '354 go on\r\n'],
    [/^QUIT/i, '221 bye\r\n'],
    [/^[\w+/]+=*$/, '235 in\r\n'],
    [/^(MAIL|RCPT|RSET|NOOP|HELO|\.$)/i, '250 ok\r\n'],
  ]],
  110: ['+OK ready <1.2@here>\r\n', [
    [/^STAT/i, `+OK 5 ${5 * message.length}\r\n`],
    [/^(LIST|UIDL)$/i, '+OK\r\n1 500\r\n2 600\r\n3 700\r\n4 800\r\n5 900\r\n.\r\n'],
    [/^(LIST|UIDL) (.*)/i, ([, , id]) => `+OK ${id} 500\r\n`],
    [/^CAPA/i, '+OK\r\nUIDL\r\nTOP\r\nPIPELINING\r\nSASL PLAIN\r\n.\r\n'],
    [/^(RETR|TOP)/i, `+OK\r\n${message}\r\n.\r\n`],
    [/./, '+OK\r\n'],
  ]],
  143: ['* OK [CAPABILITY IMAP4rev1 IDLE SORT THREAD=REFERENCES QUOTA UIDPLUS MOVE] ready\r\n', [
    [/^(\w+) (SELECT|EXAMINE)/i, ([, id]) => `* 2 EXISTS\r\n* FLAGS (\\Seen \\Deleted)\r\n* OK [UIDVALIDITY 7] \r\n* OK [UIDNEXT 3] \r\n${id} OK [READ-WRITE] done\r\n`],
    [/^(\w+) (LIST|LSUB)/i, ([, id, command]) => `* ${command} (\\HasNoChildren) "/" INBOX\r\n* ${command} () "/" "a/b"\r\n${id} OK\r\n`],
    [/^(\w+) (UID )?(SEARCH|SORT)/i, ([, id, , command]) => `* ${command} 1 2\r\n${id} OK\r\n`],
    [/^(\w+) (UID )?FETCH.*(BODY|RFC822)/i, ([, id, , part]) => [1, 2].map((n) => `* ${n} FETCH (UID ${n} FLAGS (\\Seen) RFC822.SIZE ${message.length} ${part}[] {${message.length}}\r\n${message})\r\n`).join('') + `${id} OK\r\n`],
    [/^(\w+) (UID )?FETCH/i, ([, id]) => `* 1 FETCH (UID 1 FLAGS (\\Seen) RFC822.SIZE 3)\r\n${id} OK\r\n`],
    [/^(\w+) STATUS/i, ([, id]) => `* STATUS INBOX (MESSAGES 2 UIDNEXT 3)\r\n${id} OK\r\n`],
    [/^(\w+) (IDLE|AUTHENTICATE)/i, (match, socket) => { socket.waiting = match[1]; return '+ \r\n'; }],
    [/^(\w+) .*\{\d+\}$/, (match, socket) => { socket.waiting = match[1]; return '+ go on\r\n'; }],
    [/^(DONE|[\w+/]*=*)$/, (match, socket) => `${socket.waiting} OK\r\n`],
    [/^(\w+) \w/, ([, id]) => `${id} OK done\r\n`],
  ]],
};

function talk(port, socket) {
  const [greeting, answers] = dialogues[port];
  let unread = '';
  socket.literal = 0; // so many bytes are no commands
  socket.on('error', () => {}).on('data', async (bytes) => {
    unread += bytes.toString('latin1');
    for (let end; (end = unread.indexOf('\r\n', socket.literal)) >= 0;) {
      const line = unread.slice(socket.literal, end);
      unread = unread.slice(end + 2);
      socket.literal = Number(/\{(\d+)\}$/.exec(line)?.[1] || 0);
      if (socket.message && line !== '.') continue;
      socket.message = /^DATA$/i.test(line);
      const [pattern, answer] = answers.find(([fits]) => fits.test(line)) || [];
      if (pattern) socket.write(typeof answer === 'function' ? await answer(pattern.exec(line), socket) : answer, 'latin1');
    }
  }).write(greeting);
}

function answer(request, response) {
  const name = pick(files);
  response.statusCode = pick([200, 200, 200, 200, 201, 204, 301, 401, 404, 500]);
  response.setHeader('Content-Type', pick(['text/html; charset=utf-8', 'application/json', 'text/xml', 'multipart/mixed; boundary=x', 'x']));
  response.setHeader('Set-Cookie', ['a=b; Path=/; Expires=Thu, 01 Jan 2099 00:00:00 GMT', 'c="d;e"; domain=.127.0.0.1']);
  if (response.statusCode === 301) response.setHeader('Location', pick(['/', '//x/', '', 'https://localhost/']));
  if (response.statusCode === 401) response.setHeader('WWW-Authenticate', pick(['Basic realm="a"', 'Digest realm="a", nonce="b", qop="auth"', 'NTLM']));
  if (name.includes('gunzip')) response.setHeader('Content-Encoding', 'gzip');
  request.resume().on('end', () => response.end(data(name)));
}

const key = data('test/data/tls/peer.key');
const cert = data('test/data/tls/server.pem');
const servers = [
  ...Object.keys(dialogues).map((port) => [port, net.createServer((socket) => talk(port, socket))]),
  [80, http.createServer(answer)],
  [443, https.createServer({ key, cert }, answer)],
  [22, require('./call_ssh_peer')],
  [7, net.createServer((socket) => socket.on('error', () => {}).pipe(socket))],
];
Promise.all(servers.map(([port, server]) => new Promise((resolve) => server.listen(port, '127.0.0.1', resolve))))
  .then(() => process.send('ready'));
process.on('disconnect', () => process.exit()).on('uncaughtException', () => {});
