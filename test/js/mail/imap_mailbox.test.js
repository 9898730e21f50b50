'use strict';
// Imap with an open mailbox, where Dovecot can't be asked to answer like this. The servers play their parts.
const test = require('node:test');
const assert = require('node:assert');
const { tolvane, must, playServer } = require('../../support');
const { Imap, MessageSet, Email } = tolvane;

// Commands with their answers, "@" being the tag. `selected` is for a mailbox that is open, with these answers to SELECT.
async function session(t, dialogue, { selected, ...settings } = {}) {
  let tag = 0;
  const steps = ['* OK hello\r\n'];
  const expect = (command, ...answers) => {
    const name = `aaa${String.fromCharCode(98 + tag++)}`;
    const text = `${name} ${command}\r\n`.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
    steps.push(new RegExp(`^${text}`), answers.map((line) => `${line.replace(/^@/, name)}\r\n`).join(''));
  };
  expect('LOGIN "joe" "x"', '@ OK in');
  if (selected) expect('SELECT "INBOX"', ...selected, '@ OK open');
  for (const step of dialogue) expect(...step);
  const peer = await playServer(t, [...steps, Infinity]);
  const imap = Object.assign(new Imap(), { Port: peer.port, ReadTimeout: 5 }, settings);
  must(imap, 'Connect', '127.0.0.1');
  must(imap, 'Login', 'joe', 'x');
  if (selected) must(imap, 'SelectMailbox', 'INBOX');
  return imap;
}

test('names of mailboxes in every form that a server may choose', async (t) => {
  const imap = await session(t, [['LIST "" "*"', '* LIST (\\Noselect \\NOSELECT \\Marked) NIL "a\\\\b \\"c\\""', '* LIST () "\\\\" {5}\r\nd (e)',
    '* 5 EXISTS', '* LIST (\\Noinferiors) "/" &U,BTFw-/x/', '* LIST () "/" &bad', '@ OK (0.001 secs)']]);
  const list = must(imap, 'ListMailboxes', '', '*');
  const rows = Array.from({ length: list.Count }, (_, i) => [list.GetName(i), list.GetFlags(i)]);
  assert.deepStrictEqual(rows, [['a\\b "c"', '\\Noselect,\\Marked'], ['d (e)', ''], ['台北/x', '\\Noinferiors'], ['&bad', '']]);
  assert.deepStrictEqual([list.GetNthFlag(0, 1), list.GetNthFlag(0, 2), list.IsMarked(0), list.HasInferiors(2)], ['\\Marked', null, true, false]);
  assert.strictEqual(imap.SeparatorChar, '/');
});

test('a mailbox with more flags than sense', async (t) => {
  const flags = Array.from({ length: 2e5 }, (_, i) => `\\${i}`).join(' '); // comparing each with all others would take minutes
  const imap = await session(t, [['LIST "" "*"', `* LIST (${flags}) "/" a`, '@ OK']]);
  assert.strictEqual(must(imap, 'ListMailboxes', '', '*').GetNumFlags(0), 1000);
});

test('a header with more attachments than sense', async (t) => { // looking for each field among all others would take minutes
  const part = '("A" "B" ("NAME" "x") NIL NIL "7BIT" 1 NIL ("ATTACHMENT" NIL))';
  const imap = await session(t, [['FETCH 1 (UID FLAGS RFC822.SIZE BODYSTRUCTURE BODY.PEEK[HEADER])', `* 1 FETCH (UID 1 FLAGS () BODYSTRUCTURE (${
    `(${part.repeat(400)} "MIXED")`.repeat(24)} "MIXED") BODY[HEADER] {4}\r\na: b)`, '@ OK']], { selected: ['* 1 EXISTS'] });
  assert.strictEqual(imap.GetMailNumAttach(must(imap, 'FetchSingleHeader', 1, false)), 9600);
});

test('a refused command is tried with the other separator, but never on another mailbox than the one that is there', async (t) => {
  const imap = await session(t, [
    ['SELECT "a.b"', '@ NO what'], ['LIST "" ""', '* LIST (\\Noselect) "/" ""', '@ OK'], ['LIST "" "a.b"', '@ OK'], ['SELECT "a/b"', '* OK [UIDNEXT 4294967295] next', '* OK [UIDVALIDITY 7] x', '@ OK'],
    ...[['DELETE "a.b"', '@ NO in use'], ['COPY 1 "a.b"', '@ NO [OVERQUOTA] full']].flatMap((refused) =>
      [refused, ['LIST "" ""', '* LIST () "/" ""', '@ OK'], ['LIST "" "a.b"', '* LIST () "/" "a.b"', '@ OK']]),
    ['RENAME "a.b" "c"', '@ NO what'], ['LIST "" ""', '* LIST () "/" ""', '@ OK'], ['LIST "" "a.b"', '@ OK'], ['RENAME "a/b" "c"', '@ OK'], ['SELECT "c"', '@ OK'],
    ['UID MOVE 1 "c.d"', '@ NO what'], ['LIST "" ""', '* LIST () "/" ""', '@ OK'], ['LIST "" "c.d"', '@ OK'], ['UID MOVE 1 "c/d"', '@ OK']]);
  must(imap, 'SelectMailbox', 'a.b');
  assert.deepStrictEqual([imap.SeparatorChar, imap.UidNext, imap.UidValidity], ['/', -1, 7]);
  assert.strictEqual(imap.DeleteMailbox('a.b'), false);
  assert.match(imap.LastResponse, /in use/);
  assert.strictEqual(imap.Copy(1, false, 'a.b'), false);
  must(imap, 'RenameMailbox', 'a.b', 'c');
  assert.strictEqual(imap.SelectedMailbox, 'c');
  const one = new MessageSet();
  one.InsertId(1);
  must(imap, 'MoveMessages', one, 'c.d');
});

test('the number of messages is what the server said last, and in a mailbox that was numbered anew all are new', async (t) => {
  const opened = (next, validity) => ['* 2 EXISTS', `* OK [UIDNEXT ${next}] x`, `* OK [UIDVALIDITY ${validity}] x`];
  const imap = await session(t, [['NOOP', '* 5 EXISTS', '* 1 EXPUNGE', '* 4 EXPUNGE', '@ OK'], ['SELECT "INBOX"', ...opened(3, 8), '@ OK'],
    ['UID SEARCH UID 1:*', '* SEARCH 1 2', '@ OK'], ['SELECT "INBOX"', ...opened(3, 8), '@ OK']], { selected: opened(3, 7) });
  must(imap, 'Noop');
  assert.strictEqual(imap.NumMessages, 3);
  assert.strictEqual(must(imap, 'CheckForNewEmail').ToCompactString(), '1:2');
  assert.deepStrictEqual([must(imap, 'CheckForNewEmail').Count, imap.NumMessages], [0, 2]);
});

test('the open mailbox is the one that the server has open', async (t) => {
  const opened = (count, validity) => [`* ${count} EXISTS`, '* OK [UIDNEXT 9] x', `* OK [UIDVALIDITY ${validity}] x`];
  const imap = await session(t, [['FETCH 1 (UID FLAGS INTERNALDATE BODY[])', '* 1 FETCH (UID 5 FLAGS () BODY[] {14}\r\nSubject: 1\r\n\r\n)', '@ OK'],
    ['SELECT "what"', '@ BAD what?'], ['select "&AOQ-"', ...opened(2, 8), '@ OK']], { selected: opened(3, 7) });
  const state = () => [imap.SelectedMailbox, imap.NumMessages, imap.UidValidity];
  const email = must(imap, 'FetchSingle', 1, false);
  assert.strictEqual(imap.SelectMailbox('what'), false);
  assert.deepStrictEqual(state(), ['INBOX', 3, 7]);
  must(imap, 'SendRawCommand', 'select "&AOQ-"');
  assert.deepStrictEqual(state(), ['ä', 2, 8]);
  assert.strictEqual(imap.SetMailFlag(email, 'Deleted', 1), false); // of another message
  assert.strictEqual(imap.SelectMailbox('a\r\nb'), false);
  assert.deepStrictEqual(state(), ['ä', 2, 8]);
});

test('after a renaming INBOX is open as before, and a mailbox that could not be deleted as well', async (t) => {
  const opened = (count, next, validity) => [`* ${count} EXISTS`, `* OK [UIDNEXT ${next}] x`, `* OK [UIDVALIDITY ${validity}] x`, '@ OK'];
  const imap = await session(t, [['RENAME "INBOX" "2026"', '@ OK'], ['SELECT "INBOX"', ...opened(1, 2, 8)], ['SELECT "INBOX"', ...opened(1, 2, 8)],
    ['UID SEARCH UID 1:*', '* SEARCH 1', '@ OK'], ['UNSELECT', '@ OK'], ['DELETE "INBOX"', '@ NO never'], ['SELECT "INBOX"', ...opened(1, 2, 8)]],
  { selected: opened(3, 7, 7).slice(0, -1) });
  must(imap, 'RenameMailbox', 'INBOX', '2026');
  assert.deepStrictEqual([imap.SelectedMailbox, imap.NumMessages], ['INBOX', 1]);
  assert.strictEqual(must(imap, 'CheckForNewEmail').ToCompactString(), '1');
  assert.strictEqual(imap.DeleteMailbox('INBOX'), false);
  assert.match(imap.LastResponse, /never/);
  assert.strictEqual(imap.SelectedMailbox, 'INBOX');
});

test('messages that are gone were moved, also where the server does not say to what UIDs', async (t) => {
  const imap = await session(t, [['CAPABILITY', '* CAPABILITY IMAP4rev1 UIDPLUS MOVE', '@ OK'], ['UID MOVE 3:4 "x"', '* 1 EXPUNGE', '* 1 EXPUNGE', '@ OK'],
    ['UID MOVE 5 "x"', '@ OK'], ['NOOP', '@ OK'], ['UID MOVE 5 "x"', '@ OK'], ['NOOP', '@ OK']], { selected: [] });
  must(imap, 'Capability');
  const ids = Object.assign(new MessageSet(), { HasUids: true });
  for (const [text, moved] of [['3:4', true], ['5', false]]) {
    must(ids, 'FromCompactString', text);
    assert.strictEqual(imap.MoveMessages(ids, 'x'), moved, text);
  }
});

test('UIDs of 32 bits', async (t) => {
  const fetched = '* 1 FETCH (UID 2147483649 FLAGS (\\Seen))';
  const imap = await session(t, [['UID SEARCH ALL', '* SEARCH 2147483649 4294967294', '@ OK'], ['UID FETCH 2147483649 (FLAGS)', fetched, '@ OK'],
    ['UID FETCH 1:* (FLAGS)', fetched, '* 2 FETCH (FLAGS ())', '@ OK UID FETCH completed'],
    ['UID COPY 2147483649,4294967294 "x"', '@ OK']], { selected: [] });
  const found = must(imap, 'Search', 'ALL', true);
  assert.strictEqual(found.ToCommaSeparatedStr(), '-2147483647,-2');
  assert.strictEqual(must(imap, 'FetchFlags', found.GetId(0), true), '\\Seen');
  assert.strictEqual(must(imap, 'GetAllUids').ToCompactString(), '2147483649');
  must(imap, 'CopyMultiple', found, 'x');
});

test('what a server refuses is no success', async (t) => {
  const imap = await session(t, [
    ['SORT (DATE) UTF-8 ALL', '@ BAD no SORT'], ['THREAD REFERENCES UTF-8 ALL', '@ NO'], ['SEARCH ALL', '@ NO'],
    ['UID STORE 1 +FLAGS (\\seen)', '* NO not you', '@ OK'], ['UID MOVE 1 "x"', '@ BAD no MOVE'],
    ['UID FETCH 1 (UID FLAGS RFC822.SIZE BODYSTRUCTURE BODY.PEEK[HEADER])', '@ NO'],
    ['THREAD REFERENCES UTF-8 ALL', '* THREAD (2)(3 6 (4 23)(44 7 96))', '@ OK (0.001 + 0.000 secs)'],
    ['GETQUOTA "a\\"b"', '* QUOTA "a\\"b" (STORAGE 1 5000000000 MESSAGE 2 3)', '* QUOTA "" (X evil,"y":1 2)', '@ OK'],
    ['STATUS "s"', '* STATUS "s (MESSAGES 9)" (UNSEEN 1 MESSAGES 4294967295)', '@ OK'],
  ].map(([command, ...rest]) => [command === 'STATUS "s"' ? `${command} (MESSAGES RECENT UIDNEXT UIDVALIDITY UNSEEN)` : command, ...rest]), { selected: [] });
  const one = new MessageSet();
  one.InsertId(1);
  assert.strictEqual(imap.Sort('DATE', '', 'ALL', false), null);
  assert.strictEqual(imap.ThreadCmd('REFERENCES', '', 'ALL', false), null);
  assert.strictEqual(imap.Search('ALL', false), null);
  assert.strictEqual(imap.SetFlag(1, true, 'seen', 1), false);
  assert.strictEqual(imap.MoveMessages(one, 'x'), false);
  assert.strictEqual(imap.FetchHeaders(one), null);
  assert.strictEqual(must(imap, 'ThreadCmd', 'REFERENCES', '', 'ALL', false).Emit(), '{"threads":[[2],[3,6,[4,23],[44,7,96]]]}');
  assert.strictEqual(must(imap, 'GetQuota', 'a"b'),
    '{"QUOTA":{"root":"a\\"b","resource":"STORAGE","used":1,"max":5000000000},"QUOTA":{}}');
  assert.strictEqual(must(imap, 'GetMailboxStatus', 's'), '<status messages="4294967295" unseen="1" />');
});

test('headers come by the thousand, up to the first refusal', async (t) => {
  const items = '(UID FLAGS RFC822.SIZE BODYSTRUCTURE BODY.PEEK[HEADER])';
  const header = (n) => `* ${n} FETCH (UID ${n} FLAGS () BODY[HEADER] {14}\r\nSubject: ${n % 10}\r\n\r\n)`;
  const imap = await session(t, [[`UID FETCH 1:1000 ${items}`, header(1), header(1000), '@ OK'], [`UID FETCH 1001:2000 ${items}`, header(1001), '@ OK'],
    [`UID FETCH 2001:3000 ${items}`, '@ NO not now']], { selected: [] });
  const many = new MessageSet();
  many.FromCompactString('1:5000');
  const bundle = imap.FetchHeaders(many);
  assert.strictEqual(imap.LastMethodSuccess, false);
  assert.deepStrictEqual(Array.from({ length: bundle.MessageCount }, (_, i) => bundle.GetEmail(i).GetImapUid()), [1, 1000, 1001]);
  assert.match(imap.LastResponse, /not now/);
});

test('a bundle in a task, with its progress; the e-mails that came before the line broke', async (t) => {
  const mail = (n) => `* ${n} FETCH (UID ${n} FLAGS () INTERNALDATE "05-Mar-2019 10:00:00 +0000" BODY[] {14}\r\nSubject: ${n}\r\n\r\n)`;
  const body = '(FLAGS INTERNALDATE BODY[])';
  const imap = await session(t, [['UID FETCH 1:3 RFC822.SIZE', '* 1 FETCH (UID 1 RFC822.SIZE 14)', '* 2 FETCH (UID 2 RFC822.SIZE 14)', '@ OK'],
    [`UID FETCH 1:3 ${body}`, mail(1), mail(2), '* BYE']], { selected: [], ReadTimeout: 1 });
  const three = new MessageSet();
  three.FromCompactString('1:3');
  const task = imap.FetchBundleAsync(three);
  await new Promise((resolve) => assert.ok(task.Run(resolve)));
  const bundle = new tolvane.EmailBundle();
  bundle.LoadTaskResult(task);
  assert.deepStrictEqual([0, 1].map((i) => must(bundle, 'GetEmail', i).Subject), ['1', '2']);
  assert.deepStrictEqual([bundle.MessageCount, imap.IsConnected()], [2, false]);
  assert.strictEqual(imap.SetMailFlag(must(bundle, 'GetEmail', 0), 'Seen', 1), false);
  assert.strictEqual(imap.AppendMail('INBOX', new Email()), false);
});

test('a refused question is no empty answer, and new mail is told until the script has it', async (t) => {
  const opened = (next) => ['* 1 EXISTS', `* OK [UIDNEXT ${next}] x`, '* OK [UIDVALIDITY 7] x', '* OK [PERMANENTFLAGS (\\Seen)] x'];
  const imap = await session(t, [['UID FETCH 1:* (FLAGS)', '@ NO [THROTTLED] later'], ['UID SEARCH ALL', '* SEARCH 1', '@ NO [LIMIT] enough'],
    ['SELECT "INBOX"', ...opened(4), '@ OK'], ['UID SEARCH UID 2:*', '@ NO busy'], ['SELECT "INBOX"', ...opened(4), '@ OK'],
    ['UID SEARCH UID 2:*', '* SEARCH 2 3 4', '@ OK'], ['SELECT "INBOX"', ...opened(5), '@ OK'],
    ['UID STORE 4 +FLAGS (Done)', '* 1 FETCH (UID 4 FLAGS (Done))', '@ OK'], ['UID STORE 4 +FLAGS (\\Seen)', '* 3 EXISTS', '@ OK'],
    ['UID FETCH 4 (FLAGS)', '* 1 FETCH (UID 4 FLAGS (\\Seen))', '@ OK'], ['UID STORE 1 +FLAGS (\\Seen)', '@ OK'], ['UID FETCH 1 (FLAGS)', '@ OK'],
    ['IDLE', '+ idling'], ['DONE']], { selected: opened(2) });
  assert.strictEqual(imap.GetAllUids(), null);
  assert.strictEqual(imap.Search('ALL', true), null);
  assert.strictEqual(imap.CheckForNewEmail(), null);
  assert.strictEqual(must(imap, 'CheckForNewEmail').ToCompactString(), '2:4'); // the last one came after SELECT
  assert.strictEqual(must(imap, 'CheckForNewEmail').Count, 0);
  assert.strictEqual(imap.SetFlag(4, true, 'Done', 1), false); // the server forgets it
  must(imap, 'SetFlag', 4, true, 'Seen', 1); // as it was before
  assert.strictEqual(imap.SetFlag(1, true, 'Seen', 1), false); // gone
  must(imap, 'IdleStart');
  assert.match(must(imap, 'IdleCheck', 1), /<exists>3</);
  assert.doesNotMatch(must(imap, 'IdleCheck', 1), /exists/);
});
