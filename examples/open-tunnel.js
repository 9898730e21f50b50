'use strict';
// Opens a port of this computer that leads to a host behind an SSH server, such as a database. Ctrl+C closes it.
//
//   node open-tunnel.js 5432 database:5432 HOST PORT FINGERPRINT USER KEY-FILE
const { SshKey, SshTunnel } = require('tolvane');
const [localPort, target, host, port, fingerprint, user, keyFile] = process.argv.slice(2);

const tunnel = new SshTunnel(), key = new SshKey();
const must = (ok, log = tunnel.LastErrorText) => ok || (() => { throw new Error(log); })();
must(key.FromOpenSshPrivateKey(key.LoadText(keyFile) || ''), key.LastErrorText);
const [destination, destinationPort] = target.split(':');
Object.assign(tunnel, { DestHostname: destination, DestPort: +destinationPort });
tunnel.ListenBindIpAddress = '127.0.0.1'; // else the port is open to the whole network

function logIn() {
  must(tunnel.Connect(host, +port));
  // Anybody could answer there. So compare the server's key with the one you know, before you log in.
  if (tunnel.HostKeyFingerprint !== fingerprint) throw new Error(`This server has the key ${tunnel.HostKeyFingerprint}`);
  must(tunnel.AuthenticatePk(user, key));
}

logIn();
must(tunnel.BeginAccepting(+localPort));
console.log(`localhost:${tunnel.ListenPort} leads to ${target}`);

// The tunnel works in the background, but does not keep the script running. This does, and mends a lost connection.
setInterval(() => tunnel.IsSshConnected() || logIn(), 1000);
