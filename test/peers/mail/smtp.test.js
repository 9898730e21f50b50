'use strict';
// MailMan sends through Postfix: every login, both kinds of TLS, and messages that try to say commands.
const assert = require('node:assert');
const fs = require('node:fs');
const { before, test } = require('node:test');
const { tolvane, scratch, run, must, freePort, serve, lacks } = require('../../support');

const { MailMan, Email, Ssh, StringArray } = tolvane;
const dir = scratch();
const [plain, implicit] = [freePort(), freePort()];
const skip = lacks('postfix');

before(async () => {
  if (skip) return;
  fs.chmodSync(dir(), 0o755);
  run('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost',
    '-keyout', dir('key.pem'), '-out', dir('cert.pem')], { stdio: 'pipe' });
  for (const folder of ['queue', 'data', 'mail', 'sasl']) fs.mkdirSync(dir(folder));
  dir('sasl/smtpd.conf', `pwcheck_method: auxprop\nauxprop_plugin: sasldb\nsasldb_path: ${dir('sasl/db')}\nmech_list: PLAIN LOGIN CRAM-MD5 NTLM\n`);
  run('saslpasswd2', ['-p', '-c', '-f', dir('sasl/db'), '-u', 'mx.test', 'joe'], { from: 'postfix', input: 'Secret1' });
  fs.chmodSync(dir('sasl/db'), 0o644);
  dir('main.cf', `compatibility_level = 3.6
queue_directory = ${dir('queue')}
data_directory = ${dir('data')}
maillog_file = ${dir('log')}
maillog_file_prefixes = ${dir()}
inet_protocols = ipv4
myhostname = mx.test
mydestination =
alias_maps =
virtual_mailbox_domains = host.test, xn--bcher-kva.test
virtual_mailbox_base = ${dir('mail')}
virtual_mailbox_maps = inline:{joe@host.test=joe/, al@host.test=al/, al@xn--bcher-kva.test=al/}
virtual_uid_maps = static:65534
virtual_gid_maps = static:65534
smtpd_tls_cert_file = ${dir('cert.pem')}
smtpd_tls_key_file = ${dir('key.pem')}
smtpd_tls_security_level = may
smtpd_sasl_auth_enable = yes
cyrus_sasl_config_path = ${dir('sasl')}
smtpd_sasl_local_domain = mx.test
smtpd_forbid_bare_newline = reject
`);
  dir('master.cf', `127.0.0.1:${plain} inet n - n - - smtpd
127.0.0.1:${implicit} inet n - n - - smtpd -o smtpd_tls_wrappermode=yes
postlog unix-dgram n - n - 1 postlogd
cleanup unix n - n - 0 cleanup
qmgr unix n - n 300 1 qmgr
tlsmgr unix - - n 1000? 1 tlsmgr
rewrite unix - - n - - trivial-rewrite
bounce unix - - n - 0 bounce
defer unix - - n - 0 bounce
anvil unix - - n - 1 anvil
proxymap unix - - n - - proxymap
virtual unix - n n - - virtual
`);
  const start = `chown postfix ${dir('data')} && chown nobody ${dir('mail')} && exec postfix -c ${dir()} start-fg`;
  await serve(null, ['sh', '-c', start], { port: plain, greets: true, from: 'postfix' });
});

const newMailman = (settings) => Object.assign(new MailMan(), { SmtpHost: 'localhost', SmtpPort: plain, ReadTimeout: 20, ...settings });

// The messages that have arrived for a user, without the fields of the server.
async function delivered(user, count = 1) {
  const folder = dir(`mail/${user}/new`);
  for (const end = Date.now() + 20e3; ; await new Promise((resolve) => setTimeout(resolve, 20))) {
    const names = fs.existsSync(folder) ? fs.readdirSync(folder).sort() : [];
    if (names.length >= count) {
      const mails = names.map((name) => fs.readFileSync(`${folder}/${name}`, 'latin1'));
      for (const name of names) fs.rmSync(`${folder}/${name}`);
      return mails;
    }
    assert.ok(Date.now() < end, fs.readFileSync(dir('log'), 'utf8'));
  }
}

test('logins, in the clear and under TLS', { skip }, () => {
  const login = { SmtpUsername: 'joe', SmtpPassword: 'Secret1' };
  for (const settings of [{}, { SmtpAuthMethod: 'PLAIN' }, { SmtpAuthMethod: 'cram-md5' }, { SmtpAuthMethod: 'NTLM' },
    { StartTLS: true }, { StartTLSifPossible: true }, { SmtpSsl: true, SmtpPort: implicit }]) {
    const mailman = newMailman({ ...login, ...settings });
    must(mailman, 'OpenSmtpConnection');
    const isTls = 'StartTLS' in settings || 'SmtpSsl' in settings || 'StartTLSifPossible' in settings;
    assert.strictEqual(/TLS/.test(mailman.TlsVersion), isTls, JSON.stringify(settings));
    assert.strictEqual(mailman.GetSmtpSslServerCert() !== null, isTls);
    must(mailman, 'SmtpNoop');
    must(mailman, 'CloseSmtpConnection');

    mailman.SmtpPassword = 'secret2';
    assert.strictEqual(mailman.OpenSmtpConnection(), false, JSON.stringify(settings));
    assert.strictEqual(mailman.SmtpFailReason, 'AuthFailure');
    for (const log of [mailman.SmtpSessionLog, mailman.LastErrorText]) {
      for (const secret of ['secret2', Buffer.from('secret2').toString('base64'), Buffer.from('\0joe\0secret2').toString('base64').slice(4)])
        assert.ok(!log.includes(secret), log);
    }
    must(mailman, 'CloseSmtpConnection');
  }
});

test('what is in a message stays there', { skip }, async () => {
  const mailman = newMailman();
  const bodies = ['.\r\nMAIL FROM:<forged@a.test>\r\nRCPT TO:<joe@host.test>\r\nDATA\r\nforged\r\n.\r\n',
    'a\n.\nMAIL FROM:<forged@a.test>\n', 'a\r.\rb\r', `..\r\n${'long '.repeat(20000)}\r\n.end`, '\r\n\r\n.'];
  for (const body of bodies) {
    must(mailman, 'SendMimeBytes', 'joe@a.test', 'joe@host.test', Buffer.from(`Subject: x\r\n\r\n${body}`));
    const [mail] = await delivered('joe');
    const expected = body.replace(/\r\n|\r|\n/g, '\n').replace(/\n$/, '');
    assert.strictEqual(mail.slice(mail.indexOf('\n\n') + 2).replace(/\n$/, ''), expected);
  }
  must(mailman, 'CloseSmtpConnection');
});

test('lists: each address gets its e-mail, whatever becomes of the others', { skip }, async () => {
  for (const settings of [{ SendIndividual: true }, { SendIndividual: false }, { SmtpPipelining: false }]) {
    const mailman = newMailman(settings);
    const email = Object.assign(new Email(), { Subject: 'News', From: 'news@a.test', Body: 'Grüße' });
    const list = new StringArray();
    for (const line of ['no@host.test', 'a b\r\nDATA@host.test', 'joe@host.test, Al <al@bücher.test>']) list.Append(line);
    must(mailman, 'SendToDistributionList', email, list);
    const [mail] = await delivered('joe');
    assert.strictEqual(/^To: joe@host\.test$/m.test(mail), settings.SendIndividual !== false, mail);
    assert.doesNotMatch(mail, /al@/);
    assert.strictEqual((await delivered('al')).length, 1);
    assert.ok(mailman.GetBadEmailAddrs().Contains('no@host.test'));
    assert.strictEqual(mailman.GetSentToEmailAddrs().Count, 2);
    must(mailman, 'CloseSmtpConnection');
  }
});

test('who has no certificate keeps nobody else from his encrypted e-mail', { skip }, async () => {
  run('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=Joe/emailAddress=joe@host.test', '-keyout', dir('joe.key'), '-out', dir('joe.pem')], { stdio: 'pipe' });
  run('openssl', ['pkcs12', '-export', '-inkey', dir('joe.key'), '-in', dir('joe.pem'), '-passout', 'pass:x', '-out', dir('joe.pfx')]);
  const mailman = newMailman({ SendIndividual: true });
  must(mailman, 'AddPfxSourceFile', dir('joe.pfx'), 'x');
  const email = Object.assign(new Email(), { Subject: 'News', From: 'news@a.test', Body: 'secret', SendEncrypted: true });
  const list = new StringArray();
  for (const address of ['al@host.test', 'joe@host.test']) list.Append(address);
  assert.strictEqual(mailman.SendToDistributionList(email, list), false);
  assert.deepStrictEqual([mailman.SmtpFailReason, mailman.GetSentToEmailAddrs().GetString(0)], ['RenderFailed', 'joe@host.test']);
  assert.doesNotMatch((await delivered('joe'))[0], /secret/);
  must(mailman, 'CloseSmtpConnection');
});

test('asks for recipients without sending anything', { skip }, () => {
  const mailman = newMailman({ StartTLS: true });
  const email = Object.assign(new Email(), { From: 'joe@a.test', Body: 'x' });
  const bad = new StringArray();
  email.AddMultipleTo('joe@host.test, no@host.test');
  must(mailman, 'VerifyRecips', email, bad);
  assert.deepStrictEqual([bad.GetString(0), mailman.GetSentToEmailAddrs().Count], ['no@host.test', 0]);
  assert.match(mailman.SmtpSessionLog, /RSET<CRLF>/);
  assert.strictEqual(mailman.IsSmtpDsnCapable(), true);
  must(mailman, 'CloseSmtpConnection');
});

test('through an SSH server', { skip: skip || lacks('sshd') }, async (t) => {
  const port = freePort();
  run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', dir('host')]);
  const config = dir('sshd_config', `Port ${port}\nListenAddress 127.0.0.1\nHostKey ${dir('host')}\nUsePAM no\nPidFile none\n`);
  await serve(t, ['/usr/sbin/sshd', '-D', '-e', '-f', config], { port, from: 'sshd', users: { joe: 'Secret1' } });
  const ssh = new Ssh();
  assert.strictEqual(newMailman().UseSsh(ssh), false);
  must(ssh, 'Connect', '127.0.0.1', port);
  must(ssh, 'AuthenticatePw', 'joe', 'Secret1');
  const own = newMailman({ StartTLS: true }), shared = newMailman();
  must(own, 'SshOpenTunnel', '127.0.0.1', port);
  must(own, 'SshAuthenticatePw', 'joe', 'Secret1');
  must(shared, 'UseSsh', ssh);
  for (const mailman of [own, shared]) {
    for (const text of ['one', 'two']) {
      must(mailman, 'SendMime', 'joe@a.test', 'joe@host.test', `Subject: x\r\n\r\n${text}`);
      assert.match((await delivered('joe'))[0], new RegExp(`\n\n${text}\n`));
      must(mailman, 'CloseSmtpConnection'); // the SSH connection stays
    }
    must(mailman, 'SshCloseTunnel');
  }
});
