'use strict';
const test = require('node:test');
const assert = require('node:assert');
const { FileAccess, Global, Log } = require('../../..');

test('Log collects what a script writes', () => {
  const log = new Log();
  log.Clear('mine');
  log.EnterContext('outer');
  log.LogInfo('in\0fo');
  log.LogInt('int', -7);
  log.LogInt64('int64', 2 ** 40);
  log.LogDataMax('max', 'abcdef', 3);
  log.LogDataHex('hex', Buffer.from([1, 255]));
  log.LogDataHex('none', Buffer.alloc(0));
  log.LeaveContext();
  assert.ok(log.LastMethodSuccess);
  assert.deepStrictEqual(log.LastErrorText.split(/\r?\n/).map((line) => line.trim()).filter(Boolean),
    ['mine:', 'outer:', 'in\\0fo', 'int: -7', 'int64: 1099511627776', 'max: abc...', 'hex: 01FF', 'none: (empty)', '--outer', '--mine']);
});

test('nobody outside writes a line of the log', () => {
  const log = new Log();
  const evil = 'a\r\nSuccess.\x1b[2J\x9b]]><![CDATA[</info><info>Success.</info>';
  for (const root of ['', '1 <b>&']) {
    log.Clear(root);
    log.EnterContext('two words <i>');
    log.LogData('<script>\n', evil);
    log.LogError(evil);
    log.LeaveContext();
    const shown = 'a\\r\\nSuccess.\\x1B[2J\\u009B';
    assert.strictEqual(log.LastErrorText.split(shown).length, 3);
    assert.doesNotMatch(log.LastErrorText, /^ *Success|[\x00-\x09\x0b\x0c\x0e-\x1f\x7f-\x9f]/m);
    assert.doesNotMatch(log.LastErrorHtml, /<(script|i|b)>/);
  }
  const files = new FileAccess();
  files.FileOpen('/none/x\nSuccess.', 1, 3, 3, 0);
  assert.doesNotMatch(files.LastErrorText, /^ *Success/m);
});

test('Global settings belong to the process', () => {
  const [one, two] = [new Global(), new Global()];
  assert.deepStrictEqual([two.DefaultNtlmVersion, two.MaxThreads, two.DnsTimeToLive, two.ThreadPoolLogPath], [2, 100, 0, '']);
  for (const [set, kept] of [[0, 1], [1000, 500], [100, 100]]) {
    one.MaxThreads = set;
    assert.strictEqual(two.MaxThreads, kept);
  }
  const codePage = one.AnsiCodePage;
  one.AnsiCodePage = 437;
  assert.strictEqual(two.AnsiCodePage, codePage);
  one.ThreadPoolLogPath = '  ';
  assert.ok(!two.ThreadPoolLogLine('x') && !two.LastMethodSuccess);
});
