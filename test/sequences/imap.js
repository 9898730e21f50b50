'use strict';
// An IMAP session beside a second client, who delivers, flags and removes mail meanwhile. What a call says it has done
// must have happened, to the e-mail that was meant, and to no other; the second client looks at the end.
const { ImapFlow } = require('imapflow');
const { isDeepStrictEqual } = require('node:util');
const { Imap } = require('../..');
const { startDovecot } = require('../peers/mail/dovecot');
const { literal } = require('./machine');

// The view: for each mailbox { subject: flags }, the selected one, and the e-mails that the script holds.
const boxes = ['INBOX', 'Archive'];
let count = 1e5; // no subject is a part of another

// What the second client does. The session hears of it with its next command.
const others = (call, change, when = (view) => boxes.some((box) => Object.keys(view.mails[box]).length)) => ({
  weight: 2,
  when,
  make(random, view) {
    const box = random.pick(boxes.filter((name) => Object.keys(view.mails[name]).length));
    const subject = random.pick(Object.keys(view.mails[box]));
    return { text: `other.${call}(${literal(box)}, ${literal(subject)})`, then: (now) => change(now.mails[box], subject) };
  },
});
// What the session does with an e-mail that it has fetched. It must work while the e-mail is in the selected mailbox, and
// must say so when it does not.
const own = (text, change, mayFail = false) => ({
  weight: 2,
  when: (view) => view.held.length > 0,
  make(random, view) {
    const k = random.below(view.held.length);
    const { box, subject } = view.held[k];
    return {
      text: text(k),
      then(now, done) {
        const isThere = now.selected === box && subject in now.mails[box];
        if (done === true && !isThere) now.fault ??= 'done to a mail that is not there';
        if (done !== true && isThere && !mayFail) now.fault ??= 'refused';
        if (done === true && isThere) change(now, box, subject);
      },
    };
  },
});
const addFlag = (flags, flag) => [...new Set([...flags, flag])].sort();

const steps = {
  'mail comes': {
    weight: 3,
    make(random) {
      const [box, subject] = [random.pick(['INBOX', 'INBOX', 'Archive']), `m${++count}`];
      return { text: `other.deliver(${literal(box)}, ${literal(subject)})`, then: (view) => { view.mails[box][subject] = []; } };
    },
  },
  'another removes it': others('remove', (mails, subject) => { delete mails[subject]; }),
  'another flags it': others('flag', (mails, subject) => { mails[subject] = addFlag(mails[subject], '\\Flagged'); }),
  select: {
    weight: 2,
    make(random) {
      const box = random.pick(boxes);
      return { text: `i.SelectMailbox(${literal(box)})`, then: (view) => { view.selected = box; } };
    },
  },
  fetch: {
    weight: 3,
    when: (view) => view.selected && Object.keys(view.mails[view.selected]).length > 0,
    make(random, view) {
      const box = view.selected;
      const subject = random.pick(Object.keys(view.mails[box]));
      const how = random.pick(['fetch', 'fetchHeader', 'fetchAll']);
      return {
        text: `${how}(${literal(subject)})`,
        then(now, found) {
          if (found) now.held.push({ box, subject });
          else if (subject in now.mails[box]) now.fault ??= 'not found';
        },
      };
    },
  },
  flag: own((k) => `i.SetMailFlag(held[${k}], 'Answered', 1)`, (view, box, subject) => {
    view.mails[box][subject] = addFlag(view.mails[box][subject], '\\Answered');
  }),
  'mark as deleted': own((k) => `i.SetMailFlag(held[${k}], 'Deleted', 1)`, (view, box, subject) => {
    view.mails[box][subject] = addFlag(view.mails[box][subject], '\\Deleted');
  }),
  copy: own((k) => `i.Copy(held[${k}].GetImapUid(), true, 'Copies')`, (view, box, subject) => { view.mails.Copies[subject] = []; }, true),
  expunge: {
    weight: 2,
    when: (view) => view.selected,
    make: () => ({
      text: 'i.Expunge()',
      then(view) {
        const mails = view.mails[view.selected];
        for (const subject of Object.keys(mails)) if (mails[subject].includes('\\Deleted')) delete mails[subject];
      },
    }),
  },
  'a wrong command': { make: () => ({ text: "i.SelectMailbox('Nobody')", then: (view) => { view.selected = null; } }) },
  'connect again': {
    make: () => ({ text: "i.Disconnect() && i.Connect('127.0.0.1') && i.Login('joe', 'Secret1')", then: (view) => { view.selected = null; } }),
  },
};

module.exports = {
  steps,
  async open() {
    const mail = await startDovecot();
    const client = new ImapFlow({ host: '127.0.0.1', port: mail.port, secure: false, doSTARTTLS: false, auth: { user: 'joe', pass: 'Secret1' }, logger: false });
    await client.connect();
    const within = async (box, work) => {
      const lock = await client.getMailboxLock(box);
      try { return await work(); } finally { lock.release(); }
    };
    for (const box of ['Archive', 'Copies']) await client.mailboxCreate(box);
    const other = {
      deliver: (box, subject) => client.append(box, `Subject: ${subject}\r\nFrom: a@host.test\r\n\r\nabout ${subject}\r\n`),
      remove: (box, subject) => within(box, () => client.messageDelete({ header: { subject } })),
      flag: (box, subject) => within(box, () => client.messageFlagsAdd({ header: { subject } }, ['\\Flagged'])),
      empty: (box) => within(box, () => client.mailbox.exists && client.messageDelete('1:*')),
      look: (box) => within(box, async () => {
        const mails = {};
        if (!client.mailbox.exists) return mails;
        for await (const { envelope, flags } of client.fetch('1:*', { envelope: true, flags: true })) {
          mails[envelope.subject] = [...flags].filter((flag) => !/Seen|Recent/.test(flag)).sort();
        }
        return mails;
      }),
    };
    return { port: mail.port, other, close: () => client.logout() };
  },
  async begin({ port, other }) {
    for (const box of [...boxes, 'Copies']) await other.empty(box);
    const i = Object.assign(new Imap(), { Port: port, ReadTimeout: 10, PeekMode: true });
    if (!i.Connect('127.0.0.1') || !i.Login('joe', 'Secret1')) throw new Error(i.LastErrorText);
    const held = [];
    // Fetched e-mails are told by their subject: numbers are what is under test.
    const keep = (email) => Boolean(email && held.push(email));
    const uidOf = (subject) => {
      i.Noop(); // tells the session what has come
      return i.Search(`HEADER SUBJECT ${subject}`, true)?.GetId(0) ?? -1;
    };
    return {
      names: {
        i, other, held,
        fetch: (subject) => keep(i.FetchSingle(uidOf(subject), true)),
        fetchHeader: (subject) => keep(i.FetchSingleHeader(uidOf(subject), true)),
        fetchAll(subject) {
          i.Noop();
          const bundle = i.FetchSequence(1, i.NumMessages);
          for (let k = 0; k < (bundle?.MessageCount ?? 0); ++k) if (bundle.GetEmail(k).Subject === subject) return keep(bundle.GetEmail(k));
          return false;
        },
      },
      view: { mails: { INBOX: {}, Archive: {}, Copies: {} }, selected: null, held: [] },
      end: () => i.Disconnect(),
    };
  },
  async judge({ view }, { other }) {
    if (view.fault) return [view.fault];
    for (const box of Object.keys(view.mails)) if (!isDeepStrictEqual(await other.look(box), view.mails[box])) return [`what is in ${box}`];
    return [];
  },
};
