'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, must, lacks, playServer, untilWaiting } = require('../../support');
const { Ssh, Scp, SecureString, StringArray, Socket } = tolvane;

const skip = lacks('sshd') || lacks('dropbear');
const { dir, startSshd, startDropbear, userKey, logIn } = skip ? {} : require('./ssh_peer');

const runs = (task) => new Promise((resolve) => task.Run(() => resolve(task)));
const secret = (text) => {
  const made = new SecureString();
  must(made, 'Append', text);
  return made;
};

// Starts a command on a channel of its own.
function start(ssh, command) {
  const channel = ssh.OpenSessionChannel();
  assert.ok(channel > 0, ssh.LastErrorText);
  must(ssh, 'SendReqExec', channel, command);
  return channel;
}

for (const [name, startServer] of [['OpenSSH', startSshd], ['Dropbear', startDropbear]]) {
  test(`${name} runs commands`, { skip }, async (t) => {
    const { port } = await startServer(t);
    const ssh = new Ssh();
    must(ssh, 'Connect', '127.0.0.1', port);
    assert.match(ssh.HostKeyFingerprint, /^ssh-rsa 2048 ([0-9a-f]{2}:){15}/);
    assert.strictEqual(ssh.OpenSessionChannel(), -1);
    assert.ok(!ssh.AuthenticatePw('joe', 'wrong'));
    assert.strictEqual(ssh.AuthFailReason, 5);
    must(ssh, 'AuthenticatePk', 'joe', userKey());
    assert.strictEqual(must(ssh, 'QuickCommand', 'echo "grün $USER"; echo err >&2', 'utf-8'), 'grün joe\nerr\n');
    assert.strictEqual(ssh.NumOpenChannels, 0);

    // The status is known after the output was taken, and whatever the order in which the two came.
    ssh.StderrToStdout = false;
    for (const [command, status] of [['echo out; echo err >&2; exit 7', 7], ['echo out; echo err >&2; kill -TERM $$', 143]]) {
      const channel = start(ssh, command);
      must(ssh, 'ChannelReceiveToClose', channel);
      assert.strictEqual(must(ssh, 'GetReceivedText', channel, 'utf-8'), 'out\n');
      assert.ok(ssh.ChannelIsOpen(channel));
      assert.strictEqual(must(ssh, 'GetReceivedStderrText', channel, 'utf-8'), 'err\n');
      assert.ok(!ssh.ChannelIsOpen(channel));
      assert.deepStrictEqual([ssh.GetChannelExitStatus(channel), ssh.ChannelRead(channel)], [status, 0]);
      ssh.ChannelRelease(channel);
      assert.ok(!ssh.ChannelReceivedExitStatus(channel));
    }

    // Several at once, which end in another order than they began.
    const sign = (text) => `end-${name}-${text}`;
    const waiting = new Map(['a', 'b', 'c'].map((text) =>
      [ssh.QuickCmdSend(`until [ -e ${dir(sign(text))} ]; do sleep 0.05; done; echo ${text}`), text]));
    for (const text of ['b', 'c', 'a']) {
      dir(sign(text), '');
      const channel = ssh.QuickCmdCheck(20000);
      assert.deepStrictEqual([waiting.get(channel), ssh.GetReceivedText(channel, 'utf-8')], [text, `${text}\n`]);
    }
    assert.strictEqual(ssh.QuickCmdCheck(0), -2);

    ssh.Disconnect();
    assert.ok(!ssh.IsConnected && !ssh.QuickCommand('true', 'utf-8'));
    assert.match(ssh.LastErrorText, /Must first connect to the SSH server\./);
  });

  test(`${name} serves many threads over one connection`, { skip }, async (t) => {
    const ssh = logIn((await startServer(t)).port);
    const size = 3e6, numCommands = 9, begun = dir(`begun-${name}`);
    // When a command ends, Dropbear also closes the channels whose command has not come yet. So none ends before all run.
    fs.mkdirSync(begun);
    fs.chmodSync(begun, 0o777); // for the user of the commands
    const together = (i) => `touch ${begun}/${i}; until [ $(ls ${begun} | wc -l) = ${numCommands} ]; do sleep 0.05; done;`;
    const tasks = Array.from({ length: numCommands - 1 }, (_, i) =>
      ssh.QuickCommandAsync(`${together(i)} head -c ${size} /dev/zero | tr '\\0' ${i}`, 'utf-8'));
    const echo = start(ssh, `${together('echo')} cat`);
    const sent = Buffer.alloc(size, 'to and fro');
    const sending = runs(ssh.ChannelSendDataAsync(echo, sent));
    const results = await Promise.all(tasks.map(runs));
    results.forEach((task, i) => assert.ok(task.GetResultString() === `${i}`.repeat(size), `${i}: ${task.ResultErrorText}`));
    assert.ok((await sending).GetResultBool());
    must(ssh, 'ChannelSendEof', echo);
    must(ssh, 'ChannelReceiveToClose', echo);
    assert.ok(must(ssh, 'GetReceivedData', echo).equals(sent));
  });
}

test('a shell in a terminal', { skip }, async (t) => {
  const ssh = logIn((await startSshd(t)).port);
  ssh.CaretControl = true;
  must(ssh, 'SetTtyMode', 'echo', 0);
  assert.ok(!ssh.SetTtyMode('nonsense', 1));
  const channel = ssh.OpenSessionChannel();
  must(ssh, 'SendReqPty', channel, 'xterm', 100, 30, 0, 0);
  must(ssh, 'SendReqShell', channel);
  const say = (text) => must(ssh, 'ChannelSendString', channel, text, 'utf-8');
  const hear = (last) => {
    must(ssh, 'ChannelReceiveUntilMatch', channel, last, 'utf-8', true);
    return must(ssh, 'GetReceivedTextS', channel, last, 'utf-8');
  };
  say("PS1='ready> '; stty size; stty -a | grep -o ' echo '\n");
  assert.match(hear('ready> '), /30 100\r\nready> $/);
  must(ssh, 'SendReqWindowChange', channel, 80, 25, 0, 0);
  say("stty size; printf '\\033[1;31mr\\303\\274d\\033]0;title\\007\\033[0m \\033[3'; sleep 0.2; printf '2mgreen\\n'\n");
  assert.strictEqual(hear('r\u00fcd'), '25 80\r\nr\u00fcd');
  let text = '';
  while (!text.includes('ready> ')) {
    assert.ok(ssh.ChannelRead(channel) > 0, ssh.LastErrorText);
    text += must(ssh, 'GetReceivedText', channel, 'utf-8');
  }
  assert.strictEqual(text, ' green\r\nready> ');
  say('sleep 60\n');
  assert.strictEqual(ssh.ChannelReadAndPoll(channel, 100), -2);
  say('^c');
  hear('ready> ');
  const either = new StringArray();
  ['never', 'SOON'].forEach((one) => either.Append(one));
  say('echo soon; exit 3\n');
  must(ssh, 'ChannelReceiveUntilMatchN', channel, either, 'utf-8', false);
  assert.ok(!ssh.ChannelReceiveUntilMatch(channel, 'never', 'utf-8', true));
  assert.match(ssh.LastErrorText, /Failed to receive until match\./);
  must(ssh, 'ChannelReceiveToClose', channel);
  assert.strictEqual(ssh.GetChannelExitStatus(channel), 3);
});

test('logins with two credentials, from secure strings, and through another connection', { skip }, async (t) => {
  const { port } = await startSshd(t, 'AuthenticationMethods publickey,password', 'Banner /etc/debian_version');
  const outer = new Ssh();
  must(outer, 'Connect', 'sftp://127.0.0.1 ', port);
  assert.ok(!outer.AuthenticatePk('joe', userKey()));
  must(outer, 'AuthenticateSecPwPk', secret('joe'), secret('Secret1'), userKey());
  assert.match(outer.UserAuthBanner, /\w/);
  assert.ok(!outer.AuthenticatePw('joe', 'Secret1'));
  assert.strictEqual(outer.AuthFailReason, 6);

  const inner = new Ssh();
  inner.KeepSessionLog = true;
  must(inner, 'ConnectThroughSsh', outer, '127.0.0.1', port);
  must(inner, 'AuthenticatePwPk', 'joe', 'Secret1', userKey());
  const command = inner.QuickCommandAsync('sleep 0.5; head -c 5000000 /dev/zero | wc -c', 'utf-8');
  const running = runs(command);
  must(inner, 'ReKey');
  must(outer, 'ReKey');
  must(inner, 'SendIgnore');
  assert.strictEqual((await running).GetResultString().trim(), '5000000');
  outer.Disconnect();
  assert.ok(!inner.IsConnected);
  assert.match(inner.SessionLog, /^SSH> SSH_MSG_KEXINIT\r\n(.*\r\n)*SSH< SSH_MSG_CHANNEL_CLOSE/);
});

test('a login in steps', { skip }, async (t) => {
  const { port } = await startSshd(t, 'UsePAM yes', 'AuthenticationMethods keyboard-interactive');
  const ssh = new Ssh();
  must(ssh, 'Connect', '127.0.0.1', port);
  const question = /^<userauth><name.*<instruction.*<prompt echo="false">.*Password: <\/prompt><\/userauth>$/;
  assert.match(must(ssh, 'StartKeyboardAuth', 'joe'), question);
  assert.strictEqual(ssh.ContinueKeyboardAuth('wrong'), null);
  assert.strictEqual(ssh.AuthFailReason, 5);
  assert.match(must(ssh, 'StartKeyboardAuth', 'joe'), question);
  assert.strictEqual(must(ssh, 'ContinueKeyboardAuth', 'Secret1'), '<userauth result="success"/>');
});

test('what came before the connection broke can still be read', { skip }, async (t) => {
  const server = await startSshd(t);
  const ssh = logIn(server.port);
  const channel = start(ssh, 'echo first; sleep 60');
  const other = start(ssh, 'echo second; exit 5');
  must(ssh, 'ChannelReceiveToClose', other);
  must(ssh, 'ChannelReceiveUntilMatch', channel, 'first\n', 'utf-8', true);
  const reading = runs(ssh.ChannelReceiveToCloseAsync(channel));
  await server.stop();
  assert.ok(!(await reading).GetResultBool());
  assert.ok(!ssh.IsConnected && !ssh.SendIgnore());
  assert.match(ssh.LastErrorText, /connect/);
  assert.deepStrictEqual([channel, other].map((one) => ssh.GetReceivedText(one, 'utf-8')), ['first\n', 'second\n']);
  assert.deepStrictEqual([ssh.GetChannelExitStatus(other), ssh.NumOpenChannels], [5, 0]);
});

test('calls that wait end with Disconnect and with AbortCurrent', { skip }, async (t) => {
  const ssh = logIn((await startSshd(t)).port);
  const channels = [1, 2].map(() => start(ssh, 'sleep 60'));
  const reads = channels.map((channel) => ssh.ChannelReadAsync(channel)), waits = reads.map(runs);
  await untilWaiting(...reads);
  ssh.AbortCurrent = true;
  for (const wait of waits) assert.strictEqual((await wait).GetResultInt(), -1);
  assert.strictEqual(must(ssh, 'QuickCommand', 'echo on', 'utf-8'), 'on\n');
  const read = ssh.ChannelReadAsync(channels[0]), last = runs(read);
  await untilWaiting(read);
  ssh.Disconnect();
  assert.strictEqual((await last).GetResultInt(), -1);
});

test('subsystems, and connections that the server opens', { skip }, async (t) => {
  const ssh = logIn((await startSshd(t)).port);
  const sftp = ssh.OpenSessionChannel();
  must(ssh, 'SendReqSubsystem', sftp, 'sftp');
  must(ssh, 'ChannelSendData', sftp, Buffer.from('000000050100000003', 'hex'));
  assert.ok(ssh.ChannelRead(sftp) > 0);
  assert.strictEqual(must(ssh, 'GetReceivedDataN', sftp, 9).toString('hex').slice(8), '0200000003');

  const peer = await playServer(t, ['hello', /bye/, 'end'], [/ping/, 'pong']);
  const direct = ssh.OpenDirectTcpIpChannel('127.0.0.1', peer.port);
  assert.strictEqual(ssh.WaitForChannelMessage(5000), direct);
  assert.strictEqual(must(ssh, 'GetReceivedText', direct, 'utf-8'), 'hello');
  must(ssh, 'ChannelSendString', direct, 'bye', 'utf-8');
  assert.strictEqual(ssh.ChannelReadAndPoll(direct, 5000), 3);
  assert.ok(ssh.ChannelReceivedEof(direct) && !ssh.ChannelReceivedClose(direct));
  must(ssh, 'ChannelSendClose', direct);
  must(ssh, 'ChannelReceiveToClose', direct);
  assert.strictEqual(must(ssh, 'GetReceivedText', direct, 'utf-8'), 'end');
  assert.strictEqual(ssh.OpenDirectTcpIpChannel('127.0.0.1', 1), -1);
  assert.deepStrictEqual([ssh.ChannelOpenFailCode, ssh.ChannelOpenFailReason], [2, 'Connection refused']);

  const socket = new Socket();
  must(socket, 'UseSsh', ssh);
  must(socket, 'Connect', '127.0.0.1', peer.port, false, 5000);
  must(socket, 'SendString', 'ping');
  assert.strictEqual(must(socket, 'ReceiveString'), 'pong');
});

test('variables, signals, X11, and a shell without a terminal type', { skip }, async (t) => {
  const ssh = logIn((await startSshd(t, 'AcceptEnv GREETING', 'X11Forwarding yes', 'XAuthLocation /bin/true')).port);
  const channel = ssh.OpenSessionChannel();
  must(ssh, 'SendReqSetEnv', channel, 'GREETING', 'good day');
  assert.ok(!ssh.SendReqSetEnv(channel, 'LD_PRELOAD', 'x'));
  must(ssh, 'SendReqX11Forwarding', channel, false, 'MIT-MAGIC-COOKIE-1', '0123456789abcdef0123456789abcdef', 0);
  // The display is there, but whoever connects to it is turned away.
  const display = 'n=${DISPLAY#*:}; exec 3<>/dev/tcp/127.0.0.1/$((6000 + ${n%.*})); cat <&3; echo closed';
  must(ssh, 'SendReqExec', channel, `bash -c 'echo $GREETING; ${display}; sleep 60'`);
  must(ssh, 'ChannelReceiveUntilMatch', channel, 'closed\n', 'utf-8', true);
  assert.strictEqual(must(ssh, 'GetReceivedText', channel, 'utf-8'), 'good day\nclosed\n');
  must(ssh, 'SendReqSignal', channel, 'SIGTERM');
  must(ssh, 'ChannelReceiveToClose', channel);
  assert.strictEqual(ssh.GetChannelExitStatus(channel), 143);

  const shell = ssh.QuickShell();
  must(ssh, 'ChannelSendString', shell, 'echo $TERM $((6 * 7)); exit 4\n', 'utf-8');
  must(ssh, 'ChannelReceiveToClose', shell);
  assert.match(must(ssh, 'GetReceivedText', shell, 'utf-8'), /dumb 42\r\n/);
  assert.strictEqual(ssh.GetChannelExitStatus(shell), 4);
});

test('packets are large, unless the script sets a limit', { skip }, async (t) => {
  const server = await startSshd(t, 'LogLevel DEBUG1');
  const ssh = logIn(server.port);
  assert.strictEqual(ssh.MaxPacketSize, 8192);
  must(ssh, 'QuickCommand', 'true', 'utf-8');
  for (const size of [8192, 100]) {
    ssh.MaxPacketSize = size;
    must(ssh, 'QuickCommand', 'true', 'utf-8');
  }
  const announced = [...server.log().matchAll(/ctype session .* max (\d+)/g)].map((match) => Number(match[1]));
  assert.deepStrictEqual(announced, [32768, 8192, 1024]);
});

test('what a server refuses, and why it ends the connection', { skip }, async (t) => {
  const { port } = await startSshd(t, 'Ciphers aes256-ctr', 'MaxAuthTries 2');
  const ssh = new Ssh();
  for (const [cipher, why] of [['aes128-ctr', /no such algorithm in common/], ['rot13', /There is no such cipher/]]) {
    ssh.ForceCipher = cipher;
    assert.ok(!ssh.Connect('127.0.0.1', port));
    assert.match(ssh.LastErrorText, why);
  }
  ssh.ForceCipher = 'aes256-ctr';
  must(ssh, 'Connect', '127.0.0.1', port);
  assert.deepStrictEqual([ssh.DisconnectCode, ssh.DisconnectReason], [0, '']);
  for (let i = 0; i < 2; i++) assert.ok(!ssh.AuthenticatePw('joe', 'wrong'));
  assert.strictEqual(ssh.DisconnectCode, 2);
  assert.match(ssh.DisconnectReason, /^Too many authentication failures/);
  logIn(port, ssh);
  const channel = ssh.OpenSessionChannel();
  assert.ok(!ssh.SendReqX11Forwarding(channel, false, 'MIT-MAGIC-COOKIE-1', '00', 0));
  assert.match(ssh.LastErrorText, /Received FAILURE response to X11 forwarding request\./);
});

test('Dropbear takes files and gives them back', { skip }, async (t) => {
  const scp = new Scp();
  must(scp, 'UseSsh', logIn((await startDropbear(t)).port));
  const content = Buffer.alloc(3e6, 'up and down ');
  fs.mkdirSync(dir('moved'));
  fs.chmodSync(dir('moved'), 0o777);
  must(scp, 'UploadFile', dir('local', content), 'moved/a');
  must(scp, 'DownloadFile', 'moved/a', dir('back'));
  assert.ok(fs.readFileSync(dir('back')).equals(content));
});
