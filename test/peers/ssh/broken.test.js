'use strict';
// The network closes the connection to a real server anywhere. Nothing is a success unless all has arrived, and the same
// object works again after it has connected anew.
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { tolvane, lacks, breakOff } = require('../../support');
const { dir, startSshd } = require('./ssh_peer');

const content = crypto.randomBytes(300000);
const places = [0, 1500, 2200, 2600, 50000, 300500];

// Each gives what has arrived, or nothing when a step has failed.
const work = {
  download(sftp) {
    return sftp.DownloadFileByName('whole', dir('down')) && fs.readFileSync(dir('down'));
  },
  upload(sftp) {
    return sftp.UploadFileByName('up', dir('whole')) && fs.readFileSync(dir('up'));
  },
  command(ssh) {
    const text = ssh.QuickCommand('base64 -w0 whole', 'utf-8');
    return ssh.LastMethodSuccess && Buffer.from(text, 'base64');
  },
};

for (const [name, run] of Object.entries(work)) {
  test(`${name}: all or nothing`, { skip: lacks('sshd') }, async (t) => {
    const { port } = await startSshd(t);
    fs.chmodSync(dir(), 0o777);
    fs.chmodSync(dir('whole', content), 0o644);
    for (const place of places) {
      const road = await breakOff(t, port, place);
      const client = Object.assign(name === 'command' ? new tolvane.Ssh() : new tolvane.SFtp(), { IdleTimeoutMs: 10e3 });
      const attempt = () => {
        const isOpen = client.Connect('127.0.0.1', road.port) && client.AuthenticatePw('joe', 'Secret1') && (name === 'command' || client.InitializeSftp());
        return isOpen && run(client);
      };
      const first = attempt();
      assert.ok(!first || first.equals(content), `${first?.length} bytes, cut after ${place}`);
      if (!first) assert.strictEqual(client.IsConnected, false, `${place}`);
      const last = first || attempt();
      assert.ok(last && last.equals(content), `${place}: ${client.LastErrorText}`);
      client.Disconnect();
    }
  });
}
