'use strict';
// An IMAP session beside a second client, who delivers, flags and removes mail meanwhile, a second account, and a line
// that may break. What a call says it has done must have happened, to the e-mail that was meant, and to no other; what it
// gives must be whole. The second client looks at the end.
const { isDeepStrictEqual } = require('node:util');
const { Imap, MessageSet } = require('../..');
const { literal } = require('./machine');
const { openMailboxes, message } = require('./mailboxes');

// The view: for each mailbox { subject: flags }; the user and mailbox of the session, and what came there since; the
// e-mails that the script holds; whether commands may fail now, and what they have left unsure.
const boxes = { joe: ['INBOX', 'Archive'], ann: ['Inbox'] };
const own = [...boxes.joe, ...boxes.ann]; // where mail comes
const all = [...own, 'Copies'];
let count = 1e5; // no subject is a part of another
const atFirst = { INBOX: ['first', 'second', 'third'], Archive: ['old'], Inbox: ['hers'], Copies: [] };
const addFlag = (flags, flag) => [...new Set([...flags, flag])].sort();
const unsure = (view, box, subject) => view.unsure.add(`${box} ${subject}`);

// What the second client does. The session hears of it with its next command.
const others = (call, change) => ({
  weight: 2,
  when: (view) => own.some((box) => Object.keys(view.mails[box]).length),
  make(random, view) {
    const box = random.pick(own.filter((name) => Object.keys(view.mails[name]).length));
    const subject = random.pick(Object.keys(view.mails[box]));
    return { text: `other.${call}(${literal(box)}, ${literal(subject)})`, then: (now) => change(now.mails[box], subject) };
  },
});
// What the session does with an e-mail that it has fetched. It must work while the e-mail is in the selected mailbox, and
// must say so when it does not. A whole one can be filed anywhere.
const withHeld = (text, change, { anywhere = false, here = true, when = () => true } = {}) => ({
  weight: 2,
  when: (view) => view.held.length > 0 && when(view),
  make(random, view) {
    const k = random.below(view.held.length);
    const { box, subject } = view.held[k];
    return {
      text: text(k),
      then(now, done) {
        if (!now.held[k]) return; // in a shorter sequence
        const { isPart, flags } = now.held[k];
        const isThere = (here && now.selected === box && subject in now.mails[box]) || (anywhere && !isPart);
        if (done === true && !isThere) now.fault ??= 'done to a mail that is not there';
        if (done !== true && isThere && !now.trouble) now.fault ??= 'refused';
        if (done === true && isThere) change(now, box, subject, false, flags);
        if (done !== true && now.trouble) change(now, box, subject, true, flags);
      },
    };
  },
});
const flagged = (flag) => (view, box, subject, isUnsure, flags) => {
  if (isUnsure) return unsure(view, box, subject);
  view.mails[box][subject] = addFlag(view.mails[box][subject], flag);
  if (!flags.includes(flag)) flags.push(flag);
};
// The flags go along that the e-mail knew of.
const filed = (to) => (view, box, subject, isUnsure, flags) => {
  if (isUnsure) unsure(view, to, subject);
  else view.mails[to][subject] = flags.filter((flag) => flag !== '\\Deleted').sort();
};
const connect = (user) => `i.Disconnect() && i.Connect('127.0.0.1') && i.Login('${user}', 'Secret1')`;

const steps = {
  'mail comes': {
    weight: 2,
    make(random) {
      const [box, subject] = [random.pick(['INBOX', ...own]), `m${++count}`];
      return { text: `other.deliver(${literal(box)}, ${literal(subject)})`, then: (view) => {
        view.mails[box][subject] = [];
        if (view.selected === box) view.news.push(subject);
      } };
    },
  },
  'is there new mail?': {
    weight: 2,
    when: (view) => view.selected,
    make: () => ({
      text: 'newMail()',
      then(view, found) {
        const expected = view.news.filter((subject) => subject in view.mails[view.selected]);
        if (!found || (view.trouble && found.includes(undefined))) return void (view.trouble ? view.selected = null : view.fault ??= 'refused');
        if (!isDeepStrictEqual(found, expected)) view.fault ??= 'other new mail than has come';
        view.news = [];
      },
    }),
  },
  'another removes it': others('remove', (mails, subject) => { delete mails[subject]; }),
  'another flags it': others('flag', (mails, subject) => { mails[subject] = addFlag(mails[subject], '\\Flagged'); }),
  select: {
    weight: 3,
    make(random, view) {
      const box = random.pick(boxes[view.user]);
      return {
        text: `i.SelectMailbox(${literal(box)})`,
        then(now, done) {
          if (!done && !now.trouble) now.fault ??= 'not selected';
          now.selected = done === true ? box : null;
          now.news = [];
        },
      };
    },
  },
  'attachments stay there': { make: (random) => ({ text: `i.AutoDownloadAttachments = ${random.chance(0.5)}` }) },
  fetch: {
    weight: 4,
    when: (view) => view.selected && Object.keys(view.mails[view.selected]).length > 0,
    make(random, view) {
      const box = view.selected;
      const subject = random.pick(Object.keys(view.mails[box]));
      const how = random.pick(['fetch', 'fetchHeader', 'fetchAll']);
      return {
        text: `${how}(${literal(subject)})`,
        then(now, found) {
          if (found && !(subject in now.mails[box])) now.fault ??= 'found what is gone';
          if (found) now.held.push({ box, subject, isPart: found === 'part', flags: [...now.mails[box][subject] ?? []] });
          else if (subject in now.mails[box] && !now.trouble) now.fault ??= 'not found';
        },
      };
    },
  },
  'look at the attachment': withHeld((k) => `fileOf(${k})`, () => {}, { anywhere: true }),
  flag: withHeld((k) => `i.SetMailFlag(held[${k}], 'Answered', 1)`, flagged('\\Answered')),
  'mark as deleted': withHeld((k) => `i.SetMailFlag(held[${k}], 'Deleted', 1)`, flagged('\\Deleted')),
  'file it here': withHeld((k) => `i.AppendMail('Copies', held[${k}])`, filed('Copies'), { anywhere: true, when: (view) => view.user === 'joe' }),
  'file it elsewhere': withHeld((k) => `ann.AppendMail('INBOX', held[${k}])`, filed('Inbox'), { anywhere: true, here: false }),
  'file a new one by a raw command': {
    when: (view) => view.user === 'joe',
    make(random) {
      const [box, subject] = [random.pick(['Copies', 'Nobody']), `m${++count}`];
      return {
        text: `appendRaw(${literal(box)}, ${literal(subject)})`,
        then(now, done) {
          if (done === true && box === 'Copies') now.mails.Copies[subject] = [];
          else if (done === true) now.fault ??= 'filed nowhere';
          else if (box === 'Copies' && !now.trouble) now.fault ??= 'refused';
          else unsure(now, box, subject);
        },
      };
    },
  },
  copy: {
    weight: 2,
    when: (view) => view.selected && view.user === 'joe' && Object.keys(view.mails[view.selected]).length > 0,
    make(random, view) {
      const box = view.selected;
      const subjects = Object.keys(view.mails[box]).filter(() => random.chance(0.6));
      const how = random.pick(['CopyMultiple', 'MoveMessages']);
      return {
        text: `i.${how}(uidsOf(${literal(subjects)}), 'Copies')`,
        then(now, done) {
          const there = subjects.filter((subject) => subject in now.mails[box]);
          if (done !== true && !now.trouble && there.length === subjects.length) now.fault ??= 'refused';
          for (const subject of subjects) {
            if (done !== true) {
              unsure(now, 'Copies', subject);
              if (how === 'MoveMessages') unsure(now, box, subject);
            } else {
              if (!(subject in now.mails[box]) && !now.unsure.has(`${box} ${subject}`)) now.fault ??= 'done to a mail that is not there';
              now.mails.Copies[subject] = now.mails[box][subject];
              if (how === 'MoveMessages') delete now.mails[box][subject];
            }
          }
        },
      };
    },
  },
  expunge: {
    weight: 2,
    when: (view) => view.selected,
    make: () => ({
      text: 'i.Expunge()',
      then(view, done) {
        const mails = view.mails[view.selected];
        if (done !== true && !view.trouble) view.fault ??= 'refused';
        for (const subject of Object.keys(mails).filter((name) => mails[name].includes('\\Deleted'))) {
          if (done === true) delete mails[subject];
          else unsure(view, view.selected, subject);
        }
      },
    }),
  },
  'a mailbox for a moment': {
    make() {
      const name = literal(`Moment${++count}`);
      return {
        text: `i.CreateMailbox(${name}) && i.SelectMailbox(${name}) && i.DeleteMailbox(${name}) && i.Noop()`,
        then(view, done) {
          if (done !== true && !view.trouble) view.fault ??= 'refused';
          view.selected = null;
        },
      };
    },
  },
  'a wrong command': { make: () => ({ text: "i.SelectMailbox('Nobody')", then: (view) => { view.selected = null; } }) },
  'connect again': {
    make(random) {
      const user = random.pick(['joe', 'ann']);
      return { text: `between.spoil().then(() => ${connect(user)})`, then: (view) => Object.assign(view, { user, selected: null, news: [], trouble: false }) };
    },
  },
  'the next command fails': {
    when: (view) => !view.trouble,
    make(random) {
      const how = random.pick(['refuse', 'refuse', 'lose', 'cut']);
      return { text: `between.spoil('${how}', ${random.below(500)})`, then: (view) => { view.trouble = true; } };
    },
  },
};

module.exports = {
  steps,
  longest: 16,
  open: () => openMailboxes({ joe: [...boxes.joe, 'Copies'], ann: boxes.ann }, 'IMAP'),
  async begin({ port, other, between }) {
    for (const box of all) await other.empty(box);
    for (const box of all) for (const subject of atFirst[box]) await other.deliver(box, subject);
    await between.spoil();
    const login = (user, at) => {
      const imap = Object.assign(new Imap(), { Port: at, ReadTimeout: 10, PeekMode: true });
      if (!imap.Connect('127.0.0.1') || !imap.Login(user, 'Secret1')) throw new Error(imap.LastErrorText);
      return imap;
    };
    const [i, ann] = [login('joe', between.port), login('ann', port)];
    i.SelectMailbox('INBOX');
    const held = [];
    // Fetched e-mails are told by their subject: numbers are what is under test.
    const keep = (email, subject) => {
      if (!email) return false;
      if (email.Subject !== subject) throw new Error('another mail');
      held.push(email);
      return /file of/.test(email.GetAttachmentString?.(0, 'utf-8')) ? 'whole' : 'part';
    };
    const uidOf = (subject) => {
      i.Noop(); // tells the session what has come
      return i.Search(`HEADER SUBJECT ${subject}`, true)?.GetId(0) ?? -1;
    };
    return {
      names: {
        i, ann, other, held, between,
        fetch: (subject) => keep(i.FetchSingle(uidOf(subject), true), subject),
        fetchHeader: (subject) => keep(i.FetchSingleHeader(uidOf(subject), true), subject),
        fetchAll(subject) {
          i.Noop();
          const bundle = i.FetchSequence(1, i.NumMessages);
          for (let k = 0; k < (bundle?.MessageCount ?? 0); ++k) if (bundle.GetEmail(k).Subject === subject) return keep(bundle.GetEmail(k), subject);
          return false;
        },
        newMail() {
          const uids = i.CheckForNewEmail();
          return uids && Array.from({ length: uids.Count }, (_, k) => i.FetchSingleHeader(uids.GetId(k), true)?.Subject);
        },
        appendRaw(box, subject) {
          const text = message(subject);
          return /^\w+ OK/m.test(i.SendRawCommand(`APPEND ${box} {${text.length}}\r\n${text}`));
        },
        fileOf: (k) => i.FetchAttachmentString(held[k], 0, 'utf-8') === `file of ${held[k].Subject}`,
        uidsOf(subjects) {
          const uids = Object.assign(new MessageSet(), { HasUids: true });
          for (const subject of subjects) uids.InsertId(uidOf(subject));
          return uids;
        },
      },
      view: {
        mails: Object.fromEntries(all.map((box) => [box, Object.fromEntries(atFirst[box].map((subject) => [subject, []]))])),
        user: 'joe', selected: 'INBOX', news: [], held: [], trouble: false, unsure: new Set(),
      },
      end: () => i.Disconnect() && ann.Disconnect(),
    };
  },
  async judge({ view, results }, { other }) {
    if (view.fault) return [view.fault];
    // What a line that broke did not bring, or a shorter sequence, can't be used: a TypeError.
    const thrown = results.find((result) => result instanceof Error && !(result instanceof TypeError));
    if (thrown) return [thrown.message];
    for (const box of all) {
      const [seen, expected] = [await other.look(box), view.mails[box]].map((mails) =>
        Object.fromEntries(Object.entries(mails).filter(([subject]) => !view.unsure.has(`${box} ${subject}`)).sort()));
      if (!isDeepStrictEqual(seen, expected)) return [`what is in ${box}: ${literal(seen)} and not ${literal(expected)}`.replace(/\d{3,}/g, 'N')];
    }
    return [];
  },
};
