'use strict';
// The server of http.test.js: node node_server.js PORT. What it does stands in the URL; else it tells what it got.
const http = require('node:http');
const zlib = require('node:zlib');

const file = Buffer.from(Array.from({ length: 50000 }, (_, i) => `line ${i}\n`).join(''));

const big = Buffer.alloc(4e7, file.subarray(0, 99991));

const text = 'HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Type: text/plain\r\n';
const whole = {
  counted: `${text}Content-Length: 14\r\n\r\nthe whole text`,
  chunked: `${text}Transfer-Encoding: chunked\r\n\r\n9\r\nthe whole\r\n5\r\n text\r\n0\r\n\r\n`,
};

const answers = {
  status: (req, res, code) => res.writeHead(code, { 'Content-Type': 'text/plain' }).end(`page ${code}`),
  to: (req, res, target) => res.writeHead(302, { Location: decodeURIComponent(target) }).end(),
  text: (req, res, charset) => res.writeHead(200, { 'Content-Type': `text/plain${charset && `; charset=${charset}`}` }).end(Buffer.from('Gr\xFC\xDFe', 'latin1')),
  utf16: (req, res, order) => res.writeHead(200, { 'Content-Type': 'text/plain' }).end(order === 'be' ? Buffer.from('\uFEFFGrüße', 'utf16le').swap16() : Buffer.from('\uFEFFGrüße', 'utf16le')),
  utf8: (req, res, damage = '') => res.writeHead(200, { 'Content-Type': 'text/plain' }).end(Buffer.concat([Buffer.from('Grüße'), Buffer.from(damage, 'hex')])),
  typed: (req, res, type) => res.writeHead(200, { 'Content-Type': decodeURIComponent(type) }).end(Buffer.from('<?xml version="1.0" encoding="iso-8859-1"?><a>\xFC</a>', 'latin1')),
  kana: (req, res) => res.writeHead(200, { 'Content-Type': 'text/xml' }).end('<?xml version="1.0" encoding="iso-2022-jp"?><a>\x1B$B$"\x1B(B</a>'),
  big: (req, res, how) => res.writeHead(200, { 'Content-Type': 'text/plain', ...(how === 'chunked' ? {} : { 'Content-Length': big.length }) }).end(big),
  deflate: (req, res) => res.writeHead(200, { 'Content-Encoding': 'deflate' }).end(zlib.deflateSync(file)),
  gzip: (req, res) => res.writeHead(200, { 'Content-Encoding': 'gzip' }).end(zlib.gzipSync(file)),
  drop: (req, res) => res.writeHead(200, { 'Content-Length': 0 }).end(),
  image: (req, res) => res.writeHead(200, { 'Content-Type': 'image/png' }).end('\x89PNG'),
  // Two cookies, one of them for a domain, and a value that the next request shows.
  cookies: (req, res) => res.writeHead(200, { 'Set-Cookie': ['sid=a1; Path=/; SameSite=Lax', 'gone=; Path=/x; Expires=Thu, 01 Jan 2015 00:00:00 GMT'] }).end(),
  cut: ({ socket }, res, how) => socket.end(whole[how.split('-')[0]].slice(0, how.split('-')[1])),
  // A file that can be had in parts. Without "Range" its answer breaks off in the middle, if the URL says so.
  file(req, res, how) {
    const from = Number(req.headers.range?.match(/^bytes=(\d+)-$/)[1] ?? 0);
    res.setHeader('ETag', how === 'newer' ? '"2"' : '"1"');
    if (how === 'newer' && req.headers['if-range'] !== '"2"') return res.end('newer');
    if (from && how !== 'whole') {
      res.writeHead(206, { 'Content-Range': `bytes ${from}-${file.length - 1}/${file.length}`, 'Content-Length': file.length - from });
      return res.end(file.subarray(from));
    }
    res.writeHead(200, { 'Content-Length': file.length });
    if (how !== 'broken') return res.end(file);
    res.write(file.subarray(0, 100000), () => setTimeout(() => res.destroy(), 20));
  },
  random: (req, res, control, vary, age) => res.writeHead(200, { 'Content-Type': 'text/plain', 'Set-Cookie': 'session=1', ...(control && { 'Cache-Control': control }), ...(vary && { Vary: vary.split(';') }), ...(age && { Age: age }) }).end(`${Math.random()}`),
  async slow(req, res, ms) {
    await new Promise((resolve) => setTimeout(resolve, ms));
    res.end('slow');
  },
  // A head that comes byte by byte and never ends.
  drip(req, { socket }) {
    socket.write('HTTP/1.1 200 OK\r\nA: ');
    const timer = setInterval(() => socket.write('x'), 5);
    socket.on('error', () => {}).on('close', () => clearInterval(timer));
  },
};

module.exports = { file, big, whole };
if (require.main !== module) return;
http.createServer(async (req, res) => {
  const body = Buffer.concat(await req.toArray()).toString('latin1');
  const [, name, ...args] = req.url.split('/');
  if (Object.hasOwn(answers, name)) return answers[name](req, res, ...args);
  res.setHeader('Content-Type', 'application/json');
  res.end(JSON.stringify({ verb: req.method, url: req.url, headers: req.headers, body }));
}).listen(process.argv[2], '127.0.0.1');
