'use strict';
// The class EmailBundle: lists of e-mails, in memory and as XML.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');
const { Email, EmailBundle } = tolvane;

const mails = [
  { Subject: 'pears', From: 'Zoe <z@x.org>', to: 'b@x.org', date: 'Tue, 05 Mar 2019 10:00:00 +0100', id: '<1@x>' },
  { Subject: 'Plums', From: 'Ann <a@x.org>', to: '', date: 'Tue, 05 Mar 2019 09:30:00 GMT', id: '<2@x>' },
  { Subject: 'apples', From: 'Moe <m@x.org>', to: 'a@x.org', date: 'Mon, 04 Mar 2019 10:00:00 +0100', id: '' },
];
function newEmail({ Subject, From, to, date, id }) {
  const email = Object.assign(new Email(), { Subject, From, Body: `About ${Subject}` });
  if (to) must(email, 'AddTo', '', to);
  email.AddHeaderField('Date', date);
  email.RemoveHeaderField('Message-ID');
  if (id) email.AddHeaderField('Message-ID', id);
  return email;
}
function newBundle() {
  const bundle = new EmailBundle();
  for (const mail of mails) must(bundle, 'AddEmail', newEmail(mail));
  return bundle;
}
const subjects = (bundle) => Array.from({ length: bundle.MessageCount }, (_, i) => must(bundle, 'GetEmail', i).Subject);

test('sorting by each key, both ways', () => {
  const orders = {
    SortBySubject: ['Plums', 'apples', 'pears'],
    SortByDate: ['apples', 'pears', 'Plums'],
    SortBySender: ['Plums', 'apples', 'pears'],
    SortByRecipient: ['Plums', 'apples', 'pears'],
  };
  for (const [method, expected] of Object.entries(orders)) {
    const bundle = newBundle();
    bundle[method](true);
    assert.deepStrictEqual(subjects(bundle), expected, method);
    bundle[method](false);
    assert.deepStrictEqual(subjects(bundle), expected.toReversed(), method);
  }
});

test('a bundle takes copies and gives its own e-mails', () => {
  const bundle = new EmailBundle();
  const email = newEmail(mails[0]);
  must(email, 'AddBcc', 'Eve', 'eve@x.org');
  must(bundle, 'AddEmail', email);
  email.Subject = 'changed';
  assert.strictEqual(must(bundle, 'FindByHeader', 'subject', 'pears').GetBccAddr(0), 'eve@x.org');
  must(bundle, 'GetEmail', 0).Subject = 'quinces';
  assert.strictEqual(must(bundle, 'GetEmail', 0).Subject, 'quinces');
  assert.match(must(bundle, 'GetXml'), /quinces/);
  assert.strictEqual(must(bundle, 'GetEmail', 0).NumBcc, 1);
  assert.strictEqual(bundle.FindByHeader('subject', 'Quinces'), null);
  must(bundle, 'AddEmail', newEmail({ ...mails[0], From: 'Zoë <z@x.org>' }));
  assert.strictEqual(must(bundle, 'FindByHeader', 'From', 'Zoë <z@x.org>').FromName, 'Zoë');
  must(bundle, 'RemoveEmailByIndex', 1);
  for (const index of [-1, 1]) assert.strictEqual(bundle.GetEmail(index), null);
});

test('removing by identifier and by index', () => {
  const bundle = newBundle();
  assert.strictEqual(bundle.RemoveEmail(newEmail(mails[2])), false);
  must(bundle, 'RemoveEmail', newEmail({ ...mails[1], Subject: 'other' }));
  assert.deepStrictEqual(subjects(bundle), ['pears', 'apples']);
  for (const index of [-1, 2]) {
    assert.strictEqual(bundle.RemoveEmailByIndex(index), false);
    assert.match(bundle.LastErrorText, /Email bundle index out of range\./);
  }
  must(bundle, 'RemoveEmailByIndex', 0);
  assert.deepStrictEqual(subjects(bundle), ['apples']);

  const received = new Email();
  must(received, 'SetFromMimeText', 'X-UIDL: u7\r\nSubject: x\r\n\r\n');
  must(bundle, 'AddEmail', received);
  assert.strictEqual(must(bundle, 'GetUidls').GetString(0), 'u7');
  must(bundle, 'RemoveEmail', received);
  assert.strictEqual(bundle.MessageCount, 1);
});

test('XML has the last e-mail first, and loading appends', () => {
  const dir = scratch();
  const bundle = newBundle();
  must(bundle, 'SaveXml', dir('a.xml'));
  must(bundle, 'LoadXml', dir('a.xml'));
  assert.deepStrictEqual(subjects(bundle), ['pears', 'Plums', 'apples', 'apples', 'Plums', 'pears']);
  assert.strictEqual(must(bundle, 'GetEmail', 5).GetPlainTextBody().trim(), 'About pears');
  assert.strictEqual(bundle.LoadXmlString('no XML <'), false);
  assert.strictEqual(bundle.LoadXmlString(must(bundle, 'GetXml').slice(0, -20)), false, 'cut off');
  assert.strictEqual(bundle.LoadXml(dir('missing.xml')), false);
  must(bundle, 'LoadXmlString', '<none/>');
  assert.strictEqual(bundle.MessageCount, 6);
});
