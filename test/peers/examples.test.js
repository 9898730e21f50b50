'use strict';
// Every program in examples/ does what its first line says.
const test = require('node:test');
const assert = require('node:assert');
const { spawn } = require('node:child_process');
const { once } = require('node:events');
const crypto = require('node:crypto');
const fs = require('node:fs');
const net = require('node:net');
const path = require('node:path');
const tls = require('node:tls');
const zlib = require('node:zlib');
const { scratch, run, dataFile, freePort, serve, lacks, playServer } = require('../support');
const dovecot = require('./mail/dovecot');

const dir = scratch();
const folder = path.join(__dirname, '../../examples');
const program = (name, ...args) => run(name, args, { cwd: dir() }).toString();
program('openssl', 'req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=Ada', '-keyout', 'key.pem', '-out', 'cert.pem');
program('openssl', 'pkcs12', '-export', '-inkey', 'key.pem', '-in', 'cert.pem', '-passout', 'pass:secret', '-out', 'key.pfx');
dir('list.xml', '<list xmlns="urn:x">\n  <item name="b" a="1"/>\n  <item name="a">x &amp; y</item>\n</list>');

const checks = {
  first: (example) => assert.match(example(), /Tea 4\.50 EUR[^]*true - and after a change: false[^]*missing\.xml/),
  'folder-to-utf8'(example) {
    const files = [dir('texts/sub/old.txt', Buffer.from('Grüße', 'latin1')), dir('texts/new.txt', 'Grüße')];
    assert.strictEqual(example('texts', 'windows-1252'), 'converted sub/old.txt\n');
    assert.deepStrictEqual(files.map((file) => fs.readFileSync(file, 'utf8')), ['Grüße', 'Grüße']);
  },
  'table-to-csv'(example) {
    dir('page.html', '<h1>Prices</h1><table><tr><th>Name<th>Price<tr><td><b>Tea</b>, green<td>4 &euro;</table>');
    assert.deepStrictEqual(example('page.html').trim().split(/\r?\n/), ['Name,Price', '"Tea, green",4 €']);
  },
  'sign-file'(example) {
    assert.strictEqual(example('list.xml', 'key.pfx', 'secret'), 'signed by Ada\n');
    program('openssl', 'cms', '-verify', '-binary', '-inform', 'DER', '-in', 'list.xml.p7s', '-content', 'list.xml', '-CAfile', 'cert.pem');
  },
  'pfx-to-pem'(example) {
    dir('both.pem', example('key.pfx', 'secret'));
    assert.strictEqual(program('openssl', 'pkey', '-pubout', '-in', 'both.pem'), program('openssl', 'x509', '-pubkey', '-noout', '-in', 'both.pem'));
  },
  'compress-with-progress'(example) {
    const log = 'a line of a log\n'.repeat(100000);
    assert.match(example(dir('app.log', log)), /#\] 100 %/);
    assert.strictEqual(zlib.gunzipSync(fs.readFileSync(dir('app.log.gz'))).toString(), log);
  },
  'sort-xml': (example) =>
    assert.strictEqual(example('list.xml', 'name'), '<list xmlns="urn:x"><item name="a">x &amp; y</item><item a="1" name="b"></item></list>\n'),
  'encrypt-with-password': (example) => assert.match(example('Grüße', 'secret'), /decrypted: Grüße\nwith another password: null/),
  'zip-folder'(example) {
    dir('papers/a/note.txt', 'note');
    assert.match(example('papers', 'papers.zip', 'secret'), /a\/note\.txt 4/);
    assert.strictEqual(program('7zz', 'e', '-so', '-psecret', 'papers.zip', 'papers/a/note.txt'), 'note');
  },
  'login-token'(example) {
    const [token, ...answers] = example('ada', 'secret').trim().split('\n');
    const [text, mac] = [token.slice(0, token.lastIndexOf('.')), token.split('.')[2]];
    assert.strictEqual(mac, crypto.createHmac('sha256', 'secret').update(text).digest('base64url'));
    assert.deepStrictEqual(answers, ['the secret gives ada', 'another one gives null']);
  },
  'hash-files'(example) {
    assert.strictEqual(example('list.xml', 'key.pfx'), program('sha256sum', 'list.xml', 'key.pfx'));
    assert.throws(() => example('missing.txt'), /No such file/);
  },
  'verify-certificate'(example) {
    const [cert, issuer, root] = ['rsa', 'ca', 'root'].map((name) => dataFile(`pki/signers/${name}.pem`));
    assert.match(example(cert, issuer, root), /^CN=rsa.*\n.*\n.*\ntrusted\n$/);
    const both = dir('issuers.pem', fs.readFileSync(issuer, 'utf8') + fs.readFileSync(root, 'utf8'));
    assert.match(example(cert, both, 'cert.pem'), /NOT trusted/);
  },
  'sign-xml'(example) {
    dir('signed.xml', example('list.xml', 'key.pfx', 'secret'));
    program('xmlsec1', '--verify', '--trusted-pem', 'cert.pem', 'signed.xml');
  },
  'make-email'(example) {
    dir('logo.png', 'picture');
    assert.match(example('mail.eml', 'logo.png', 'list.xml'), /^mail\.eml \d+ bytes with list\.xml\n$/);
    const script = `import email.policy as p, email; m = email.message_from_file(open('mail.eml'), policy=p.default)
print(m['to'], [part.get_filename() or part.get_content_type() for part in m.walk() if not part.is_multipart()])`;
    assert.strictEqual(program('python3', '-c', script), "Grace <grace@example.com> ['text/plain', 'text/html', 'logo.png', 'list.xml']\n");
  },
  async 'send-email'(example) {
    const letter = dir('letter.eml', 'From: Ada <ada@example.com>\r\nTo: grace@example.com, nobody@example.com\r\n\r\nHi\r\n');
    const peer = await playServer(null, ['220 hi\r\n', /EHLO.*\r\n/, '250 ok\r\n', /MAIL.*\r\n/, '250 ok\r\n', /RCPT.*\r\n/, '250 ok\r\n',
      /RCPT.*\r\n/, '550 who?\r\n', /DATA\r\n/, '354 go\r\n', /\r\n\.\r\n/, '250 ok\r\n', /QUIT\r\n/, '221 bye\r\n']);
    assert.strictEqual(example(letter, '127.0.0.1', peer.port), 'sent to 1\n');
    assert.throws(() => example(letter, '127.0.0.1', freePort()), /Cannot send .*: ConnectFailed/);
  },
  async 'web-socket'(example) {
    const port = freePort();
    await serve(null, [process.execPath, path.join(__dirname, '../js/http/web_socket_server.js'), port], { port });
    assert.strictEqual(example(`http://127.0.0.1:${port}/`, 'hello', 'parts'), 'hello\nGrüße\n');
    assert.throws(() => example(`http://127.0.0.1:${freePort()}/`), /cannot be reached/);
  },
  async 'sign-in'() {
    const { OAuth2Server } = await import('oauth2-mock-server');
    const provider = new OAuth2Server();
    await provider.issuer.keys.generate('RS256');
    await provider.start(undefined, '127.0.0.1');
    const { url } = provider.issuer;
    const child = spawn(process.execPath, [path.join(folder, 'sign-in.js'), `${url}/authorize`, `${url}/token`, 'app'], { cwd: dir(), env: process.env });
    let output = '';
    for await (const text of child.stdout.setEncoding('utf8')) {
      output += text;
      const page = /^http.*(?=\n)/m.exec(text);
      if (page) assert.match(await (await fetch(page[0])).text(), /Thank you/);
    }
    assert.match(output, /signed in, for 3600 seconds/);
    await provider.stop();
  },
  async 'save-mailbox'(example, t) {
    if (dovecot.skip) return t.skip(dovecot.skip);
    const mail = await dovecot.startDovecot();
    const save = () => example('localhost', mail.port, 'joe', 'INBOX', 'saved');
    const add = (text) => mail.doveadm('save', '-u', 'joe', '-m', 'INBOX', mail.dir('new.eml', text));
    process.env.IMAP_PASSWORD = 'Secret1';
    ['Subject: one\n\nText\n', 'Subject: two\n\nText\n'].forEach(add);
    assert.strictEqual(save(), 'saved 2 of 2\n');
    add('Subject: three\n\nText\n');
    assert.strictEqual(save(), 'saved 1 of 3\n');
    const [first] = fs.readdirSync(dir('saved')).sort();
    assert.strictEqual(fs.readFileSync(dir(`saved/${first}`), 'utf8'), 'Subject: one\r\n\r\nText\r\n');
  },
  async 'watch-mailbox'(example, t) {
    if (dovecot.skip) return t.skip(dovecot.skip);
    const mail = await dovecot.startDovecot();
    const child = spawn(process.execPath, [path.join(folder, 'watch-mailbox.mjs'), 'localhost', mail.port, 'joe'],
      { env: { ...process.env, IMAP_PASSWORD: 'Secret1' } });
    t.after(() => child.kill());
    let output = '';
    for await (const text of child.stdout.setEncoding('utf8')) {
      output += text;
      if (output.endsWith('are there\n')) mail.doveadm('save', '-u', 'joe', '-m', 'INBOX', mail.dir('new.eml', 'From: ada@a.test\nSubject: Grüße\n\nHi\n'));
      if (output.endsWith('Grüße\n')) child.kill();
    }
    assert.strictEqual(output, '0 e-mails are there\nada@a.test: Grüße\n');
  },
  async 'merge-mail'(example) {
    dir('people.csv', 'name,mail\n"Ada, the first",ada@a.test\nBob,bob@a.test\n');
    const letter = dir('merged.eml', 'From: me@a.test\r\nSubject: For {name}\r\n\r\nDear {name}\r\n');
    const peer = await playServer(null, ['220 hi\r\n', /EHLO.*\r\n/, '250 ok\r\n', /MAIL.*\r\n/, '250 ok\r\n', /RCPT TO:<ada@a.test>\r\n/, '250 ok\r\n',
      /DATA\r\n/, '354 go\r\n', /For Ada, the first\r\n[^]*Dear Ada, the first[^]*\r\n\.\r\n/, '250 ok\r\n', /MAIL.*\r\n/, '250 ok\r\n',
      /RCPT TO:<bob@a.test>\r\n/, '550 who?\r\n', /RSET\r\n/, '250 ok\r\n', /QUIT\r\n/, '221 bye\r\n']);
    assert.strictEqual(example('people.csv', letter, '127.0.0.1', peer.port), 'ada@a.test sent\nbob@a.test NOT sent: NoValidRecipients, 550\n');
    await peer.heard();
  },
  async 'check-certificates'(example) {
    program('openssl', 'req', '-x509', '-new', '-key', 'key.pem', '-subj', '/CN=Ada', '-days', '100', '-out', 'long.pem');
    const serve = async (cert) => (await playServer(null, [{ tls: { key: fs.readFileSync(dir('key.pem')), cert: fs.readFileSync(dir(cert)) } }, Infinity])).port;
    assert.match(example(`localhost:${await serve('long.pem')}`), /^localhost:\d+: 99 days, until .* GMT\n$/);
    assert.throws(() => example(`localhost:${freePort()}`), /1 !== 0/);
    const port = await serve('cert.pem'); // for 30 days, less some seconds
    assert.throws(() => example(`localhost:${port}`), /1 !== 0/);
  },
  async 'collect-mail'(example) {
    const peer = await playServer(null, ['+OK hi\r\n', /USER joe\r\n/, '+OK\r\n', /PASS Secret1\r\n/, '+OK\r\n', /UIDL\r\n/, '+OK\r\n1 a/../b\r\n.\r\n',
      /LIST 1\r\n/, '+OK 1 9\r\n', /RETR 1\r\n/, '+OK\r\nA: b\r\n\r\nc\r\n.\r\n', /DELE 1\r\n/, '+OK\r\n', /QUIT\r\n/, '+OK\r\n']);
    process.env.POP3_PASSWORD = 'Secret1';
    assert.strictEqual(example('localhost', peer.port, 'joe', 'collected'), 'collected 1\n');
    assert.strictEqual(fs.readFileSync(dir('collected/a%2F..%2Fb.eml'), 'utf8'), 'A: b\r\n\r\nc\r\n');
    await peer.heard();
  },
  'read-mail'(example) {
    const sender = ['-signer', 'cert.pem', '-inkey', 'key.pem', '-subject', 'Hello', '-from', 'Ada'];
    dir('text', 'Content-Type: text/plain\n\nHi Grace\n');
    assert.match(example(dir('simple.eml', 'Subject: Short\n\nHi\n')), /^Short, from .*\nHi/);
    program('openssl', 'smime', '-sign', '-in', 'text', ...sender, '-out', 'signed.eml');
    program('openssl', 'smime', '-encrypt', '-aes128', '-in', 'signed.eml', ...sender.slice(4), '-out', 'sealed.eml', 'cert.pem');
    for (const args of [['signed.eml'], ['sealed.eml', 'key.pfx', 'secret']]) {
      assert.match(example(...args), /^Hello, from Ada\nsigned by Ada *\nHi Grace/);
    }
    dir('forged.eml', fs.readFileSync(dir('signed.eml'), 'latin1').replace('Hi', 'Ho'));
    assert.match(example('forged.eml'), /signed by Ada - NOT VALID/);
  },
  async 'fetch-page'(example) {
    const port = freePort(), url = `http://127.0.0.1:${port}/page.bin`;
    assert.throws(() => example(url, 'got.bin'), /Cannot fetch .*: nobody listens there/);
    const page = fs.readFileSync(dir('page.bin', crypto.randomBytes(500000)));
    const server = await serve(null, ['python3', '-m', 'http.server', '--bind', '127.0.0.1', port], { port, cwd: dir() });
    assert.match(example(url, 'got.bin'), /\[#{50}\] 100 %\nwrote got\.bin\n$/);
    assert.ok(fs.readFileSync(dir('got.bin')).equals(page));
    assert.throws(() => example(`${url}x`, 'none'), /Cannot fetch .*: the server says 404 File not found/);
    await server.stop();
  },
  async 'mirror-folder'(example, t) {
    if (lacks('vsftpd')) return t.skip(lacks('vsftpd'));
    const { port, root } = await require('./ftp/servers').start('vsftpd', t);
    const mirror = (from = 'mirrored') => example(from, 'localhost', port, 'anonymous', 'x', 'backup');
    dir('mirrored/a.txt', 'a');
    dir('mirrored/sub/b.txt', 'b');
    dir('mirrored/c.tmp', 'c');
    assert.strictEqual(mirror(), 'sent a.txt\nsent sub/b.txt\n');
    fs.rmSync(dir('mirrored/a.txt'));
    assert.strictEqual(mirror(), 'deleted a.txt\n');
    assert.throws(() => mirror('mistyped'), /SyncRemoteTree failed/);
    assert.strictEqual(fs.readFileSync(path.join(root, 'backup/sub/b.txt'), 'utf8'), 'b');
  },
  async 'upload-folder'(example, t) {
    if (lacks('sshd')) return t.skip(lacks('sshd'));
    const { dir: keys, startSshd } = require('./ssh/ssh_peer');
    const { port } = await startSshd(t);
    const fingerprint = program('ssh-keygen', '-l', '-E', 'md5', '-f', keys('host.pub')).match(/MD5:(\S+)/)[1];
    fs.chmodSync(keys(), 0o777); // joe writes there
    dir('site/index.html', 'home');
    dir('site/img/logo.png', 'logo');
    const upload = () => example('site', '127.0.0.1', port, `ssh-rsa 2048 ${fingerprint}`, 'joe', keys('user'), 'www');
    assert.strictEqual(upload(), 'sent img\nsent index.html\nsent img/logo.png\n');
    dir('site/index.html', 'home, sweet home');
    assert.strictEqual(upload(), 'sent index.html\n');
    assert.strictEqual(fs.readFileSync(keys('www/index.html'), 'utf8'), 'home, sweet home');
  },
  async 'open-tunnel'(example, t) {
    if (lacks('sshd')) return t.skip(lacks('sshd'));
    const { dir: keys, startSshd } = require('./ssh/ssh_peer');
    const { port } = await startSshd(t);
    const fingerprint = program('ssh-keygen', '-l', '-E', 'md5', '-f', keys('host.pub')).match(/MD5:(\S+)/)[1];
    const [localPort, service] = [freePort(), await playServer(t, ['hello from behind\n'])];
    await serve(t, [process.execPath, path.join(folder, 'open-tunnel.js'), localPort, `127.0.0.1:${service.port}`, '127.0.0.1', port,
      `ssh-rsa 2048 ${fingerprint}`, 'joe', keys('user')], { port: localPort });
    const client = net.connect(localPort, '127.0.0.1');
    assert.strictEqual(String((await once(client, 'data'))[0]), 'hello from behind\n');
    client.destroy(); // before the end of the tunnel resets it
  },
  async 'call-service'(example, t) {
    const port = freePort(), url = `http://127.0.0.1:${port}/orders`;
    const service = `require('http').createServer(async (request, response) => {
      if (request.headers.authorization !== 'Bearer t0k') response.statusCode = 401;
      const { item } = JSON.parse(await require('stream/consumers').text(request) || '{}');
      response.end(JSON.stringify({ orders: item ? [item] : [] }));
    }).listen(${port}, '127.0.0.1')`;
    await serve(t, [process.execPath, '-e', service], { port });
    assert.throws(() => example(url), /The service says 401/);
    process.env.SERVICE_TOKEN = 't0k';
    assert.deepStrictEqual(JSON.parse(example(url)), { orders: [] });
    assert.deepStrictEqual(JSON.parse(example(url, '{"item": "tea"}')), { orders: ['tea'] });
  },
  async 'serve-tls'(example, t) {
    const port = freePort();
    await serve(t, [process.execPath, path.join(folder, 'serve-tls.mjs'), port, 'key.pfx', 'secret'], { port, cwd: dir() });
    const client = tls.connect({ port, host: '127.0.0.1', ca: fs.readFileSync(dir('cert.pem')), checkServerIdentity() {} });
    client.write('Grüße\r\n');
    assert.strictEqual(String((await once(client, 'data'))[0]), 'GRÜSSE\r\n');
    client.destroy();
  },
  async 'run-command'(example, t) {
    if (lacks('sshd')) return t.skip(lacks('sshd'));
    const { dir: keys, startSshd } = require('./ssh/ssh_peer');
    const { port } = await startSshd(t);
    const fingerprint = program('ssh-keygen', '-l', '-E', 'md5', '-f', keys('host.pub')).match(/MD5:(\S+)/)[1];
    const call = (known, command) => example('127.0.0.1', port, `ssh-rsa 2048 ${known}`, 'joe', keys('user'), command);
    assert.strictEqual(call(fingerprint, 'echo hello; sleep 0.1; echo $USER'), 'hello\njoe\n');
    assert.throws(() => call(fingerprint, 'exit 3'), /3 !== 0/);
    assert.throws(() => call('00:11', 'true'), new RegExp(`has the key ssh-rsa 2048 ${fingerprint}`));
  },
};

for (const file of fs.readdirSync(folder)) {
  test(file, (t) => checks[path.parse(file).name]((...args) => program(process.execPath, path.join(folder, file), ...args), t));
}
