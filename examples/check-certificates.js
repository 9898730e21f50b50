'use strict';
// Tells how long the certificates of servers are still valid. It ends with 1 when one has less than 30 days:
//
//   node check-certificates.js example.com mail.example.com:993
const { Http } = require('tolvane');

const http = new Http();
for (const address of process.argv.slice(2)) {
  const [host, port = '443'] = address.split(':');
  const cert = http.GetServerSslCert(host, Number(port));
  const days = cert ? Math.floor((Date.parse(cert.ValidToStr) - Date.now()) / 86400e3) : -1;
  console.log(cert ? `${address}: ${days} days, until ${cert.ValidToStr}` : `${address}: no certificate`);
  if (days < 30) process.exitCode = 1;
}
