'use strict';
// A mail server of its own for a test file, with the users joe and ann, whose password is "Secret1" and whose token is "tok":
//
//   const mail = await startDovecot();              // see servers.js; `skip` says why it can't run
//   mail.port, mail.tlsPort                         // IMAP; the first one with STARTTLS
//   mail.popPort, mail.popTlsPort                   // the same for POP3
//   mail.doveadm('save', '-u', 'joe', '-m', 'INBOX', file);
const fs = require('node:fs');
const { run, scratch, freePort, serve, lacks } = require('../../support');

const from = 'dovecot';

async function startDovecot({ layout = 'sdbox' } = {}) {
  const dir = scratch();
  const [port, tlsPort, popPort, popTlsPort] = Array.from({ length: 4 }, freePort);
  run('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=localhost', '-out', dir('c.pem'), '-keyout', dir('k.pem')]);
  dir('users', 'joe:{PLAIN}Secret1\nann:{PLAIN}Secret1\n');
  fs.mkdirSync(dir('mail'));
  fs.chownSync(dir('mail'), 65534, 65534);
  fs.chmodSync(dir(), 0o755);
  const config = dir('d.conf', `
protocols = imap pop3
listen = 127.0.0.1
base_dir = ${dir('run')}
state_dir = ${dir('run')}
log_path = ${dir('log')}
ssl_cert = <${dir('c.pem')}
ssl_key = <${dir('k.pem')}
auth_mechanisms = plain cram-md5 digest-md5 apop xoauth2
auth_failure_delay = 0
mail_location = ${layout}:${dir('mail')}/%n
mail_uid = 65534
mail_gid = 65534
first_valid_uid = 1
mail_max_userip_connections = 100
mail_plugins = quota
protocol imap {
  mail_plugins = quota imap_quota
}
plugin {
  quota = count:User quota
  quota_vsizes = yes
  quota_rule = *:storage=1G
}
passdb {
  driver = passwd-file
  args = ${dir('users')}
}
passdb {
  driver = static
  mechanisms = xoauth2
  args = password=tok
}
userdb {
  driver = static
  args = home=${dir('mail')}/%n
}
service imap {
  service_count = 100
}
service pop3 {
  service_count = 100
}
service imap-login {
  service_count = 0
  inet_listener imap {
    port = ${port}
  }
  inet_listener imaps {
    port = ${tlsPort}
  }
}
service pop3-login {
  service_count = 0
  inet_listener pop3 {
    port = ${popPort}
  }
  inet_listener pop3s {
    port = ${popTlsPort}
  }
}
service anvil {
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
`) || dir('d.conf');
  await serve(null, ['dovecot', '-F', '-c', config], { port, greets: true, from });
  return { port, tlsPort, popPort, popTlsPort, dir, doveadm: (...args) => `${run('doveadm', ['-c', config, ...args], { from })}` };
}

module.exports = { startDovecot, skip: lacks(from) };
