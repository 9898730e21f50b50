'use strict';
// Random sequences of ordinary steps, always the same ones, in some seconds for each subject: tools/sequences looks for
// new faults.
const assert = require('node:assert');
const fs = require('node:fs');
const test = require('node:test');
const { lacks } = require('../support');
const { search } = require('../sequences/machine');

const counts = {
  accepted: 200, archives: 150, crypt2: 200, documents: 300, http: 80, imap: 12, local_files: 300, mail: 200, mime: 100, pages: 50, photos: 25, pop3: 10, proxies: 300, refreshing: 50,
  remote_files: 5, rest: 300, roads: 100, signatures: 15, smtp: 15, sockets: 500, stores: 15, streams: 500, tokens: 2000, trees: 5, uploads: 80,
  web_sockets: 300,
};
const needs = { imap: ['dovecot'], pop3: ['dovecot'], remote_files: ['sshd', 'proftpd'], trees: ['sshd', 'vsftpd', 'proftpd'] };

for (const [name, count] of Object.entries(counts)) {
  const skip = needs[name]?.map(lacks).find(Boolean) ?? false;
  test(`${name}: ${count} sequences`, { skip }, async () => {
    const faults = [];
    await search(require(`../sequences/${name}`), 1, (n) => n === count, (fault) => faults.push(fault));
    assert.deepStrictEqual(faults, []);
  });
}

test('no subject is left out', () => {
  const folder = `${__dirname}/../sequences/`;
  const subjects = fs.readdirSync(folder).filter((file) => file.endsWith('.js') && require(folder + file).steps);
  assert.deepStrictEqual(subjects.map((file) => file.replace('.js', '')), Object.keys(counts));
});
