'use strict';
// Gives a user a token for an hour, and checks it as a server does later:  node login-token.js USER SECRET
const { Jwt } = require('tolvane');
const [user, secret] = process.argv.slice(2);

const jwt = new Jwt();
const claims = { sub: user, exp: jwt.GenNumericDate(3600) };
const token = jwt.CreateJwt('HS256', JSON.stringify(claims), secret);
if (!token) throw new Error(jwt.LastErrorText);
console.log(token);

// Signature and time are two questions. What a token says counts only when both answers are yes.
function userOf(token, secret) {
  const isValid = jwt.VerifyJwt(token, secret) && jwt.IsTimeValid(token, 10);
  return isValid ? JSON.parse(jwt.GetPayload(token)).sub : null;
}
console.log('the secret gives', userOf(token, secret));
console.log('another one gives', userOf(token, `${secret}.`));
