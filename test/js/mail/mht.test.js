'use strict';
// A site in another process, whose log tells who has asked for what.
const assert = require('node:assert');
const fs = require('node:fs');
const { before, test } = require('node:test');
const { tolvane, scratch, must, freePort, serve } = require('../../support');

const dir = scratch();
const port = freePort();
const site = `http://127.0.0.1:${port}`, stranger = `http://localhost:${port}`;
const gif = Buffer.from('R0lGODlhAQABAIAAAP8AAAAAACH5BAAAAAAALAAAAAABAAEAAAICRAEAOw==', 'base64');

const pages = {
  '/a/page.html': ['text/html', `<!DOCTYPE html><HTML><HEAD><TITLE>t</TITLE><link rel=stylesheet href="css/a.css?v=1&amp;w=2" media=Screen>
    <link rel=stylesheet href=/no.css media=print><script src=/x.js></script><style>p { background: url(p.gif) }</style></HEAD>
    <body onload="f()"><IMG src="b.gif?x=a-b&amp;y=2"><img src='/c d.gif'><img src="b.gif?x=a-b&y=2"><img src=data:,x>
    <img src=file:///etc/passwd><iframe src="file:///etc/passwd"></iframe><a href=../up.html>u</a><a href="tel:1">t</a>
    <iframe src=frame.html></iframe><noscript>n</noscript><!-- <img src=no.gif> --></body></HTML>`],
  '/a/css/a.css?v=1&w=2': ['text/css', '@import "b.css" print;\nq { background-image:url(i.gif); cursor:url(k.cur) } </style><script>'],
  '/a/css/b.css': ['text/css', 'b { background: url(file:///etc/passwd) } @import url(a.css?v=1&w=2);'],
  '/a/frame.html': ['text/html', '<img src=/c%20d.gif><img src=f.gif>'],
  '/x.js': ['text/javascript', 'a\nb'],
  '/moved': '/a/frame.html',
  '/secret/page.html': ['text/html', `<img src=i.gif><img src=${stranger}/secret/s.gif><img src="http://joe:own@localhost:${port}/secret/o.gif">`],
  '/latin.html': ['text/html; charset=iso-8859-1', Buffer.from('<title>a</title>Gr\xfc\xdfe', 'latin1')],
  '/both.html': ['text/html; charset=iso-8859-1', Buffer.from('<meta charset=utf-8>Gr\xfc\xdfe', 'latin1')],
  '/wide.html': ['text/html', Buffer.from('\ufeff<title>a</title>Grüße', 'utf16le')],
  '/again.html': ['text/html', '<META HTTP-EQUIV="Refresh" CONTENT="0.1">'],
  '/bom.html': ['text/html', Buffer.from('\ufeffGrüße')],
};
let server;
before(async () => {
  server = await serve(null, [process.execPath, '-e', `
    const pages = ${JSON.stringify(pages)}, gif = Buffer.from('${gif.toString('base64')}', 'base64');
    require('http').createServer((q, r) => {
      console.log(q.headers.host.split(':')[0], q.url, q.headers.authorization?.match(/username="\\w+"/)?.[0] ?? '');
      if (q.url.startsWith('/secret/') && !q.headers.authorization) {
        return r.writeHead(401, { 'www-authenticate': 'Digest realm="r", nonce="' + Math.random() + '", qop="auth"' }).end();
      }
      const month = q.url.match(/^\\/month(\\d+)/)?.[1];
      if (month) return r.end('<iframe src=/month' + (+month + 1) + '></iframe>');
      const page = q.url.endsWith('.gif') || q.url.includes('.gif?') ? ['', gif] : pages[q.url];
      if (typeof page === 'string') return r.writeHead(302, { location: page }).end();
      r.writeHead(page ? 200 : 404, page ? { 'content-type': page[0] } : {});
      r.end(page && (page[1].data ? Buffer.from(page[1].data) : page[1]));
    }).listen(${port}, '127.0.0.1')`], { port });
});

function read(message) {
  const mime = new tolvane.Mime();
  must(mime, 'LoadMime', message);
  const parts = Array.from({ length: mime.NumParts }, (_, i) => mime.GetPart(i));
  return { mime, parts, page: (parts[0] ?? mime).GetBodyDecoded() };
}
// What was asked for since the last call.
let seen = 0;
function requests() {
  const lines = server.log().trim().split('\n');
  return lines.slice(seen, (seen = lines.length)).map((line) => line.replace('127.0.0.1 ', '').trim());
}
const place = (part) => part.GetHeaderField('Content-Location').replace(site, '');

test('a web page is saved with what it shows, and with nothing of this machine', () => {
  const mht = new tolvane.Mht();
  const { mime, parts, page } = read(must(mht, 'GetMHT', `${site}/a/page.html#top`));
  assert.deepStrictEqual(parts.map((part) => [part.ContentType, part.Encoding, place(part)]), [
    ['text/html', 'quoted-printable', '/a/page.html'],
    ['image/gif', 'base64', '/a/css/i.gif'],
    ['application/octet-stream', 'quoted-printable', '/x.js'],
    ['image/gif', 'base64', '/a/p.gif'],
    ['image/gif', 'base64', '/a/b.gif?x=a-b&y=2'],
    ['image/gif', 'base64', '/c d.gif'],
    ['image/gif', 'base64', '/c%20d.gif'],
    ['image/gif', 'base64', '/a/f.gif'],
    ['text/html', 'quoted-printable', '/a/frame.html'],
  ]);
  assert.deepStrictEqual(parts[4].GetBodyBinary(), gif);
  assert.strictEqual(mime.GetHeaderField('Date'), null);
  assert.deepStrictEqual(requests(), ['/a/page.html', '/a/css/a.css?v=1&w=2', '/a/css/b.css', '/a/css/i.gif', '/x.js', '/a/p.gif',
    '/a/b.gif?x=a-b&y=2', '/c%20d.gif', '/a/frame.html', '/c%20d.gif', '/a/f.gif']);
  for (const text of [
    '<style type="text/css" media="screen">', '@media print {', `background-image:url("${site}/a/css/i.gif")`, `cursor:url("${site}/a/css/k.cur")`,
    `src="${site}/a/b.gif?x=a-b&amp;y=2"`, `<iframe src="${site}/a/frame.html">`, `href="${site}/up.html"`, '<a href="tel:1">', 'onload="f()"',
    '<img src=data:,x>', '<img src=file:///etc/passwd>', '<!-- <img src=no.gif> -->',
  ]) assert.ok(page.includes(text), `${text} in\n${page}`);
  assert.ok(!/<link|@import/.test(page), page);
});

test('the login goes to the host of the page only, and the one in an address to that address', () => {
  const mht = Object.assign(new tolvane.Mht(), { WebSiteLogin: 'ann', WebSitePassword: 'secret' });
  const { parts } = read(must(mht, 'GetMHT', `${site}/secret/page.html`));
  assert.strictEqual(parts.length, 3);
  assert.deepStrictEqual(requests(), ['/secret/page.html', '/secret/page.html username="ann"', '/secret/i.gif', '/secret/i.gif username="ann"',
    'localhost /secret/s.gif', 'localhost /secret/o.gif', 'localhost /secret/o.gif username="joe"']);
  assert.deepStrictEqual([mht.WebSiteLogin, mht.WebSitePassword], ['ann', 'secret']);
  const archive = must(mht, 'GetMHT', `${site.replace('//', '//bob:word@')}/secret/page.html`);
  assert.ok(requests().includes('/secret/i.gif username="bob"'));
  assert.doesNotMatch(archive, /word@/);
  assert.strictEqual(mht.GetMHT(`${stranger}/no`), null);
  must(mht, 'GetMHT', `${site}/again.html`); // some pages are only ready at the second time
  assert.deepStrictEqual(requests(), ['localhost /no', '/again.html', '/again.html']);
});

test('letters survive, whatever names their charset', () => {
  const mht = new tolvane.Mht();
  for (const [url, charset] of [['latin', 'iso-8859-1'], ['both', 'utf-8'], ['wide', 'utf-8'], ['bom', 'utf-8']]) {
    const { mime, page } = read(must(mht, 'GetMHT', `${site}/${url}.html`));
    assert.match(page, /Grüße$/, url);
    assert.deepStrictEqual([mime.ContentType, mime.Charset], ['text/html', charset], url);
  }
  for (const [meta, charset] of [['', 'utf-8'], ['<meta charset="windows-1252">', 'windows-1252'], ['<meta charset=iso-8859-5>', 'utf-8']]) {
    const { mime, page } = read(must(mht, 'HtmlToMHT', `${meta}Grüße`));
    assert.match(page, /Grüße/);
    assert.strictEqual(mime.Charset, charset);
  }
});

test('frames that never end are followed for a while', () => {
  const { parts } = read(must(new tolvane.Mht(), 'GetMHT', `${site}/month1`));
  assert.strictEqual(parts.length, 11);
  requests();
});

test('mail has no scripts, and text about them stays', () => {
  const mht = Object.assign(new tolvane.Mht(), { BaseUrl: 'http://a.test/b?c' });
  const rows = [
    ['<a href="#">x</a>', '<a href="http://a.test/b/">x</a>'],
    ['<a href=" javascript:f()">x</a><a href=mailto:j@a.test>', '<a href="http://a.test/b/">x</a><a href=mailto:j@a.test>'],
    ['<p onClick = "a>b" title=x ONLOAD=f() ontoggle=f()>onclick=1 is text', '<p title="x">onclick=1 is text'],
    ['a<script>if (a<b) "</p>"</script>b<SCRIPT src=x></SCRIPT >c', 'abc'],
    ['a<iframe src=x>y</iframe>b<!-- c --><!--[if IE]><b onclick=x><![endif]-->', 'ab<!--[if IE]><b><![endif]-->'],
    ['<noscript>a</noscript><img><FRAME>', 'a'],
    ['<style>p { background: url(x.gif) }</style>', '<style>p { background: url(x.gif) }</style>'],
    ['<a title="<img>" name=\'"\'>', '<a title="<img>" name=\'"\'>'],
  ];
  const { mime, page } = read(must(mht, 'HtmlToEML', rows.map(([html]) => html).join('\n|')));
  const body = page.slice(page.indexOf('<body>') + 6, page.indexOf('</body>'));
  assert.deepStrictEqual(body.split('\r\n|'), rows.map(([, expected]) => expected));
  assert.match(page, /^<!DOCTYPE HTML PUBLIC/);
  assert.strictEqual(mime.GetHeaderField('X-Unsent'), '1');
  assert.ok(Date.parse(mime.GetHeaderField('Date')) > 0);
});

test('a local page comes with its files', () => {
  dir('web/page.html', `<img src="a%20b.gif"><img src=gone.gif><link rel=stylesheet href=css/s.css><iframe src=sub/f.html></iframe>
    <!--#include file="part.inc"--><a href=x.html>x</a>`);
  dir('web/part.inc', 'included<!--#include file="part.inc"-->');
  dir('web/css/s.css', 'p { background: url(../img/c.gif) }');
  dir('web/sub/f.html', '<img src="a b.gif">');
  for (const name of ['a b.gif', 'img/c.gif', 'sub/a b.gif']) dir(`web/${name}`, gif);
  const mht = Object.assign(new tolvane.Mht(), { UseCids: true, BaseUrl: 'http://a.test' });
  for (const start of ['', 'file://']) {
    const { parts, page } = read(must(mht, 'GetMHT', start + dir('web/page.html')));
    assert.deepStrictEqual(parts.map((part) => part.GetHeaderField('Content-Location')), [null, null, null, null, 'sub/f.html']);
    const ids = parts.slice(1, 4).map((part) => `cid:${part.GetHeaderField('Content-ID').slice(1, -1)}`);
    assert.ok(page.includes(ids[0]) && page.includes(ids[1]) && parts[4].GetBodyDecoded().includes(ids[2]), page);
    assert.match(page, /src="gone.gif"[^]*included<a href="http:\/\/a.test\/x.html">/);
  }
  mht.EmbedImages = false;
  assert.match(read(must(mht, 'GetMHT', dir('web/page.html'))).page, /src="a%20b.gif"/);
});

test('what the script chooses', () => {
  const mht = new tolvane.Mht();
  const html = `<head></head><img src="${site}/1.gif"><img src="${site}/2.gif">`;
  const partsOf = () => read(must(mht, 'HtmlToMHT', html)).parts;
  assert.match(partsOf()[1].GetHeaderField('Content-Disposition'), /^inline; filename="?1.gif"?$/);
  mht.UseFilename = false;
  assert.strictEqual(partsOf()[1].GetHeaderField('Content-Disposition'), 'inline');
  mht.ExcludeImagesMatching('*/1.*');
  mht.AddExternalStyleSheet(`${site}/a/css/b.css`);
  assert.deepStrictEqual(partsOf().slice(1).map(place), ['/a/css/i.gif', '/2.gif']);
  assert.match(partsOf()[0].GetBodyDecoded(), /<style type="text\/css">[^]*<\/head>/);
  mht.EmbedLocalOnly = true;
  assert.strictEqual(partsOf().length, 0);
  mht.RestoreDefaults();
  assert.strictEqual(partsOf().length, 3);
  Object.assign(mht, { Proxy: 'http://proxy.test:8080', ReadTimeout: 7, BaseUrl: ' http://a.test/x#y?z ', NtlmAuth: true });
  assert.deepStrictEqual([mht.Proxy, mht.ReadTimeout, mht.BaseUrl, mht.NtlmAuth], ['http://proxy.test:8080', 7, 'http://a.test/x', true]);
  requests();
});

test('archives go into files and Zip archives, and come back as files', async () => {
  const mht = new tolvane.Mht();
  const url = `${site}/a/frame.html`;
  assert.strictEqual(mht.GetAndSaveMHT(url, dir('a?.mht')), false);
  must(mht, 'GetAndSaveMHT', url, dir('a.mht'));
  const task = mht.GetAndZipEMLAsync(url, 'a.eml', dir('a.zip'));
  await new Promise((resolve) => assert.ok(task.Run(resolve)));
  assert.ok(task.GetResultBool(), task.ResultErrorText);
  must(mht, 'GetAndZipMHT', url, 'b.mht', dir('a.zip'));
  const zip = new tolvane.Zip();
  must(zip, 'OpenZip', dir('a.zip'));
  assert.strictEqual(zip.NumEntries, 2);
  const broken = dir('broken.zip', 'no archive');
  assert.strictEqual(mht.GetAndZipMHT(url, 'b.mht', broken), false);
  assert.strictEqual(fs.readFileSync(broken, 'latin1'), 'no archive');

  must(mht, 'UnpackMHT', dir('a.mht'), dir('out'), 'p.html', 'parts');
  must(mht, 'UnpackMHTString', fs.readFileSync(dir('a.mht'), 'utf8'), dir('out2'), 'p.html', '');
  assert.deepStrictEqual(fs.readFileSync(dir('out/parts/f.gif')), gif);
  assert.match(fs.readFileSync(dir('out2/p.html'), 'utf8'), /src="html_parts\/f.gif"/);
  assert.strictEqual(mht.UnpackMHT(dir('a.mht'), dir('out'), '', 'parts'), false);
  const folded = 'Content-Type: multipart/related; boundary=b\r\n\r\n--b\r\nContent-Type: text/html\r\n\r\n<img src="http://a.test/long/f.gif">\r\n' +
    '--b\r\nContent-Type: image/gif\r\nContent-Location: http://a.test/long\r\n\t/f.gif\r\n\r\nGIF\r\n--b--';
  must(mht, 'UnpackMHTString', folded, dir('folded'), 'p.html', 'parts');
  assert.match(fs.readFileSync(dir('folded/p.html'), 'utf8'), /src="parts\/f.gif"/);
  for (const useCids of [false, true]) {
    mht.UseCids = useCids;
    must(mht, 'UnpackMHTString', must(mht, 'GetMHT', `${site}/a/page.html`), dir('out3'), 'p.html', 'my parts');
    assert.match(fs.readFileSync(dir('out3/p.html'), 'utf8'), /background: url\("my%20parts\/p.gif"\)[^]*src="my%20parts\/frame.html"/);
    assert.match(fs.readFileSync(dir('out3/my parts/frame.html'), 'utf8'), /src="f.gif"/); // it lies beside the picture
  }
});

// Each of these would take hours if any step were quadratic.
test('hostile pages and archives get an answer', () => {
  dir('hostile.css', '</'.repeat(2e6));
  const page = dir('hostile.html', `<html><head><link rel=stylesheet href=hostile.css><style>${'@import a '.repeat(2e5)}{}</style></head>
    <body><img src="a?${'&amp;'.repeat(1e6)}"></body></html>`);
  must(new tolvane.Mht(), 'GetMHT', page);
  for (const piece of ['src=', 'cid:', 'url(']) {
    must(new tolvane.Mht(), 'UnpackMHTString', `Content-Type: text/html\r\n\r\n<html>${piece.repeat(5e5)}`, dir('hostile'), 'a.html', 'parts');
  }
});
