'use strict';
// Three FTP servers, each with a folder of its own that the test can look into.
const fs = require('node:fs');
const { tolvane, scratch, must, run, freePort, serve } = require('../../support');

const dir = scratch();
const certificate = () => {
  if (fs.existsSync(dir('cert.pem'))) return;
  run('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=localhost', '-keyout', dir('key.pem'), '-out', dir('cert.pem')]);
  dir('both.pem', fs.readFileSync(dir('key.pem')) + fs.readFileSync(dir('cert.pem'), 'utf8'));
};
const password = 'Secret1';

// `settings` are more lines of the configuration. The result has the port, the login and the folder.
async function start(name, t, settings = {}) {
  certificate();
  const port = freePort();
  const root = fs.mkdtempSync(dir(`${name}-`));
  fs.chmodSync(root, 0o777);
  fs.chmodSync(dir(), 0o755);
  const login = { Hostname: '127.0.0.1', Port: port, Username: 'joe', Password: password };
  const command = {
    vsftpd() {
      Object.assign(login, { Username: 'anonymous', Password: '' });
      const lines = {
        listen: 'YES', listen_address: '127.0.0.1', listen_port: port, background: 'NO', run_as_launching_user: 'YES',
        ftp_username: 'root', anonymous_enable: 'YES', anon_root: root, allow_writeable_chroot: 'YES', write_enable: 'YES',
        anon_upload_enable: 'YES', anon_mkdir_write_enable: 'YES', anon_other_write_enable: 'YES', anon_umask: '022',
        anon_world_readable_only: 'NO', secure_chroot_dir: dir('empty/'), seccomp_sandbox: 'NO', mdtm_write: 'YES',
        ascii_download_enable: 'YES', ascii_upload_enable: 'YES', ssl_enable: 'YES', allow_anon_ssl: 'YES',
        force_anon_data_ssl: 'NO', require_ssl_reuse: 'YES', rsa_cert_file: dir('cert.pem'),
        rsa_private_key_file: dir('key.pem'), ...settings,
      };
      fs.mkdirSync(dir('empty'), { recursive: true });
      return ['vsftpd', dir(`${port}.conf`, Object.entries(lines).map((line) => `${line.join('=')}\n`).join(''))];
    },
    proftpd() {
      const hash = run('openssl', ['passwd', '-1', password]).toString().trim();
      fs.chmodSync(dir(`${port}.pw`, `joe:${hash}:0:0::${root}:/bin/sh\n`), 0o600);
      const lines = {
        ServerType: 'standalone', RootLogin: 'on', DefaultServer: 'on', DefaultAddress: '127.0.0.1', Port: port,
        UseIPv6: 'off', UseReverseDNS: 'off', DefaultRoot: '~', AuthOrder: 'mod_auth_file.c', AuthUserFile: dir(`${port}.pw`),
        RequireValidShell: 'off', PidFile: dir(`${port}.pid`), ScoreboardFile: dir(`${port}.sb`), AllowOverwrite: 'on',
        AllowStoreRestart: 'on', TLSEngine: 'on', TLSRSACertificateFile: dir('cert.pem'),
        TLSRSACertificateKeyFile: dir('key.pem'), DeflateEngine: 'on', User: 'nobody', Group: 'nogroup', ...settings,
      };
      const modules = ['mod_tls', 'mod_deflate', 'mod_digest'].map((name) => `LoadModule ${name}.c\n`).join('');
      const text = Object.entries(lines).map((line) => `${line.join(' ')}\n`).join('');
      return ['proftpd', '-n', '-c', dir(`${port}.conf`, `ModulePath /usr/lib/proftpd\n${modules}${text}`)];
    },
    pureftpd() {
      const hash = run('openssl', ['passwd', '-6', password]).toString().trim();
      dir(`${port}.passwd`, `joe:${hash}:1234:1234::${root}/./::::::::::::\n`);
      run('pure-pw', ['mkdb', dir(`${port}.pdb`), '-f', dir(`${port}.passwd`)], { from: 'pureftpd' });
      return ['pure-ftpd', '-S', `127.0.0.1,${port}`, '-l', `puredb:${dir(`${port}.pdb`)}`, '-E', '-H', '-g', dir(`${port}.pid`),
        '-Y', '1', '-2', dir('both.pem'), ...Object.entries(settings).flat()];
    },
  }[name]();
  const server = await serve(t, command, { port, greets: settings.implicit_ssl !== 'YES', from: name });
  return { ...server, login, root };
}

// A client that has logged in.
function connect(server, settings = {}) {
  const ftp = Object.assign(new tolvane.Ftp2(), server.login, { KeepSessionLog: true, ReadTimeout: 20 }, settings);
  must(ftp, 'Connect');
  return ftp;
}

module.exports = { start, connect, certificate: () => (certificate(), dir('cert.pem')), dir };
