// A server that speaks TLS, and sends each line back in capitals. Clients don't wait for each other.
//
//   node serve-tls.mjs 8443 key.pfx PASSWORD
//   openssl s_client -quiet -connect localhost:8443
import { Cert, Socket } from 'tolvane';
const [port, keyFile, password] = process.argv.slice(2);

const finished = (task) => new Promise((done) => task.Run(done));

const cert = new Cert();
if (!cert.LoadPfxFile(keyFile, password)) throw new Error(cert.LastErrorText);

const server = new Socket();
if (!server.BindAndListen(+port, 25)) throw new Error(server.LastErrorText);
console.log('listening on', server.ListenPort);

async function talk(client) {
  client.MaxReadIdleMs = 60000; // who is silent for a minute has to go
  if (!client.InitSslServer(cert) || !(await finished(client.ConvertToSslAsync())).GetResultBool()) return;
  for (;;) {
    const line = await finished(client.ReceiveToCRLFAsync());
    if (!line.TaskSuccess) break;
    await finished(client.SendStringAsync(line.GetResultString().toUpperCase()));
  }
  client.Close(1000);
}

for (;;) {
  const accepted = await finished(server.AcceptNextConnectionAsync(0));
  if (!accepted.TaskSuccess) throw new Error(accepted.ResultErrorText);
  const client = new Socket();
  client.LoadTaskResult(accepted);
  talk(client);
}
