'use strict';
const assert = require('node:assert');
const test = require('node:test');
const { tolvane, must, playServer } = require('../../support');

test('Rss: a feed is built, written and read again', () => {
  const rss = new tolvane.Rss();
  rss.NewRss();
  const channel = must(rss, 'AddNewChannel');
  channel.SetString('title', 'Tea & more');
  channel.SetString('title', 'Tea & cakes'); // changes the one element
  channel.SetInt('ttl', 60);
  for (const title of ['one', 'two', 'three']) {
    const item = must(channel, 'AddNewItem');
    item.SetString('title', title);
    item.SetString('category', `about ${title}`);
    item.SetAttr('category', 'domain', 'x"y');
    item.SetDateStr('pubDate', 'Thu, 21 Mar 2019 10:15:00 +0200');
  }
  const copy = new tolvane.Rss();
  must(copy, 'LoadRssString', must(rss, 'ToXmlString'));
  assert.strictEqual(copy.NumChannels, 1);
  const read = must(copy, 'GetChannel', 0);
  assert.deepStrictEqual([read.GetString('title'), read.GetInt('ttl'), read.NumItems, read.GetCount('title')], ['Tea & cakes', 60, 3, 1]);
  const item = must(read, 'GetItem', 1);
  assert.strictEqual(item.MGetString('category', 0), 'about two');
  assert.strictEqual(item.GetAttr('category', 'domain'), 'x"y');
  assert.strictEqual(Date.parse(item.GetDateStr('pubDate')), Date.UTC(2019, 2, 21, 8, 15));
  assert.deepStrictEqual([item.GetString('none'), item.GetInt('none'), item.GetDateStr('title')], ['', 0, '']);
  assert.strictEqual(item.MGetString('category', 1), null);
  assert.strictEqual(read.GetItem(3), null);
  read.Remove('item');
  assert.strictEqual(read.NumItems, 0);
});

test('Atom: elements of every kind come back as they went in', () => {
  const feed = new tolvane.Atom();
  feed.NewFeed();
  assert.deepStrictEqual([feed.AddElement('title', 'a < b'), feed.AddElement('title', 'second')], [0, 1]);
  assert.strictEqual(feed.AddElementHtml('summary', '<b>bold</b> &amp; more'), 0);
  assert.strictEqual(feed.AddElementXHtml('content', '<div><p>text</p></div>'), 0);
  assert.strictEqual(feed.AddElementXHtml('content', 'no markup'), -1);
  assert.strictEqual(feed.AddElementDateStr('updated', 'Thu, 21 Mar 2019 10:15:00 +0200'), 0);
  feed.AddLink('self', 'http://a.test/?a=1&b=2', '', '');
  feed.AddPerson('author', 'Zoë', '', 'zoe@a.test');
  assert.strictEqual(feed.GetElement('title', 0), 'a < b');
  assert.strictEqual(feed.GetElement('summary', 0), '<b>bold</b> &amp; more');
  assert.strictEqual(feed.GetElementAttr('summary', 0, 'type'), 'html');
  assert.strictEqual(feed.GetElement('content', 0), '<div><p>text</p></div>');
  assert.strictEqual(feed.GetElement('updated', 0), '2019-03-21T08:15:00Z');
  assert.strictEqual(feed.GetElementDt('updated', 0).GetAsUnixTime64(false), Date.UTC(2019, 2, 21, 8, 15) / 1000);
  assert.strictEqual(feed.GetLinkHref('self'), 'http://a.test/?a=1&b=2');
  assert.deepStrictEqual([feed.GetPersonInfo('author', 0, 'name'), feed.GetPersonInfo('author', 0, 'uri')], ['Zoë', null]);

  feed.UpdateElement('content', 0, 'plain');
  assert.deepStrictEqual([feed.GetElement('content', 0), feed.GetElementAttr('content', 0, 'type')], ['plain', null]);
  feed.UpdateElement('rights', 1, 'not made');
  assert.strictEqual(feed.HasElement('rights'), false);
  feed.UpdateElement('rights', 0, 'made');
  assert.strictEqual(feed.GetElementCount('rights'), 1);

  feed.AddEntry('<entry><title>first</title></entry>');
  feed.AddEntry('no entry');
  assert.strictEqual(feed.NumEntries, 1);
  feed.GetEntry(0).UpdateElement('title', 0, 'changed'); // in the feed's own document
  assert.match(feed.ToXmlString(), /<title>changed<\/title>/);
  assert.strictEqual(feed.GetEntry(1), null);
  feed.DeleteElement('title', 0);
  assert.strictEqual(feed.GetElement('title', 0), 'second');

  // A link without "rel" leads to the page itself.
  must(feed, 'LoadXml', '<feed><link rel="self" href="/feed"/><link href="/"/><entry><link href="/1"/></entry></feed>');
  assert.deepStrictEqual([feed, feed.GetEntry(0)].map((at) => at.GetLinkHref('alternate')), ['/', '/1']);
});

test('feeds are read as people see them, and written for all readers', () => {
  // Of HTML in a feed only the outer layer goes. In CDATA there is none.
  const texts = { 'It&#8217;s caf&eacute; &amp; &#x1F600;': 'It’s café & 😀', '&lt;p&gt;a&amp;nbsp;b': '<p>a&nbsp;b', '<![CDATA[<i>&#233;</i>]]>': '<i>&#233;</i>' };
  for (const [written, read] of Object.entries(texts)) {
    const xml = (name) => `<?xml version="1.0" encoding="ISO-8859-1"?><${name}><title x="&#8217;">${written}</title><author><name>Zo&#235;</name></author></${name}>`;
    const rss = new tolvane.Rss(), atom = new tolvane.Atom();
    must(rss, 'LoadRssString', xml('channel'));
    must(atom, 'LoadXml', xml('feed'));
    assert.deepStrictEqual([rss.GetString('title'), rss.MGetString('title', 0), atom.GetElement('title', 0)], Array(3).fill(read));
    assert.deepStrictEqual([rss.GetAttr('title', 'x'), rss.MGetAttr('title', 0, 'x'), atom.GetElementAttr('title', 0, 'x')], Array(3).fill('’'));
    assert.strictEqual(atom.GetPersonInfo('author', 0, 'name'), 'Zoë');
    // A script writes the text as UTF-8.
    for (const feed of [rss, atom]) assert.match(must(feed, 'ToXmlString'), /^<\?xml version="1.0" encoding="utf-8"\?>/);
  }
});

test('XHTML keeps all its text', () => {
  const feed = new tolvane.Atom();
  feed.NewFeed();
  for (const [xhtml, type] of [['<div><p>a</p><br/><p>b</p></div>', 'application/xhtml+xml'], ['<p>H<sub>2</sub>O</p>', 'html'], ['a <b>b</b> c', 'html'], ['<p>a</p><p>b</p>', 'html']]) {
    const index = feed.AddElementXHtml('content', xhtml);
    assert.deepStrictEqual([feed.GetElement('content', index), feed.GetElementAttr('content', index, 'type')], [xhtml, type]);
    feed.UpdateElementXHtml('rights', 0, xhtml);
    assert.deepStrictEqual([feed.GetElement('rights', 0), feed.GetElementAttr('rights', 0, 'type')], [xhtml, type]);
  }
  // In the feeds of others, too.
  const foreign = (xhtml) => `<entry><title type="text">t</title><content type="xhtml" xml:lang="en">${xhtml}</content><summary type='xhtml'><p>s</p></summary></entry>`;
  for (const xhtml of ['one <b>two</b> three', '<div>a &amp; b<br/>c</div>', '<div><p>fits</p></div>']) {
    must(feed, 'LoadXml', foreign(xhtml));
    assert.deepStrictEqual(['title', 'content', 'summary'].map((tag) => feed.GetElement(tag, 0)), ['t', xhtml, '<p>s</p>']);
  }
});

test('feeds are fetched; a page that is no feed leaves the document, a failure of Atom empties it', async (t) => {
  const answer = (status, body) => [/^GET [^]*?\r\n\r\n/, `HTTP/1.1 ${status}\r\nContent-Length: ${body.length}\r\nConnection: close\r\n\r\n${body}`];
  const peer = await playServer(t, answer('200 OK', '<rss version="2.0"><channel><title>News</title></channel></rss>'),
    answer('200 OK', 'sorry'), answer('200 OK', '<feed><entry/><entry/></feed>'), answer('404 Not Found', '<feed/>'));
  const url = `http://127.0.0.1:${peer.port}/feed.xml`;
  const rss = new tolvane.Rss();
  for (const isFeed of [true, false]) {
    assert.strictEqual(rss.DownloadRss(url), isFeed);
    assert.strictEqual(rss.GetChannel(0).GetString('title'), 'News');
  }
  const atom = new tolvane.Atom();
  must(atom, 'DownloadAtom', url);
  assert.strictEqual(atom.NumEntries, 2);
  assert.strictEqual(atom.DownloadAtom(url), false);
  assert.strictEqual(atom.NumEntries, 0);
});
