'use strict';
// The class Bounce: the kinds of automatic mail, and what it takes a person's mail for.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const mime = (subject, body, fields = {}) =>
  Object.entries({ From: 'Joe <joe@a.test>', To: 'me@b.test', Subject: subject, ...fields }).map(([name, value]) => `${name}: ${value}\r\n`).join('') + `\r\n${body}`;
function report(status, { kind = 'delivery-status', text = 'See below.', subject = 'Report', more = '' } = {}) {
  const parts = [`Content-Type: text/plain\r\n\r\n${text}`, `Content-Type: message/${kind}\r\n\r\n${status}`];
  return mime(subject, `${parts.map((part) => `--x\r\n${part}\r\n`).join('')}${more}--x--\r\n`,
    { 'MIME-Version': '1.0', 'Content-Type': `multipart/report; report-type=${kind}; boundary=x` });
}
const perRecipient = (fields) => `Reporting-MTA: dns; a.test\r\n\r\n${fields}\r\n`;
const returned = '--x\r\nContent-Type: message/rfc822\r\n\r\nFrom: me@b.test\r\nTo: Al <al@c.test>\r\nSubject: a\r\n\r\na\r\n';

test('what a message is, and whom it is about', () => {
  const bounce = new tolvane.Bounce();
  assert.deepStrictEqual([bounce.BounceType, bounce.BounceAddress, bounce.BounceData], [0, '', '']);
  for (const [rule, type, address, text] of [
    ['Not a bounce', 0, '', mime('Lunch', 'Today at one?')],
    ['Not a bounce', 0, '', mime('Fwd: Out of Office', 'Look at this.')],
    ['Not a bounce', 0, '', mime('Lunch', 'Today at one?', { 'Auto-Submitted': 'no' })],
    ['6.4', 6, 'joe@a.test', mime('Lunch', 'Today at one?', { 'Auto-Submitted': 'auto-replied' })],
    ['6.481', 6, 'joe@a.test', mime('Lunch', 'I am out of the office')],
    ['6.482', 6, 'al@c.test', mime('Notification: a', 'b', { 'X-Autoreply-From': 'al@c.test' })],
    ['11.1', 11, '', mime('Notification: a', 'b')],
    ['1.mri', 1, 'al@c.test', report(perRecipient('Original-Recipient: rfc822;al@c.test\r\nFinal-Recipient: RFC822; b@c.test\r\nAction: failed'))],
    ['1.mri', 1, 'al@c.test', report(perRecipient('Final-Recipient: rfc822; al@c.test\r\nAction: Failed').replaceAll('\r', ''))],
    ['7.6a', 7, 'al@c.test', report(perRecipient('Final-Recipient: rfc822; al@c.test\r\nAction: delayed'))],
    ['1.mri', 1, 'al@c.test', report(perRecipient('Final-Recipient: rfc822; b@c.test\r\nAction: delivered\r\n\r\nFinal-Recipient: rfc822; al@c.test\r\nAction: failed'))],
    ['2.4', 2, 'al@c.test', report(perRecipient('Final-Recipient: rfc822; al@c.test\r\nAction: failed\r\nDiagnostic-Code: smtp; 552 Over quota'))],
    ['5.1a', 5, 'al@c.test', report(perRecipient('Final-Recipient: rfc822; al@c.test\r\nAction: failed\r\nDiagnostic-Code: smtp; 554 REJECTED AS SPAM'))],
    ['14.3b', 14, 'al@c.test', report('Final-Recipient: rfc822; al@c.test\r\nDisposition: manual-action/MDN-sent-manually; displayed\r\n', { kind: 'disposition-notification' })],
    ['15.1', 15, '', report('Feedback-Type: abuse\r\nVersion: 1\r\n', { kind: 'feedback-report' })],
    ['1.8', 1, 'al@c.test', report(perRecipient('Final-Recipient: rfc822; al@c.test'))],
    ['1.1', 1, 'al@c.test', mime('Returned mail: User unknown: <al@c.test>', '')],
    ['1.2', 1, 'al@c.test', mime('Delivery failure (al@c.test)', '')],
    ['1.10', 1, 'al@c.test', mime('SPAM-LOW: Undeliverable', 'Failed Recipient: "Al" <al@c.test>, sorry.')],
    ['1.10', 1, 'al@c.test', mime('Undeliverable', 'Failed Recipient: al[AT]c[DOT]test.')],
    ['1.10', 1, 'al@c.test', mime('Undeliverable', 'Final-Recipient: rfc822; postmaster@c.test\r\nsaid: 550 <al@c.test>')],
    ['1.10', 1, 'al@c.test', mime('Undeliverable', 'header of the original message\r\nTo: al@c.test')],
    ['1.10', 1, 'al@c.test', mime('Undeliverable', 'To: other@c.test\r\nRFC822 Header may follow:\r\nTo: al@c.test')],
    ['2.3', 2, 'al@c.test', mime('Undeliverable', 'Failed Recipient: al@c.test\r\nThe MAILBOX IS FULL')],
    ['10.1', 10, 'al@c.test', mime('Undeliverable', 'Failed Recipient: al@c.test\r\nIt contains a virus.')],
    ['1.10', 1, 'al@c.test', mime('Mail delivery failed: returning message to sender', `This message was created automatically by mail delivery software.\r\n
A message that you sent could not be delivered to one or more of its\r\nrecipients. This is a permanent error. The following address(es) failed:\r\n
  al@c.test\r\n    SMTP error from remote mail server after RCPT TO:<al@c.test>:\r\n    550 5.1.1 User unknown\r\n`, { 'Auto-Submitted': 'auto-replied' })],
    ['7.2', 7, 'al@c.test', mime('Warning: message 1tZ0ab-0001Xy-2z delayed 24 hours', `The address to which the message has not yet been delivered is:\r\n
  al@c.test\r\n    Delay reason: Connection timed out\r\n\r\nNo action is required on your part. Delivery attempts will continue for\r\nsome time.\r\n`)],
    ['1.10', 1, 'al@c.test', mime('failure notice', `This is a permanent error; I've given up. Sorry it didn't work out.\r\n\r\n<al@c.test>:\r\n192.0.2.7 does not like recipient.\r\n`)],
    ['1.14', 1, 'al@c.test', mime('Undeliverable', `--x\r\n\r\nHere it is.\r\n${returned}--x--\r\n`, { 'MIME-Version': '1.0', 'Content-Type': 'multipart/mixed; boundary=x' })],
    ['6.9', 6, 'joe@a.test', mime('Réponse automatique', 'Au revoir')],
    ['9.1', 9, 'joe@a.test', mime('Unsubscribe', 'please')],
  ]) {
    must(bounce, 'ExamineMime', text);
    const seen = [bounce.BounceType, bounce.BounceAddress];
    assert.deepStrictEqual(seen, [type, address], `${text}\n${bounce.LastErrorText}`);
    assert.ok(bounce.LastErrorText.includes(rule), `${rule}: ${text}\n${bounce.LastErrorText}`);
  }
});

test('an e-mail, a file, and what a failure leaves', () => {
  const dir = scratch();
  const bounce = new tolvane.Bounce();
  const email = new tolvane.Email();
  const text = mime('Undeliverable', 'Failed Recipient: al@c.test');
  must(email, 'SetFromMimeText', text);
  for (const [method, argument] of [['ExamineEmail', email], ['ExamineEml', dir('a.eml', text)]]) {
    must(bounce, 'ExamineMime', mime('Lunch', 'Today?'));
    must(bounce, method, argument);
    assert.deepStrictEqual([bounce.BounceType, bounce.BounceAddress, bounce.BounceData], [1, 'al@c.test', 'Failed Recipient: al@c.test'], method);
  }
  assert.strictEqual(bounce.ExamineEml(dir('missing.eml')), false);
  assert.strictEqual(bounce.BounceAddress, 'al@c.test');
});
