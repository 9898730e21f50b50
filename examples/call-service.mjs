// Sends JSON to a web service and prints its answer, or asks for one when there is nothing to send. The script goes on
// meanwhile. The service's token is in SERVICE_TOKEN.
//
//   node call-service.mjs https://example.com/orders '{"item": "tea"}'
import { Http, HttpResponse, JsonObject } from 'tolvane';
const [url, text] = process.argv.slice(2);

const http = new Http(); // a task uses the token that its object holds when it runs: one object for each token
http.RequireSslCertVerify = true;
http.AuthToken = process.env.SERVICE_TOKEN ?? '';

const request = text ? http.PostJsonAsync(url, text) : http.QuickRequestAsync('GET', url);
await new Promise((done) => request.Run(done));
if (!request.TaskSuccess) throw new Error(request.ResultErrorText);

const response = new HttpResponse();
response.LoadTaskResult(request);
if (response.StatusCode >= 400) throw new Error(`The service says ${response.StatusCode}: ${response.BodyStr}`);

const answer = new JsonObject();
answer.Load(response.BodyStr);
answer.EmitCompact = false;
console.log(answer.Emit());
