'use strict';
// The S3 methods of Http. The server plays the proxy, and so gets the requests for every host.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const aws4 = require('aws4');
const { tolvane, scratch, must, freePort, serve } = require('../../support');

const dir = scratch();
const keys = { AwsAccessKey: 'S3RVER', AwsSecretKey: 'S3RVER', S3Ssl: false };
const throughProxy = (port, settings) => Object.assign(new tolvane.Http(), { ...keys, ProxyDomain: '127.0.0.1', ProxyPort: port, ...settings });

test('buckets and objects come and go', async (t) => {
  const port = freePort();
  const program = `${__dirname}/../../../node_modules/.bin/s3rver`;
  await serve(t, [process.execPath, program, '-d', dir('s3'), '-a', '127.0.0.1', '-p', port, '--allow-mismatched-signatures'], { port });
  for (const AwsSignatureVersion of [4, 2]) {
    const http = throughProxy(port, { AwsSignatureVersion });
    const names = ['plain.txt', 'a b/ü?#%41.txt', '//leading', 'from-file', 'x;y'];
    must(http, 'S3_CreateBucket', 'Box');
    must(http, 'S3_UploadString', 'grüße', 'utf-8', 'text/plain', 'box', names[0]);
    for (const name of names.slice(1, 3).concat(names[4])) must(http, 'S3_UploadBytes', Buffer.from(name), 'text/plain', 'box', name);
    must(http, 'S3_UploadFile', dir('big', Buffer.alloc(100000, 'x')), 'application/octet-stream', 'box', names[3]);
    assert.strictEqual(must(http, 'S3_DownloadString', 'box', names[0], 'utf-8'), 'grüße');
    assert.strictEqual(must(http, 'S3_DownloadBytes', 'box', names[1]).toString(), names[1]);
    must(http, 'S3_DownloadFile', 'box', names[3], dir('back'));
    assert.strictEqual(fs.statSync(dir('back')).size, 100000);
    assert.match(must(http, 'S3_ListBuckets'), /<Name>box<\/Name>/);
    const list = must(http, 'S3_ListBucketObjects', 'box?prefix=a%20b/');
    assert.match(list, /<Key>a b\/ü\?#A.txt<\/Key>/);
    assert.doesNotMatch(list, /plain/);
    assert.deepStrictEqual(['leading', 'missing'].map((name) => http.S3_FileExists('box', name)), [1, 0]);
    assert.strictEqual(http.S3_DownloadBytes('box', 'missing').length, 0);
    assert.ok(!http.LastMethodSuccess);

    must(http, 'S3_DeleteObject', 'box', names[1]);
    assert.strictEqual(http.S3_DeleteBucket('box'), false); // there is something in it
    const rest = new tolvane.StringArray();
    for (const name of [names[0], 'leading', names[3], names[4]]) rest.Append(name);
    assert.strictEqual(must(http, 'S3_DeleteMultipleObjects', 'box', rest).StatusCode, 200);
    must(http, 'S3_DeleteBucket', 'box');
    assert.strictEqual(http.S3_CreateBucket('box/../other'), false);
  }
});

test('signatures are those of aws4, and reach no other site', async (t) => {
  const port = freePort();
  await serve(t, [process.execPath, require.resolve('../../js/http/node_server'), port], { port });
  const http = throughProxy(port, {});
  http.SetRequestHeader('Content-Type', 'text/own');
  const check = (answer, path, body) => {
    const { verb, headers } = JSON.parse(answer);
    const signed = aws4.sign({ service: 's3', region: 'us-east-1', method: verb, host: headers.host, path, body,
      headers: { 'X-Amz-Date': headers['x-amz-date'], 'X-Amz-Content-Sha256': headers['x-amz-content-sha256'] } },
      { accessKeyId: 'S3RVER', secretAccessKey: 'S3RVER' });
    const signatureOf = (text) => text.match(/Signature=(\w+)/)[1];
    assert.strictEqual(signatureOf(headers.authorization), signatureOf(signed.headers.Authorization));
  };
  check(must(http, 'S3_ListBucketObjects', 'box?prefix=a&max-keys=2'), '/?prefix=a&max-keys=2');
  check(must(http, 'S3_DownloadString', 'box', "a b/it's:ü", 'utf-8'), '/a%20b/it%27s%3A%C3%BC');
  const { headers } = JSON.parse(must(http, 'QuickGetStr', 'http://elsewhere.test/'));
  assert.deepStrictEqual([headers.authorization, headers['x-amz-date'], headers['content-type'], headers.host], [undefined, undefined, 'text/own', 'elsewhere.test']);

  const url = must(http, 'S3_GenerateUrlV4', true, 'box', 'a b/ü', 60, 's3');
  const [, host, path, time] = url.match(/^https:\/\/([^/]+)(\/.*?X-Amz-Date=(\w+)[^]*)&X-Amz-Signature=\w{64}$/);
  const expected = aws4.sign({ service: 's3', region: 'us-east-1', host, path: `/a%20b/%C3%BC?X-Amz-Date=${time}&X-Amz-Expires=60`, signQuery: true },
    { accessKeyId: 'S3RVER', secretAccessKey: 'S3RVER' });
  assert.strictEqual(url.match(/Signature=(\w+)/)[1], expected.path.match(/Signature=(\w+)/)[1], path);
  const day = new tolvane.QxDateTime();
  assert.match(must(http, 'S3_GenerateUrl', 'my.box', 'a b', day), /^https:\/\/s3.amazonaws.com\/my.box\/a\+b\?AWSAccessKeyId=S3RVER&Expires=\d+&Signature=/);
});
