'use strict';
// Signs a user in at a provider that knows OAuth 2. The client's secret, if it has one, is in CLIENT_SECRET.
//
//   node sign-in.js https://example.com/authorize https://example.com/token CLIENT_ID openid profile
const { OAuth2 } = require('tolvane');
const [authorize, token, id, ...scopes] = process.argv.slice(2);

const oauth2 = new OAuth2();
Object.assign(oauth2, { AuthorizationEndpoint: authorize, TokenEndpoint: token, ClientId: id, ClientSecret: process.env.CLIENT_SECRET || '' });
Object.assign(oauth2, { Scope: scopes.join(' '), CodeChallenge: true });

const page = oauth2.StartAuth();
if (!page) throw new Error(oauth2.LastErrorText);
console.log(`Sign in with your browser, within five minutes:\n${page}`);

const timer = setTimeout(() => oauth2.Cancel(), 300e3);
oauth2.MonitorAsync().Run(() => {
  clearTimeout(timer);
  if (!oauth2.AccessToken) throw new Error(`Not signed in: ${oauth2.FailureInfo || 'access was denied'}`);
  console.log(`signed in, for ${JSON.parse(oauth2.AccessTokenResponse).expires_in} seconds`);
});
