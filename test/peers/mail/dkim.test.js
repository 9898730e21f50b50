'use strict';
// Signatures of mail, exchanged with dkimpy and nodemailer, and checked with OpenSSL; keys from a real name server.
const assert = require('node:assert');
const crypto = require('node:crypto');
const path = require('node:path');
const { test } = require('node:test');
const nodemailer = require('nodemailer');
const { tolvane, run, must, lacks } = require('../../support');

const skip = lacks('dkimpy');
const { privateKey, publicKey } = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 });
const pem = privateKey.export({ type: 'pkcs1', format: 'pem' });
const der = publicKey.export({ type: 'spki', format: 'der' });

function peer(request) {
  const input = JSON.stringify({ key: pem, public: der.toString('base64'), ...request });
  return JSON.parse(run('/usr/bin/python3', [path.join(__dirname, 'dkim_peer.py')], { input, from: 'dkimpy' }));
}

function newDkim(settings = {}) {
  const key = new tolvane.PrivateKey();
  must(key, 'LoadPem', pem);
  const dkim = Object.assign(new tolvane.Dkim(), { DkimDomain: 'a.test', DkimSelector: 'k' }, settings);
  must(dkim, 'SetDkimPrivateKey', key);
  must(dkim, 'LoadPublicKey', 'k', 'a.test', publicKey.export({ type: 'spki', format: 'pem' }));
  return dkim;
}
function binData(message) {
  const data = new tolvane.BinData();
  must(data, 'AppendBinary', Buffer.from(message, 'latin1'));
  return data;
}
function sign(dkim, message) {
  const data = binData(message);
  must(dkim, 'DkimSign', data);
  return data.GetBinary().toString('latin1');
}
const verifies = (message, dkim = newDkim()) => dkim.DkimVerify(0, binData(message));
const base64 = (message) => Buffer.from(message, 'latin1').toString('base64');

const header = 'From: Joe <joe@a.test>\r\nTo:  b@b.test\r\nSUBJECT: a\r\n\tfolded   subject  \r\nReceived: 1\r\nReceived: 2\r\n\r\n';
const bodies = {
  'empty': '', 'an empty line': '\r\n', 'blanks alone': ' \t \r\n\r\n', 'no final line end': 'a', 'empty lines at the end': 'a  b\t\r\n \r\n\r\n\r\n',
  'blanks everywhere': '\r\n  a \t b\t\r\n\tc\r\n', 'a NUL byte': 'a\0b\r\nc \0\r\n', 'a CR alone': 'a \rb\r\n', 'eight bits': 'Gr\xfc\xdfe\r\n',
  'long': `${'x'.repeat(70)} y\r\n`.repeat(3000),
};

test('the peer accepts what is signed here, and the other way round', { skip }, () => {
  const cases = Object.entries(bodies).flatMap(([name, body]) =>
    [['relaxed', 'rsa-sha256', 0], ['simple', 'rsa-sha256', 0], ['relaxed', 'rsa-sha1', 0], ['simple', 'rsa-sha256', 3], ['relaxed', 'rsa-sha256', 100]]
      .map(([canon, algorithm, length]) => ({ name: `${name}, ${canon}, ${algorithm}, ${length}`, message: header + body, canon, algorithm, length })));
  const ours = cases.map(({ message, canon, algorithm, length }) =>
    sign(newDkim({ DkimCanon: canon, DkimAlg: algorithm, DkimBodyLengthCount: length, DkimHeaders: 'from:to:subject:received:received:from:cc' }), message));
  const answer = peer({
    verify: ours.map(base64),
    sign: cases.flatMap(({ message, canon, algorithm, length }) =>
      ['simple', 'relaxed'].map((other) => [base64(message), canon, other, algorithm, length > 0])),
  });
  cases.forEach(({ name }, i) => {
    assert.ok(verifies(ours[i]), `here: ${name}`);
    assert.ok(answer.verified[i], `there: ${name}`);
    for (const signed of answer.signed.slice(2 * i, 2 * i + 2)) {
      const dkim = newDkim();
      assert.ok(verifies(Buffer.from(signed, 'base64').toString('latin1'), dkim), `from there: ${name}\n${dkim.LastErrorText}`);
    }
  });
});

// Over a header and a body in the simple form.
function signedByHand(tags, body, padding) {
  const from = 'From:  Joe <joe@a.test>\r\n';
  const hash = crypto.createHash('sha256').update(body).digest('base64');
  const field = `DKIM-Signature: ${tags}; d = a.test; s=k\r\n ; h= From : x; bh=${hash};\r\n b=`;
  const signature = crypto.sign('sha256', Buffer.from(from + field), { key: privateKey, padding }).toString('base64');
  return `${field}${signature}\r\n${from}\r\n${body}`;
}

test('both see the same in messages that were changed', { skip }, async () => {
  const good = sign(newDkim(), `${header}a\r\n`);
  const folded = good.replace(/ b=/, ' b=\r\n ');
  const limited = sign(newDkim({ DkimBodyLengthCount: 3 }), `${header}a\r\n`);
  const transport = nodemailer.createTransport({
    streamTransport: true, buffer: true, dkim: { domainName: 'a.test', keySelector: 'k', privateKey: pem } });
  const { message } = await transport.sendMail({ from: 'ü <a@a.test>', to: 'b@a.test', subject: 'ü'.repeat(90), text: 'a', html: '<p>a' });
  const cases = {
    'as it was': [good, true],
    'folded behind b=': [folded, true],
    'without c=': [signedByHand('v=1; a=rsa-sha256', 'a  b\r\n'), true],
    'blanks around the tags, simple header alone': [signedByHand('v = 1; a =rsa-sha256 ;\r\n c = simple ', 'a  b\r\n'), true],
    'an unknown algorithm': [signedByHand('v=1; a=rsa-sha512', 'a  b\r\n'), false],
    'from nodemailer': [message.toString('latin1'), true],
    'other blanks in a field': [good.replace('To:  b', 'TO:\r\n b'), true],
    'another field': [good.replace('Joe', 'Jim'), false],
    'a second sender': [`From: x@evil.test\r\n${good}`, false],
    'a second sender below': [good.replace('\r\n\r\n', '\r\nFrom: x@evil.test\r\n\r\n'), false],
    'more behind a NUL byte': [`${good}\0evil`, false],
    'a longer body': [`${good}b\r\n`, false],
    'more behind the signed length': [`${limited}b\r\n`, true],
    'another signed length': [limited.replace('l=3', 'l=1'), false],
    'more empty lines': [`${good}\r\n\r\n`, true],
    'another signature': [good.replace(/ b=.{9}/, ' b=AAAAAAAAA'), false],
    'an empty signature': [good.replace(/ b=[^;:]*?(?=\r\n\S)/s, ' b='), false],
  };
  const seen = peer({ verify: Object.values(cases).map(([text]) => base64(text)) }).verified;
  Object.entries(cases).forEach(([name, [text, expected]], i) =>
    assert.deepStrictEqual([name, verifies(text), seen[i]], [name, expected, expected]));
  const unsigned = sign(newDkim({ DkimHeaders: 'to:subject' }), `${header}a\r\n`);
  assert.ok(!verifies(unsigned), 'nobody signed the sender');
  assert.ok(!verifies(`From : x@evil.test\r\n${good}`), 'old programs read this second sender');
  assert.ok(verifies(signedByHand('v=1; a=rsa-sha256', 'a\r\n', crypto.constants.RSA_PKCS1_PSS_PADDING)), 'the newer padding');
});

// No living program signs with DomainKeys. What is signed is easily written down, and OpenSSL knows the rest.
test('DomainKeys', () => {
  const signature = /^DomainKey-Signature: q=dns; a=rsa-sha1; c=(\S+);\r\n d=a.test; s=k;\r\n h=(\S+);\r\n b=([^;]*?)\r\n(?=\S)/;
  for (const [canon, body, signedText] of [
    ['nofws', 'a b\r\n \r\n', 'From:Joe<joe@a.test>\r\nSubject:ab\r\n\r\nab\r\n'],
    ['simple', 'a b\r\n\r\n', 'From: Joe <joe@a.test>\r\nSubject: a\r\n b\r\n\r\na b\r\n'],
    ['nofws', '', 'From:Joe<joe@a.test>\r\nSubject:ab\r\n'],
    ['simple', '\r\n\r\n', 'From: Joe <joe@a.test>\r\nSubject: a\r\n b\r\n'],
  ]) {
    const dkim = newDkim({ DomainKeyCanon: canon, DomainKeyDomain: 'a.test', DomainKeySelector: 'k', DomainKeyHeaders: 'subject:cc:FROM' });
    const key = new tolvane.PrivateKey();
    must(key, 'LoadPem', pem);
    must(dkim, 'SetDomainKeyPrivateKey', key);
    const message = `From: Joe <joe@a.test>\r\nSubject: a\r\n b\r\n\r\n${body}`;
    const data = binData(message);
    must(dkim, 'DomainKeySign', data);
    const text = data.GetBinary().toString('latin1');
    const [field, c, h, b] = text.match(signature);
    assert.deepStrictEqual([c, h, text.slice(field.length)], [canon, 'from:subject', `${message}\r\n`]);
    assert.ok(crypto.verify('sha1', Buffer.from(signedText), publicKey, Buffer.from(b, 'base64')), `${canon} ${JSON.stringify(body)}`);
    must(dkim, 'DomainKeyVerify', 0, data);

    // Without a list all fields below are signed.
    const made = crypto.sign('sha1', Buffer.from(signedText), privateKey).toString('base64');
    const foreign = `X: y\r\nDomainKey-Signature: a=rsa-sha1; c=${canon}; d=a.test; s=k; b=${made}\r\n${message}`;
    must(dkim, 'DomainKeyVerify', 0, binData(foreign));
    assert.ok(!dkim.DomainKeyVerify(0, binData(foreign.replace('Joe', 'Jim'))));
    assert.ok(!dkim.DomainKeyVerify(0, binData(`From: x@evil.test\r\n${text}`)));
  }
});

function lookUp(program, record, message, other, key) { // runs in a network of its own
  const { Dkim, BinData } = require(program);
  const { spawn, spawnSync } = require('node:child_process');
  const words = record.match(/.{1,200}/g).join(',');
  const server = spawn('dnsmasq', ['-k', '--conf-file=/dev/null', '--no-resolv', '--no-hosts', '--local=/test/', '--user=root',
    '--listen-address=127.0.0.1', '--bind-interfaces', `--txt-record=k._domainkey.a.test,${words}`, '--txt-record=old._domainkey.a.test,v=DKIM1; p='], { stdio: 'ignore' });
  for (let i = 0; i < 500 && spawnSync('grep', ['-q', ':0035 ', '/proc/net/udp']).status !== 0; i++) spawnSync('sleep', ['0.01']);
  const data = new BinData();
  data.AppendEncoded(message, 'base64');
  const dkim = new Dkim();
  const found = [dkim.DkimVerify(0, data), JSON.parse(dkim.VerifyInfo), dkim.PrefetchPublicKey('old', 'a.test'), dkim.PrefetchPublicKey('none', 'a.test')];
  const task = dkim.PrefetchPublicKeyAsync(' k ', 'a.test');
  task.Run();
  while (!task.Finished) task.SleepMs(5);
  const otherData = new BinData();
  otherData.AppendEncoded(other, 'base64');
  dkim.LoadPublicKey('k', 'mail.bank.test', key);
  const stranger = dkim.DkimVerify(0, otherData);
  server.kill('SIGKILL');
  console.log(JSON.stringify([...found, task.GetResultBool(), dkim.DkimVerify(0, data), JSON.parse(dkim.VerifyInfo).publicKey, stranger]));
}

test('keys from a name server', { skip: lacks('dnsmasq') }, () => {
  const loopbackUp = `import fcntl, socket, struct
s = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
fcntl.ioctl(s, 0x8914, struct.pack('16sH14s', b'lo', 1, b''))`;
  // The key of "k" at "mail.bank.test" says nothing about "k.mail" at "bank.test".
  const script = 'echo nameserver 127.0.0.1 >/etc/resolv.conf; python3 -c "$0" && exec "$@"';
  const key = der.toString('base64');
  const found = run('unshare', ['-n', 'sh', '-c', script, loopbackUp, process.execPath, '-e', `(${lookUp})(...process.argv.slice(1))`,
    path.join(__dirname, '../../..'), `v=DKIM1; k=rsa; p=${key}`, base64(sign(newDkim(), `${header}a\r\n`)),
    base64(sign(newDkim({ DkimSelector: 'k.mail', DkimDomain: 'bank.test' }), header)), key], { from: 'dnsmasq' });
  const info = { domain: 'a.test', selector: 'k', publicKey: key, canonicalization: 'relaxed/relaxed', algorithm: 'rsa-sha256',
    signedHeaders: 'mime-version:date:message-id:subject:from:to:content-type', verified: 'yes' };
  assert.deepStrictEqual(JSON.parse(found), [true, info, false, false, true, true, null, false]);
});
