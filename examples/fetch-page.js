'use strict';
// Fetches a page or a file, and says what is wrong when it can't. After a break, call it again: it goes on from there.
//
//   node fetch-page.js https://example.com/big.zip big.zip
const { Http } = require('tolvane');
const [url, path] = process.argv.slice(2);

const http = new Http();
http.ConnectTimeout = 10; // in seconds
http.RequireSslCertVerify = true; // the server must prove its name
http.PercentDone = (percent) => {
  process.stdout.write(`\r[${'#'.repeat(percent / 2).padEnd(50)}] ${percent} %`);
  return false; // true would stop it
};

if (http.ResumeDownload(url, path)) {
  console.log(`\nwrote ${path}`);
} else {
  const reasons = {
    2: 'there is no such host',
    6: 'the server does not answer',
    7: 'nobody listens there',
    106: 'its certificate is not trusted, so it may be somebody else',
  };
  const status = http.LastStatus && `the server says ${http.LastStatus} ${http.LastStatusText}`;
  console.error(`Cannot fetch ${url}: ${status || reasons[http.ConnectFailReason] || http.LastErrorText}`);
  process.exitCode = 1;
}
