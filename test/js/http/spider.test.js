'use strict';
const assert = require('node:assert');
const http = require('node:http');
const { before, test } = require('node:test');
const { tolvane, must, freePort, serve } = require('../../support');

const port = freePort();
const site = `http://127.0.0.1:${port}`;
const pages = {
  '/': `<title>Start &amp; caf&#233;</title><meta name="description" content="all of it"><a href="/a?x=1&amp;y=2">a</a> <a\n data-href="/no" title="a > b" href='b.html#top'>b</a>
    <A HREF="b.html">again</A> <a href="HTTP://127.0.0.1:${port}/b.html">once more</a> <a href="http://other.test/x">away</a> <a href="http://other.test/?from=127.0.0.1/">away</a>
    <a href="mailto:joe@a.test">m</a> <a href="tel:1">t</a> <a href="/manual.PDF">p</a> <a href="/archive.zip/index">i</a> <a href="#top">t</a>
    <a href="/private/c">no</a> <!-- <a href="/old">old</a> --> <!-- no end`,
  '/a?x=1&y=2': '<a href="/">back</a><a href="/a?x=1&#038;y=2">this</a><a href="/\n\td">d</a>',
  '/b.html': 'no links',
  '/robots.txt': 'User-agent: *\nDisallow: /hidden\nAllow: /hidden/not',
  '/folder/': '<a href="x">x</a><a href="/hidden/y">y</a><a href="/hidden/not">z</a>',
  '/secret/1': '<a href="2">x</a>',
  '/secret/2': 'no links',
  '/based': '<base target="x"><base href="/else/"><a href="x">x</a>',
};
before(() => serve(null, [process.execPath, '-e', `
  const pages = ${JSON.stringify(pages)};
  require('http').createServer((q, r) => {
    if (q.url === '/archive.zip/index') return r.writeHead(302, { location: 'http://127.0.0.1:${port}/b.html' }).end();
    if (q.url.startsWith('/secret') && !/username="joe"/.test(q.headers.authorization)) {
      return r.writeHead(401, { 'www-authenticate': 'Digest realm="r", nonce="n"' }).end();
    }
    if (q.url === '/moved') return r.writeHead(302, { location: '/folder/' }).end();
    r.writeHead(pages[q.url] ? 200 : 404, { 'content-type': 'text/html', 'last-modified': 'Thu, 21 Mar 2019 10:15:00 GMT' });
    r.end(pages[q.url]);
  }).listen(${port}, '127.0.0.1')`], { port }));

const list = (spider, count, get) => Array.from({ length: spider[count] }, (_, i) => spider[get](i).replace(site, ''));

test('a crawl goes through the pages of its domain, once each', () => {
  const spider = Object.assign(new tolvane.Spider(), { VerboseLogging: true });
  spider.AddAvoidPattern('*/private/*');
  spider.Initialize(`${site}/`);
  assert.strictEqual(spider.Domain, '127.0.0.1');
  assert.ok(spider.CrawlNext(), spider.LastErrorText);
  assert.match(spider.LastErrorText, /Excluded by avoid pattern\.\s+url: \/private\/c\s/);
  assert.deepStrictEqual([spider.LastHtmlTitle, spider.LastHtmlDescription, spider.LastUrl, spider.LastModDateStr],
    ['Start & café', 'all of it', `${site}/`, 'Thu, 21 Mar 2019 10:15:00 GMT']);
  assert.deepStrictEqual(list(spider, 'NumUnspidered', 'GetUnspideredUrl'), ['/a?x=1&y=2', '/b.html', '/archive.zip/index']);
  assert.deepStrictEqual(list(spider, 'NumOutboundLinks', 'GetOutboundLink'), ['http://other.test/x', 'http://other.test/?from=127.0.0.1/']);
  let pages = 1;
  while (spider.CrawlNext()) pages++;
  assert.match(spider.LastErrorText, /No unspidered URLs remaining/);
  assert.strictEqual(pages, 4);
  assert.deepStrictEqual(list(spider, 'NumFailed', 'GetFailedUrl'), ['/d']);
  assert.strictEqual(spider.GetUnspideredUrl(0), null);

  spider.AddUnspidered('http://other.test/');
  assert.strictEqual(spider.NumUnspidered, 0);
  assert.match(spider.LastErrorText, /leads out of the domain/);
  spider.Initialize(`127.0.0.1:${port}`);
  spider.AddUnspidered(`${site}/b.html`);
  assert.strictEqual(spider.NumUnspidered, 1);
});

test('links are resolved where the page is, and robots.txt is that of the site', () => {
  const spider = new tolvane.Spider();
  for (const [page, links] of [['/moved', ['/folder/x', '/hidden/not']], ['/based', ['/else/x']]]) {
    spider.Initialize(site + page);
    assert.ok(spider.CrawlNext(), spider.LastErrorText);
    assert.deepStrictEqual(list(spider, 'NumUnspidered', 'GetUnspideredUrl'), links);
  }
  spider.Initialize('http://site.test/');
  for (const url of ['http://mysite.test/', 'http://site.test.evil.test/', 'http://www.site.test/']) spider.AddUnspidered(url);
  assert.strictEqual(spider.NumUnspidered, 2);
});

test('a page whose fetching is stopped stays in the queue', async (t) => {
  let tell;
  const asked = new Promise((resolve) => { tell = resolve; });
  const server = http.createServer((request, response) => {
    if (request.url !== '/slow') response.writeHead(404).end();
    else if (tell) tell = tell(); // and no answer
    else response.end('page');
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close().closeAllConnections());
  const spider = new tolvane.Spider();
  spider.Initialize(`http://127.0.0.1:${server.address().port}/slow`);
  const crawl = spider.CrawlNextAsync();
  const ended = new Promise((resolve) => crawl.Run(resolve));
  await asked;
  crawl.Cancel();
  await ended;
  assert.deepStrictEqual([crawl.TaskSuccess, spider.NumFailed, spider.NumUnspidered], [false, 0, 1]);
  await new Promise((resolve) => spider.CrawlNextAsync().Run(resolve));
  assert.strictEqual(spider.LastHtml, 'page');
  spider.Initialize('http://other.test/');
  assert.deepStrictEqual([spider.RecrawlLast(), spider.NumUnspidered], [false, 1]);
});

test('the login of the first URL is for its whole site', () => {
  const spider = new tolvane.Spider();
  spider.Initialize(`${site.replace('//', '//joe:pw@')}/secret/1`);
  must(spider, 'CrawlNext');
  must(spider, 'CrawlNext');
  assert.strictEqual(spider.LastUrl, `${site}/secret/2`);
});

test('names of hosts', () => {
  const spider = new tolvane.Spider();
  assert.strictEqual(must(spider, 'GetUrlDomain', 'http://www.a.co.uk/x'), 'www.a.co.uk');
  assert.strictEqual(must(spider, 'GetBaseDomain', 'www.ox.ac.uk'), 'ox.ac.uk');
});
