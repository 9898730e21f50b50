'use strict';
// Mailboxes, searching, sorting and threads with Dovecot.
const test = require('node:test');
const assert = require('node:assert');
const { tolvane, must } = require('../../support');
const { startDovecot, skip } = require('./dovecot');
const { Imap } = tolvane;

async function login(mail, mailbox) {
  const imap = Object.assign(new Imap(), { Port: mail.port, ReadTimeout: 20 });
  must(imap, 'Connect', '127.0.0.1');
  must(imap, 'Login', 'joe', 'Secret1');
  if (mailbox) must(imap, 'SelectMailbox', mailbox);
  return imap;
}
const save = (mail, mailbox, ...lines) => mail.doveadm('save', '-u', 'joe', '-m', mailbox, mail.dir('new.eml', lines.join('\n')));
const names = (list) => Array.from({ length: list.Count }, (_, i) => must(list, 'GetName', i)).sort();
const ids = (set) => set.ToCommaSeparatedStr();

for (const [layout, separator] of [['sdbox', '/'], ['maildir', '.']]) {
  test(`names of mailboxes where "${separator}" separates them`, { skip }, async () => {
    const mail = await startDovecot({ layout });
    const imap = await login(mail);
    must(imap, 'ListMailboxes', '', '*');
    assert.strictEqual(imap.SeparatorChar, separator);
    const odd = ['Grüße & Küsse', 'A&B', '日本語', 'quote " and \\ slash'].filter((name) => layout === 'sdbox' || !/"/.test(name));
    for (const name of odd) {
      must(imap, 'CreateMailbox', name);
      must(imap, 'SelectMailbox', name);
      assert.strictEqual(imap.SelectedMailbox, name);
      must(imap, 'Subscribe', name);
    }
    must(imap, 'CreateMailbox', `Archive${separator}2019`);
    const list = must(imap, 'ListMailboxes', '', '*');
    assert.deepStrictEqual(names(list), ['Archive', `Archive${separator}2019`, 'INBOX', ...odd].sort());
    assert.deepStrictEqual(['archive', 'none'].map((name) => list.GetMailboxIndex(name)), [-1, -1]);
    assert.strictEqual(list.GetMailboxIndex('inbox'), list.GetMailboxIndex('INBOX'));
    const archive = list.GetMailboxIndex('Archive');
    assert.deepStrictEqual([list.IsSelectable(archive), list.HasInferiors(archive), list.HasFlag(archive, '\\noselect')], [false, true, true]);
    for (const index of [-1, list.Count]) {
      assert.deepStrictEqual([list.GetName(index), list.GetNumFlags(index), list.IsSelectable(index)], [null, 0, false]);
    }
    assert.deepStrictEqual(names(must(imap, 'ListSubscribed', '', '*')), odd.toSorted());
    assert.deepStrictEqual(names(must(imap, 'ListMailboxes', `Archive${separator}`, '%')), [`Archive${separator}2019`]);

    // The other separator works too, and is no danger to other mailboxes.
    const otherwise = `Archive${separator === '/' ? '.' : '/'}2019`;
    must(imap, 'ExamineMailbox', otherwise);
    assert.strictEqual(imap.SelectedMailbox, otherwise);
    must(imap, 'AppendMime', otherwise, 'Subject: a\r\n\r\nb\r\n');
    must(imap, 'SelectMailbox', otherwise);
    const email = must(imap, 'FetchSingle', 1, false);
    must(imap, 'SelectMailbox', `Archive${separator}2019`);
    must(imap, 'SetMailFlag', email, 'Flagged', 1);
    assert.match(must(imap, 'GetMailboxStatus', otherwise), /messages="1"/);
    for (const method of ['Subscribe', 'Unsubscribe']) must(imap, method, otherwise);
    must(imap, 'RenameMailbox', otherwise, 'Old');
    assert.strictEqual(imap.SelectMailbox('nowhere'), false);
    assert.strictEqual(imap.SelectedMailbox, '');
    assert.strictEqual(imap.Expunge(), false);
    assert.match(imap.LastErrorText, /Not in the selected state/);
    must(imap, 'Unsubscribe', odd[0]);
    must(imap, 'DeleteMailbox', odd[0]);
    assert.strictEqual(imap.DeleteMailbox(odd[0]), false);
    const left = names(must(imap, 'ListMailboxes', '', '*'));
    assert.ok(left.includes('Old') && !left.includes(odd[0]));

    // The open mailbox, too, can be renamed and deleted, alone or with the one above it.
    const low = `up${separator}low`;
    must(imap, 'CreateMailbox', low);
    must(imap, 'SelectMailbox', low);
    must(imap, 'RenameMailbox', 'up', 'top');
    assert.strictEqual(imap.SelectedMailbox, `top${separator}low`);
    must(imap, 'RenameMailbox', imap.SelectedMailbox, 'low');
    assert.strictEqual(imap.SelectedMailbox, 'low');
    must(imap, 'CheckForNewEmail');
    must(imap, 'DeleteMailbox', 'low');
    assert.strictEqual(imap.SelectedMailbox, '');
    must(imap, 'Noop');
  });
}

test('new mail, status, quotas, expunging, and IDLE', { skip }, async () => {
  const mail = await startDovecot();
  save(mail, 'INBOX', 'Subject: one', '', 'text');
  const imap = await login(mail, 'INBOX');
  assert.deepStrictEqual([imap.NumMessages, imap.UidNext], [1, 2]);
  assert.strictEqual(must(imap, 'CheckForNewEmail').Count, 0);
  must(imap, 'SendRawCommand', 'STORE 1 +FLAGS (\\Deleted)');
  save(mail, 'INBOX', 'Subject: two', '', 'text');
  save(mail, 'INBOX', 'Subject: three', '', 'text');
  assert.strictEqual(ids(must(imap, 'CheckForNewEmail')), '2,3');
  assert.strictEqual(ids(must(imap, 'GetAllUids')), '1,2,3');
  must(imap, 'Expunge');
  assert.strictEqual(ids(must(imap, 'GetAllUids')), '2,3');

  assert.match(must(imap, 'GetMailboxStatus', 'INBOX'),
    new RegExp(`^<status messages="2" recent="\\d" uidnext="4" uidvalidity="${imap.UidValidity}" unseen="2" />$`));
  assert.strictEqual(imap.GetMailboxStatus('nowhere'), null);

  const quota = JSON.parse(must(imap, 'GetQuotaRoot', 'INBOX'));
  assert.deepStrictEqual([quota.QUOTAROOT, quota.QUOTA.resource, quota.QUOTA.max], [{ mailbox: 'INBOX', root: 'User quota' }, 'STORAGE', 1048576]);
  assert.deepStrictEqual(JSON.parse(must(imap, 'GetQuota', 'User quota')).QUOTA, quota.QUOTA);
  assert.deepStrictEqual(JSON.parse(must(imap, 'GetQuota', 'none')), {});
  must(imap, 'CreateMailbox', 'My "own" folder');
  assert.strictEqual(JSON.parse(must(imap, 'GetQuotaRoot', 'My "own" folder')).QUOTAROOT.mailbox, 'My "own" folder');
  must(imap, 'CreateMailbox', 'R&D');
  for (const name of ['R&D', 'R&-D']) assert.strictEqual(JSON.parse(must(imap, 'GetQuotaRoot', name)).QUOTAROOT.root, 'User quota');
  must(imap, 'AppendMime', 'My "own" folder', 'Subject: x\r\n\r\nx'); // which tells the UIDVALIDITY of that one
  assert.strictEqual(must(imap, 'CheckForNewEmail').Count, 0);
  assert.strictEqual(imap.SetQuota('User quota', 'STORAGE', 5), false);

  must(imap, 'IdleStart');
  save(mail, 'INBOX', 'Subject: four', '', 'text');
  assert.match(must(imap, 'IdleCheck', 40000), /<exists>3<\/exists>/);
  must(imap, 'IdleDone');
  assert.strictEqual(imap.NumMessages, 3);
  must(imap, 'SendRawCommand', 'STORE 1 +FLAGS (\\Deleted)');
  must(imap, 'ExpungeAndClose');
  assert.deepStrictEqual([imap.SelectedMailbox, imap.UidNext], ['', 0]);
  must(imap, 'SelectMailbox', 'INBOX');
  assert.strictEqual(imap.NumMessages, 2);
  must(imap, 'CloseMailbox', 'INBOX');
});

test('searching in any script, sorting, threads', { skip }, async () => {
  const mail = await startDovecot();
  const mails = [
    ['Subject: b', 'Message-ID: <1@x>', 'Date: Tue, 05 Mar 2019 10:00:00 +0000'],
    ['Subject: =?utf-8?Q?Gr=C3=BC=C3=9Fe?= an alle', 'Message-ID: <2@x>', 'Date: Mon, 04 Mar 2019 10:00:00 +0000'],
    ['Subject: =?utf-8?Q?=CE=B1=CE=B2=CE=B3_O=E2=80=99Neil?=', 'References: <1@x>', 'Message-ID: <3@x>', 'Date: Tue, 05 Mar 2019 11:00:00 +0000'],
    ['Subject: =?utf-8?B?5pel5pys6Kqe?=', 'References: <1@x>', 'Message-ID: <4@x>', 'Date: Tue, 05 Mar 2019 12:00:00 +0000'],
  ];
  for (const fields of mails) save(mail, 'INBOX', ...fields, '', 'text');
  const imap = await login(mail, 'INBOX');
  const cases = [
    ['ALL', '1,2,3,4'], ['SUBJECT nothing', ''], ['SUBJECT grüße', '2'], ['(OR SUBJECT "Grüße an" SUBJECT αβ) NOT DELETED', '2,3'],
    ['OR SUBJECT "日本語" (TEXT zzz)', '4'], ['UID 2:3', '2,3'], ['NOT SUBJECT 한국', '1,2,3,4'], ['SUBJECT O’Neil', '3'],
  ];
  for (const SearchCharset of ['UTF-8', 'AUTO', 'iso-8859-1', 'gb2312', 'utf-16', 'no-such-charset']) {
    imap.SearchCharset = SearchCharset;
    for (const [criteria, expected] of cases) assert.strictEqual(ids(must(imap, 'Search', criteria, true)), expected, criteria);
  }
  assert.strictEqual(imap.Search('NONSENSE', true), null);
  assert.strictEqual(imap.Search('ALL\r\naaaz DELETE INBOX', true), null);
  assert.strictEqual(ids(must(imap, 'Sort', '(REVERSE DATE)', '', 'ALL', false)), '4,3,1,2');
  assert.strictEqual(ids(must(imap, 'Sort', 'SUBJECT', 'iso-8859-1', 'SUBJECT ü', true)), '2');
  assert.strictEqual(imap.Sort('NONSENSE', 'utf-8', 'ALL', true), null);
  const thread = (...args) => JSON.parse(must(imap, 'ThreadCmd', ...args).Emit());
  assert.deepStrictEqual(thread('REFERENCES', 'utf-8', 'ALL', true), { threads: [[2], [1, [3], [4]]] });
  assert.deepStrictEqual(thread('REFERENCES', '', 'SUBJECT nothing', true), { threads: [] });

  // What has come since the last command is found at once, and not by the next search.
  for (const [i, call] of [['Search', 'ALL', true], ['GetAllUids'], ['Sort', 'ARRIVAL', '', 'ALL', true]].entries()) {
    save(mail, 'INBOX', 'Subject: new', '', 'text');
    assert.strictEqual(must(imap, ...call).Count, 5 + i, call[0]);
  }
});
