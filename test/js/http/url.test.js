'use strict';
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, must } = require('../../support');

test('Url shows the parts of a URL', () => {
  const url = new tolvane.Url();
  assert.deepStrictEqual([url.Port, url.Path, url.HostType], [80, '', 'ipv4']);
  must(url, 'ParseUrl', 'https://joe:secret@Shop.test/a b?x=1#top');
  const { Host, Port, Ssl, Login, Password, Path, Query, PathWithQueryParams, Frag } = url;
  assert.deepStrictEqual([Host, Port, Ssl, Login, Password], ['shop.test', 443, true, 'joe', 'secret']);
  assert.deepStrictEqual([Path, Query, PathWithQueryParams, Frag], ['/a%20b', 'x=1', '/a%20b?x=1', 'top']);
  for (const [text, type] of [['http://[::1]/', 'ipv6'], ['http://10.0.0.1/', 'ipv4'], ['http://a1/', 'dns']]) {
    must(url, 'ParseUrl', text);
    assert.strictEqual(url.HostType, type);
  }
  assert.strictEqual(url.ParseUrl('http:///x'), false);
  assert.deepStrictEqual([url.Host, url.Login], ['', '']);
});
