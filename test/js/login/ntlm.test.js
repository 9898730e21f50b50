'use strict';
const test = require('node:test');
const assert = require('node:assert');
const { tolvane, must } = require('../../support.js');
const { Ntlm } = tolvane;

const ntlm = (settings = {}) => Object.assign(new Ntlm(), settings);
const bytes = (text) => Buffer.from(text, 'base64');
const element = (xml, name) => new RegExp(`<${name}>(.*)</${name}>`).exec(xml)[1];
const user = { UserName: 'User', Domain: 'Domain', Workstation: 'BOX', Password: 'Password' };
const challenge = { ServerChallenge: 'ASNFZ4mrze8=', ClientChallenge: 'qqqqqqqqqqo=' };

test('a new object, and its flags', () => {
  const n = ntlm();
  assert.deepStrictEqual([n.Flags, n.NtlmVersion, n.OemCodePage, n.EncodingMode], ['ABCHMQ', 1, 437, 'base64']);
  const first = bytes(must(n, 'GenType1'));
  assert.strictEqual(first.toString('hex'), '4e544c4d5353500001000000' + '07820800' + '00'.repeat(16));
  n.Domain = 'Büro';
  const xml = must(n, 'ParseType1', must(n, 'GenType1'));
  assert.strictEqual(n.Flags, 'ABCHKMQ');
  assert.deepStrictEqual(['flags', 'flagChars', 'domain', 'workstation'].map((e) => element(xml, e)),
    ['00089207', 'ABCHKMQ', 'Büro', '']);
  for (const [letter, on, flags] of [['U', true, 'ABCHKMQU'], ['u', false, 'ABCHKMQU'], ['', true, 'ABCHKMQU'], ['AB', false, 'BCHKMQU']]) {
    assert.strictEqual(n.SetFlag(letter, on), true);
    assert.strictEqual(n.Flags, flags);
  }
  n.Flags = 'abc';
  assert.strictEqual(n.Flags, '');
});

test('challenges have 8 bytes', () => {
  const n = ntlm({ EncodingMode: 'hex' });
  for (const [text, kept] of [['00112233445566778899', '0011223344556677'], ['AABBCC', 'AABBCC0000000000'], ['', '']]) {
    n.ClientChallenge = text;
    assert.strictEqual(n.ClientChallenge, kept);
  }
});

test('the version 1 responses, chosen by the server', () => {
  const first = must(ntlm(user), 'GenType1');
  for (const [flags, nt, lm] of [
    ['ABCHM', '67C43011F30298A2AD35ECE64F16331C44BDBED927841F94', '98DEF7B87F88AA5DAFE2DF779688A172DEF11C7D5CCDEF13'],
    ['ABCHMQ', '7537F803AE367128CA458204BDE7CAF81E97ED2683267232', 'AA'.repeat(8) + '00'.repeat(16)],
    ['BCHMQ', '7537F803AE367128CA458204BDE7CAF81E97ED2683267232', 'AA'.repeat(8) + '00'.repeat(16)],
  ]) {
    const server = ntlm({ ...challenge, Flags: flags, TargetName: 'SERVER' });
    const client = ntlm({ ...user, ...challenge, Flags: 'ABCHM' });
    const answer = must(client, 'GenType3', must(server, 'GenType2', first));
    const xml = must(server, 'ParseType3', answer);
    assert.deepStrictEqual(['flagChars', 'domain', 'username', 'workstation', 'lmChallengeResponse', 'ntChallengeResponse']
      .map((e) => element(xml, e)), [flags.replace('Q', ''), 'Domain', 'User', 'BOX', lm, nt]);
    const twin = ntlm();
    must(twin, 'LoadType3', answer);
    assert.strictEqual(twin.UserName, 'User');
    if (flags.includes('Q')) assert.strictEqual(twin.ClientChallenge, challenge.ClientChallenge);
  }
});

test('version 2, and what a server says of itself', () => {
  const names = { TargetName: 'DOM', NetBiosComputerName: 'SRV', NetBiosDomainName: 'DOM', DnsDomainName: 'dom.test' };
  const server = ntlm({ ...names, Flags: 'ABCHMQTU' });
  const second = must(server, 'GenType2', must(ntlm(), 'GenType1'));
  const xml = must(server, 'ParseType2', second);
  assert.deepStrictEqual(['targetName', 'netBiosComputerName', 'netBiosDomainName', 'dnsComputerName', 'dnsDomainName']
    .map((e) => element(xml, e)), ['DOM', 'SRV', 'DOM', '', 'dom.test']);

  const client = ntlm({ ...user, NtlmVersion: 2, Flags: 'ABCHMQU' });
  const [a, b] = [0, 1].map(() => must(client, 'GenType3', second));
  assert.strictEqual(client.CompareType3(a, a), true);
  assert.strictEqual(client.CompareType3(a, b), false, 'each answer has a challenge of its own');
  const answer = must(server, 'ParseType3', a);
  const info = element(xml, 'targetInfo').length / 2;
  assert.strictEqual(element(answer, 'ntChallengeResponse').length / 2, 48 + info);
  assert.strictEqual(element(answer, 'lmChallengeResponse').length / 2, 24);
  assert.strictEqual(element(answer, 'flagChars'), 'ABCHMQU');
  for (const secret of ['Password', element(answer, 'ntChallengeResponse')]) {
    client.GenType3(second);
    assert.ok(!client.LastErrorText.includes(secret));
  }
});

test('what fails says why', () => {
  const first = must(ntlm(), 'GenType1');
  const cut = (text, n) => bytes(text).subarray(0, n).toString('base64');
  const third = must(ntlm(user), 'GenType3', must(ntlm({ TargetName: 'T' }), 'GenType2', first));
  for (const [settings, method, argument, reason] of [
    [{}, 'GenType2', first, 'Negotiate message requires that a target name be supplied.'],
    [{ TargetName: 'T', DnsDomainName: 'd' }, 'GenType2', first, 'NetBiosComputerName and NetBiosDomainName must be specified.'],
    [{ TargetName: 'x'.repeat(40000) }, 'GenType2', first, 'too long'],
    [{}, 'GenType2', third, 'Invalid Type1 NTLM input message.'],
    [{}, 'GenType3', first, 'Failed to decode TYPE2 input message.'],
    [{}, 'ParseType1', cut(first, 31), 'TYPE1 message is not long enough.'],
    [{}, 'ParseType3', cut(third, 59), 'TYPE3 message is not long enough.'],
    [{}, 'ParseType3', cut(third, 70), 'Failed to get LM Challenge Reponse from TYPE3 message.'],
    [{}, 'LoadType3', '', 'TYPE3 message is not long enough.'],
  ]) {
    const n = ntlm(settings);
    assert.ok(!n[method](argument), `${method} ${reason}`);
    assert.ok(n.LastErrorText.includes(reason), n.LastErrorText);
  }
});

test('a name from a peer cannot pass for an element', () => {
  const client = ntlm({ ...user, UserName: 'joe</username><username>root\x01' });
  const third = must(client, 'GenType3', must(ntlm({ TargetName: 'T' }), 'GenType2', must(client, 'GenType1')));
  const xml = must(ntlm(), 'ParseType3', third);
  assert.strictEqual(element(xml, 'username'), 'joe&lt;/username&gt;&lt;username&gt;root');
});

test('a challenge without its last fields, and one whose list of names is cut', () => {
  const second = bytes(must(ntlm({ TargetName: 'T', NetBiosComputerName: 'SRV', NetBiosDomainName: 'DOM' }), 'GenType2',
    must(ntlm(), 'GenType1')));
  const short = Buffer.concat([second.subarray(0, 12), Buffer.alloc(8), second.subarray(20, 32)]).toString('base64');
  assert.strictEqual(element(must(ntlm(), 'ParseType2', short), 'targetInfo'), '');
  const cut = Buffer.from(second);
  cut.writeUInt16LE(200, cut.readUInt32LE(44) + 12); // the length of the second name
  const xml = must(ntlm(), 'ParseType2', cut.toString('base64'));
  assert.deepStrictEqual(['netBiosDomainName', 'netBiosComputerName'].map((e) => element(xml, e)), ['DOM', '']);
});
