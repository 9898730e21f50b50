'use strict';
// curl logs in to a server that challenges it with Ntlm: it must send the published responses.
const test = require('node:test');
const assert = require('node:assert');
const http = require('node:http');
const { execFile } = require('node:child_process');
const { promisify } = require('node:util');
const { tolvane, must } = require('../../support.js');

test('curl answers our challenge', async () => {
  const server = Object.assign(new tolvane.Ntlm(), { Flags: 'ABCHM', TargetName: 'SERVER', ServerChallenge: 'ASNFZ4mrze8=' });
  let answer;
  const listener = http.createServer((request, response) => {
    const message = /^NTLM (.*)/.exec(request.headers.authorization || '')?.[1];
    if (message && Buffer.from(message, 'base64')[8] === 3) {
      answer = must(server, 'ParseType3', message);
      return response.end('in');
    }
    response.writeHead(401, { 'WWW-Authenticate': message ? `NTLM ${must(server, 'GenType2', message)}` : 'NTLM' });
    return response.end();
  });
  await new Promise((resolve) => listener.listen(0, '127.0.0.1', resolve));
  const { stdout } = await promisify(execFile)('curl', ['-sS', '--noproxy', '*', '--max-time', '30', '--ntlm', '-u', 'Domain\\User:Password',
    `http://127.0.0.1:${listener.address().port}/`]).finally(() => listener.close());
  assert.strictEqual(stdout, 'in');
  for (const expected of ['<domain>Domain</domain>', '<username>User</username>',
    '<ntChallengeResponse>67C43011F30298A2AD35ECE64F16331C44BDBED927841F94<', '<lmChallengeResponse>98DEF7B87F88AA5DAFE2DF779688A172DEF11C7D5CCDEF13<'])
    assert.ok(answer.includes(expected), answer);
});
