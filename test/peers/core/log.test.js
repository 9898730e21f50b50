'use strict';
const { test } = require('node:test');
const { tolvane, run } = require('../../support');

test('the log is XML, whatever names and texts a script writes', () => {
  const log = new tolvane.Log();
  for (const name of ['', ' ', '1a', 'two words', '<b>&"', 'ünï-ж.日本', '×\u0301', 'a:b', '\n']) {
    log.Clear(name);
    log.EnterContext(name);
    for (const text of [name, 'a]]><![CDATA[</info><b>', '\x1b\ufffe']) {
      log.LogData(name, text);
      log.LogInfo(text);
    }
    log.LeaveContext();
    run('xmllint', ['--noout', '-'], { input: log.LastErrorXml });
  }
});
