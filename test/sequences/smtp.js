'use strict';
// A MailMan that sends to lists, over a server that has limits, refuses, and hangs up. Who got a message must be who is
// said to have got it, once; and nobody else's mail may suffer.
const { isDeepStrictEqual } = require('node:util');
const { Email, EmailBundle, MailMan, StringArray } = require('../..');
const { literal } = require('./machine');
const record = require('./recorder');

// What the server does stands in the addresses and subjects: see below.
async function moodyServer(hear) {
  const seen = new Set();
  const server = require('node:net').createServer({ noDelay: true }, (socket) => {
    let [text, to, inData, refusals] = ['', [], false, 0];
    const say = (line) => socket.write(`${line}\r\n`);
    const hangUp = (line) => (say(line), socket.end());
    say('220 mx.test');
    const answers = {
      EHLO: () => say('250-mx.test\r\n250-PIPELINING\r\n250 8BITMIME'),
      MAIL: (line) => (to = [], /<stranger/.test(line) ? say('550 not you') : say('250 ok')),
      RCPT(line) {
        const address = /<(.*)>/.exec(line)[1];
        if (/^none/.test(address)) return ++refusals > 5 ? hangUp('421 too many errors') : say('550 nobody');
        if (/^moody/.test(address) && !seen.has(address)) return seen.add(address), hangUp('421 come again');
        if (to.length >= 20) return say('452 too many recipients');
        to.push(address);
        say('250 ok');
      },
      DATA: () => (to.length ? (inData = true, text = `\r\n${text}`, say('354 go on')) : say('554 for whom?')),
      QUIT: () => hangUp('221 bye'),
    };
    socket.on('error', () => {}).on('data', (data) => {
      text += data.toString('latin1');
      for (let end; (end = text.indexOf(inData ? '\r\n.\r\n' : '\r\n')) >= 0 && !socket.writableEnded;) {
        const line = text.slice(0, end);
        text = text.slice(end + (inData ? 5 : 2));
        if (!inData) {
          (answers[line.slice(0, 4)] ?? (() => say('250 ok')))(line);
          continue;
        }
        inData = false;
        if (!line) { // an empty message, for nobody
          say('250 taken');
          continue;
        }
        const subject = /^Subject: (.*)$/m.exec(line)?.[1].trim();
        if (subject === 'spam') say('554 we do not want this');
        else {
          hear({ to, subject, body: line.replace(/^.+?\r\n\r\n/s, '').trim() });
          if (subject === 'silence') socket.destroy();
          else say('250 taken');
        }
      }
    });
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  return server.address().port;
}

let count = 0;
function people(random) {
  const refused = random.pick([0, 0.1, 0.3]);
  const list = Array.from({ length: 1 + random.below(random.pick([1, 2, 3, 5, 25])) }, () => `${random.chance(refused) ? 'none' : 'friend'}${++count}@x.test`);
  if (random.chance(0.2)) list[random.below(list.length)] = `moody${++count}@x.test`;
  return list;
}

const setting = (name, values) => ({ make(random) {
  const value = random.pick(values);
  return { text: `m.${name} = ${literal(value)}`, then: (view) => { view[name] = value; } };
} });
// `messages`: how many there are for these people; it is one for each when they don't hear of each other.
const sending = (how, { each = false } = {}) => ({
  weight: 3,
  make(random) {
    const [to, subject] = [people(random), random.pick(['news', 'news', 'news', 'spam', 'silence'])];
    const sender = random.pick(['me@x.test', 'me@x.test', 'me@x.test', 'stranger@x.test']);
    return {
      text: `${how}(${literal(sender)}, ${literal(to)}, ${literal(subject)})`,
      then(view, { done, sent, bad, heard }) {
        const fault = (what) => { view.fault ??= `${how}: ${what}`; };
        const got = heard.flatMap((mail) => mail.to);
        if (new Set(got).size !== got.length) fault('somebody got it twice');
        if (heard.some((mail) => mail.subject !== subject || !mail.body.startsWith('Hello'))) fault('another message');
        if (subject !== 'silence' && !isDeepStrictEqual([...got].sort(), [...sent].sort())) fault('others than those named got it');
        if (bad.some((address) => sent.includes(address))) fault('refused and sent');
        const reachable = to.filter((address) => !address.startsWith('none'));
        const isWanted = subject === 'news' && !sender.startsWith('stranger');
        const oneStopsAll = view.AllOrNone && !each && !(view.SendIndividual && how === 'sendToList');
        if (!isWanted) return void (done && fault('called a success'));
        if (oneStopsAll && (reachable.length < to.length || to.length > 20)) return;
        if (!isDeepStrictEqual([...reachable].sort(), [...sent].sort())) return fault('somebody did not get it');
        if (!isDeepStrictEqual(to.filter((address) => !reachable.includes(address)).sort(), [...bad].sort())) fault('others than those named were refused');
        if (done !== (each ? reachable.length === to.length : reachable.length > 0)) fault(`gave ${done}`);
      },
    };
  },
});

module.exports = {
  steps: {
    'set pipelining': setting('SmtpPipelining', [true, false]),
    'set AllOrNone': setting('AllOrNone', [true, false]),
    'set SendIndividual': setting('SendIndividual', [true, false]),
    'set AutoSmtpRset': setting('AutoSmtpRset', [true, false]),
    'send an e-mail': sending('send'),
    'send a finished one': sending('sendMime'),
    'send to a list': sending('sendToList'),
    'send a bundle': sending('sendBundle', { each: true }),
    'end the session': { make: () => ({ text: 'm.CloseSmtpConnection()' }) },
  },
  async open() {
    const server = await record(moodyServer);
    return { port: server.place, heard: server.heard, close: server.close };
  },
  async begin({ port, heard }) {
    const m = Object.assign(new MailMan(), { SmtpHost: '127.0.0.1', SmtpPort: port, ReadTimeout: 10 });
    heard();
    const texts = (list) => Array.from({ length: list.Count }, (_, k) => list.GetString(k));
    const outcome = (done) => ({ done, sent: texts(m.GetSentToEmailAddrs()), bad: texts(m.GetBadEmailAddrs()), heard: heard() });
    const email = (From, to, Subject) => {
      const made = Object.assign(new Email(), { From, Subject, Body: 'Hello NAME' });
      for (const address of to) made.AddTo('', address);
      return made;
    };
    return {
      names: {
        m,
        send: (from, to, subject) => outcome(m.SendEmail(email(from, to, subject))),
        sendMime: (from, to, subject) => outcome(m.SendMime(from, to.join(', '), `Subject: ${subject}\r\n\r\nHello`)),
        sendToList(from, to, subject) {
          const list = new StringArray();
          for (const address of to) list.Append(address);
          return outcome(m.SendToDistributionList(email(from, [], subject), list));
        },
        sendBundle(from, to, subject) {
          const bundle = new EmailBundle();
          for (const address of to) bundle.AddEmail(email(from, [address], subject));
          return outcome(m.SendBundle(bundle));
        },
      },
      view: { SendIndividual: m.SendIndividual, AllOrNone: m.AllOrNone },
      end: () => m.CloseSmtpConnection(),
    };
  },
  judge: async ({ view }) => (view.fault ? [view.fault] : []),
};
