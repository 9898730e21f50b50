'use strict';
// A MailMan that reads the mailboxes of two people by POP3, over a line that may break, while others remove mail. What it
// says it has deleted is gone when the session has ended, and nothing else is; what it hands over is whole.
const { isDeepStrictEqual } = require('node:util');
const { MailMan, StringArray } = require('../..');
const { literal } = require('./machine');
const { openMailboxes, message } = require('./mailboxes');

// The view: the mails of each mailbox; what will be deleted when the session ends; the e-mails that the script holds;
// whether commands may fail now, and what they have left unsure.
const boxes = { joe: 'INBOX', ann: 'Inbox' };
const atFirst = { joe: ['first', 'second', 'third'], ann: ['hers', 'others'] };
let count = 1e5;

const key = (user, subject) => `${user} ${subject}`;
// The session has ended with success, or nobody knows how.
function settle(view, isSure = true) {
  for (const [user, subject] of view.marked) isSure ? view.mails[user].delete(subject) : view.unsure.add(key(user, subject));
  view.marked = [];
}
// A call has said that it deletes these, or has failed.
function deleting(view, user, subjects, done) {
  if (done) {
    view.marked.push(...subjects.map((subject) => [user, subject]));
    if (view.isImmediate) settle(view);
  } else if (view.trouble) {
    for (const subject of subjects) view.unsure.add(key(user, subject));
    if (view.isImmediate) settle(view, false);
  }
}

const steps = {
  'mail comes': {
    make(random) {
      const [user, subject] = [random.pick(['joe', 'ann']), `m${++count}`];
      return { text: `other.deliver('${boxes[user]}', '${subject}')`, then: (view) => { view.mails[user].add(subject); } };
    },
  },
  'another removes it': {
    when: (view) => view.mails.joe.size > 0,
    make(random, view) {
      const subject = random.pick([...view.mails.joe]);
      return { text: `other.remove('INBOX', '${subject}')`, then: (now) => { now.mails.joe.delete(subject); now.isShrunk = true; } };
    },
  },
  'copy or transfer': {
    weight: 4,
    make(random) {
      const how = random.pick(['CopyMail', 'CopyMail', 'TransferMail', 'FetchMultiple', 'TransferMultipleMime']);
      return {
        text: `take('${how}')`,
        then(view, got) {
          if (!Array.isArray(got)) return void (view.trouble || view.isShrunk || (view.fault ??= `${how} has failed`));
          for (const subject of got) if (!atFirst[view.user].includes(subject) && !/^m\d/.test(subject)) view.fault ??= 'mail of another';
          for (const subject of got) view.held.push({ user: view.user, subject, isText: /Mime/.test(how) });
          if (/Transfer/.test(how)) deleting(view, view.user, got, got.isAll);
        },
      };
    },
  },
  'delete one': {
    weight: 3,
    when: (view) => view.held.some((mail) => !mail.isText), // a text does not tell where it is from
    make(random, view) {
      const k = random.pick([...view.held.keys()].filter((i) => !view.held[i].isText));
      return {
        text: `m.DeleteEmail(held[${k}])`,
        then(now, done) {
          if (!now.held[k]) return;
          const { user, subject } = now.held[k];
          if (done === true && now.user !== user) now.fault ??= 'deleted in another mailbox';
          if (done !== true && now.user === user && !now.trouble && !now.isShrunk && now.mails[user].has(subject) && !now.marked.some(([, marked]) => marked === subject)) now.fault ??= 'refused';
          if (now.user === user) deleting(now, user, [subject], done === true);
        },
      };
    },
  },
  'delete at once': { make: (random) => {
    const on = random.chance(0.4);
    return { text: `m.ImmediateDelete = ${on}`, then: (view) => { view.isImmediate = on; } };
  } },
  'take only some': { make: (random) => ({
    text: random.pick(['m.MaxCount = 2', 'm.MaxCount = 0', 'm.SizeLimit = 10', 'm.SizeLimit = 0', `m.Filter = 'subject contains "s"'`, "m.Filter = ''"]),
  }) },
  'another account': { make(random) {
    const user = random.pick(['joe', 'ann']);
    return { text: `m.PopUsername = '${user}'`, then: (view) => { view.user = user; } };
  } },
  'end the session': { weight: 2, make: () => ({
    text: 'm.Pop3EndSession()',
    then(view, done) {
      if (!done && !view.trouble && !view.isShrunk) view.fault ??= 'session not ended';
      settle(view, done);
    },
  }) },
  'forget what is marked': { make: (random) => ({ text: random.pick(['m.Pop3Reset()', 'm.Pop3EndSessionNoQuit()']), then: (view, done) => { done ? view.marked = [] : settle(view, false); } }) },
  'the next command fails': {
    make(random) {
      const how = random.pick(['refuse', 'refuse', 'lose', 'cut']);
      return { text: `between.spoil('${how}', ${random.below(1500)})`, then: (view) => { view.trouble = true; } };
    },
  },
};

module.exports = {
  steps,
  longest: 14,
  open: () => openMailboxes({ joe: ['INBOX'], ann: ['Inbox'] }, 'POP3'),
  async begin({ other, between }) {
    await between.spoil();
    for (const user of ['joe', 'ann']) {
      await other.empty(boxes[user]);
      for (const subject of atFirst[user]) await other.deliver(boxes[user], subject);
    }
    const m = Object.assign(new MailMan(), { MailHost: '127.0.0.1', MailPort: between.port, PopUsername: 'joe', PopPassword: 'Secret1', ReadTimeout: 10 });
    const held = [];
    return {
      names: {
        m, held, other, between,
        // The subjects of what came. `isAll`: of what was to be deleted, all will be.
        take(how) {
          const result = /Multiple/.test(how) ? m[how](m.GetUidls() ?? new StringArray()) : m[how]();
          if (!result) return null;
          const isAll = m.LastMethodSuccess;
          const subjects = [];
          for (let k = 0; k < (result.MessageCount ?? result.Count); ++k) {
            const email = result.GetEmail?.(k) ?? m.LoadMime(result.GetString(k));
            const text = result.GetString?.(k) ?? email.GetMime();
            if (text.replace(/^X-UIDL:.*\r\n/m, '').trim() !== message(email.Subject).trim()) throw new Error('a damaged mail');
            held.push(email);
            subjects.push(email.Subject);
          }
          return Object.assign(subjects, { isAll });
        },
      },
      view: {
        mails: { joe: new Set(atFirst.joe), ann: new Set(atFirst.ann) },
        user: 'joe', isImmediate: true, marked: [], held: [], trouble: false, isShrunk: false, unsure: new Set(),
      },
      end: () => m.Pop3EndSessionNoQuit(),
    };
  },
  async judge({ view, names, results }, { other }) {
    if (view.fault) return [view.fault];
    // What a line that broke did not bring, or a shorter sequence, can't be used: a TypeError.
    const thrown = results.find((result) => result instanceof Error && !(result instanceof TypeError));
    if (thrown) return [thrown.message];
    settle(view, names.m.Pop3EndSession());
    for (const user of ['joe', 'ann']) {
      const [seen, expected] = [Object.keys(await other.look(boxes[user])), [...view.mails[user]]].map((subjects) =>
        subjects.filter((subject) => !view.unsure.has(key(user, subject))).sort());
      if (!isDeepStrictEqual(seen, expected)) return [`what ${user} has: ${literal(seen)} and not ${literal(expected)}`.replace(/\d{3,}/g, 'N')];
    }
    return [];
  },
};
