'use strict';
// S/MIME: what counts as signed and as opened, and by whom.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');
const { certOf, keyOf, signer, signerNames } = require('../pki/signers');

const dir = scratch();

function mimeOf(mime) {
  const object = new tolvane.Mime();
  must(object, 'LoadMime', mime);
  return object;
}

function letter(text = 'text\r\n') {
  const mime = new tolvane.Mime();
  must(mime, 'SetBodyFromPlainText', text);
  mime.SetHeaderField('Subject', 'one');
  return mime;
}

function signed(key = 'ec', text = undefined, method = 'AddDetachedSignaturePk') {
  const mime = letter(text);
  must(mime, method, certOf('root', 'ca', key), keyOf(key));
  return mime;
}

function ownerOf(key) {
  const cert = certOf(key);
  must(cert, 'SetPrivateKey', keyOf(key));
  return cert;
}

const extras = ['X-NumPartsSigned', 'X-SignaturesValid', 'X-NumPartsEncrypted', 'X-Decrypted'];
const extrasOf = (mime) => extras.map((name) => mime.GetHeaderField(name)).join();

test('only what was verified counts as signed', () => {
  const good = signed().GetMime();
  const opaque = signed('ec', 'text', 'ConvertToSignedPk').GetMime();
  const boundary = good.match(/boundary="(.*?)"/)[1];
  const [head, content, signature] = good.split(`--${boundary}\r\n`);
  const join = (...parts) => `${head}${parts.map((part) => `--${boundary}\r\n${part}`).join('')}--${boundary}--\r\n`;
  const bare = signature.replace(`--${boundary}--\r\n`, '');
  const empty = signed('ec', '').GetMime().split(/--\S+\r\n/)[2];
  const ofSignature = mimeOf(bare);
  must(ofSignature, 'AddDetachedSignaturePk', certOf('ec'), keyOf('ec'));
  for (const [name, mime, valid] of [
    ['as it was', good, true],
    ['a signature as the content', ofSignature.GetMime(), true],
    ['the signature first', join(bare, content), true],
    ['another text', good.replace('text\r\n', 'tExt\r\n'), false],
    ['another type inside', good.replace('\r\nContent-Type: text/plain', '\r\nContent-Type: text/html'), false],
    ['the signature of another text', join(content, empty), false],
    ['a signature that is none', join(content, 'Content-Type: application/pkcs7-signature\r\n\r\ngarbage\r\n'), false],
    ['no signature', join(content, content), false],
    ['the signature alone', join(bare), false],
    ['a further part', join(content, bare, content), false],
    ['opaque', opaque, true],
    ['garbage as opaque', opaque.replace(/\r\n\r\n[^]*/, '\r\n\r\nAAAA'), false],
  ]) {
    const mimes = [mimeOf(mime), mimeOf(mime)];
    assert.deepStrictEqual([mimes[0].Verify(), mimes[1].UnwrapSecurity()], [valid, valid], name);
    assert.strictEqual(extrasOf(mimes[1]), `1,${valid ? 'yes' : 'no'},,`, name);
  }
  const plain = letter();
  assert.ok(!plain.Verify() && /Not a signed message/.test(plain.LastErrorText));
});

test('an e-mail is signed as a whole', () => {
  const text = signed().GetMime().replace(/^MIME-Version.*\r\n/m, ''), html = 'Content-Type: text/html\r\n\r\n<b>forged</b>\r\n';
  const around = (kind, ...parts) => `Content-Type: multipart/${kind}; boundary=b\r\n\r\n${parts.map((part) => `--b\r\n${part}\r\n`).join('')}--b--\r\n`;
  for (const [mime, valid] of [
    [text, true], [around('alternative', text, html), false], [around('related', html, text), false], [around('mixed', html, text), false],
  ]) {
    const email = new tolvane.Email();
    must(email, 'SetFromMimeText', mime);
    assert.strictEqual(email.SignaturesValid, valid, mime.slice(0, 50));
  }
});

test('a signed e-mail is sent on with its signature', () => {
  const parts = new tolvane.Mime();
  must(parts, 'NewMultipartMixed');
  for (const text of ['Grüße', 'zwei']) must(parts, 'AppendPart', letter(text));
  must(parts, 'AddDetachedSignaturePk', certOf('root', 'ca', 'ec'), keyOf('ec'));
  for (const mime of [signed('ec', 'Grüße'), parts]) {
    const email = new tolvane.Email(), received = new tolvane.Email();
    must(email, 'SetFromMimeBytes', mime.GetMimeBytes());
    email.AddTo('', 'b@x.test');
    must(received, 'SetFromMimeBytes', must(new tolvane.MailMan(), 'RenderToMimeBytes', email.Clone()));
    assert.deepStrictEqual([received.SignaturesValid, received.Body.slice(0, 5)], [true, 'Grüße']);
  }
  // Eight bits that came in a string are those that were signed.
  const content = 'Content-Type: text/plain; charset=utf-8\r\n\r\nGrüße';
  const proof = must(signer('ec'), 'SignBytes', Buffer.from(content)).toString('base64');
  const email = new tolvane.Email(), received = new tolvane.Email();
  must(email, 'SetFromMimeText', `Content-Type: multipart/signed; protocol="application/pkcs7-signature"; boundary=b\r\n\r\n--b\r\n${content}\r\n` +
    `--b\r\nContent-Type: application/pkcs7-signature\r\nContent-Transfer-Encoding: base64\r\n\r\n${proof}\r\n--b--\r\n`);
  must(received, 'SetFromMimeBytes', email.GetMimeBinary());
  assert.deepStrictEqual([received.SignaturesValid, received.Body], [true, 'Grüße']);
  assert.deepStrictEqual([received.CreateReply().ReceivedSigned, received.CreateForward().SignedBy, received.ReceivedSigned], [false, '', true]);
});

test('a signed document keeps its charset', () => {
  const mime = mimeOf('Content-Type: application/xml; charset=iso-8859-1\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n<a>=FC</a>');
  must(mime, 'ConvertToSignedPk', certOf('root', 'ca', 'ec'), keyOf('ec'));
  const email = new tolvane.Email(), document = new tolvane.BinData();
  must(email, 'SetFromMimeText', mime.GetMime());
  must(email, 'GetAttachmentBd', 0, document);
  assert.strictEqual(document.GetEncoded('qp'), '<a>=FC</a>');
});

test('what a sender says about signatures does not count', () => {
  const forged = extras.map((name) => `${name}: yes\r\n`).join('');
  const plain = mimeOf(`${forged}\r\ntext`);
  assert.deepStrictEqual([plain.UnwrapSecurity(), extrasOf(plain)], [true, ',,,']);
  const mime = letter();
  for (const name of extras) mime.SetHeaderField(name, 'yes');
  must(mime, 'Encrypt', certOf('rsa'));
  must(mime, 'AddDecryptCert', ownerOf('rsa'));
  assert.deepStrictEqual([mime.UnwrapSecurity(), extrasOf(mime)], [true, ',,1,yes']);
  mime.UnwrapExtras = false;
  must(mime, 'ConvertToSignedPk', certOf('ec'), keyOf('ec'));
  assert.deepStrictEqual([mime.UnwrapSecurity(), extrasOf(mime)], [true, ',,1,yes']);
});

test('with expected signers, only they count', () => {
  for (const method of ['Verify', 'UnwrapSecurity']) {
    for (const how of ['AddDetachedSignaturePk', 'ConvertToSignedPk']) {
      for (const [expected, valid] of [[['rsa'], false], [['ca'], false], [['rsa', 'ec'], true]]) {
        const mime = new tolvane.Mime();
        for (const name of expected) must(mime, 'SetVerifyCert', certOf(name));
        must(mime, 'LoadMime', signed('ec', 'text', how).GetMime());
        assert.strictEqual(mime[method](), valid, `${method} ${how} ${expected}`);
        assert.deepStrictEqual(signerNames(mime), valid ? ['ec'] : []);
      }
    }
  }
  const outer = new tolvane.Mime();
  must(outer, 'SetVerifyCert', certOf('rsa'));
  must(outer, 'NewMultipartMixed');
  must(outer, 'AppendPart', signed('ec'));
  assert.ok(!outer.GetPart(0).Verify());
});

test('what is signed stays as it was signed', () => {
  const mime = signed();
  must(mime.GetPart(0), 'SetBody', 'another text');
  assert.doesNotMatch(mime.GetMime(), /another/);
  assert.ok(mime.Verify());
  assert.deepStrictEqual([mime.GetBodyDecoded(), mime.ContentType], ['text\r\n', 'text/plain']);
  // Without a key nothing changes.
  const plain = letter();
  const before = plain.GetMime();
  for (const [method, ...args] of [['AddDetachedSignature2', true], ['ConvertToSigned'], ['AddDetachedSignature']]) {
    assert.ok(!plain[method](certOf('ec'), ...args), method);
    assert.strictEqual(plain.GetMime(), before, method);
  }
  assert.ok(!plain.AddDetachedSignaturePk(certOf('ec'), keyOf('rsa')));
  assert.strictEqual(plain.NumSignerCerts, 0);
});

test('signed and sealed documents keep their bytes', () => {
  const crypt = signer('ec');
  const pdf = Buffer.from('%PDF\n\0\xff', 'latin1');
  const part = (name, body, type = 'application/pkcs7-mime; smime-type=signed-data') =>
    mimeOf(`Content-Type: ${type}; name="${name}"\r\nContent-Transfer-Encoding: base64\r\n\r\n${body.toString('base64')}`);
  for (const [name, times, type] of [['a.pdf.p7m', 1], ['a.pdf.p7m', 1, 'application/x-pkcs7-mime'], ['a.pdf.p7m.p7m', 2]]) {
    const sealed = Array.from({ length: times }).reduce((bytes) => must(crypt, 'OpaqueSignBytes', bytes), pdf);
    const mime = part(name, sealed, type);
    assert.ok(mime.UnwrapSecurity(), mime.LastErrorText);
    assert.deepStrictEqual([mime.ContentType, mime.Filename, mime.NumSignerCerts], ['application/pdf', 'a.pdf', times]);
    assert.ok(mime.GetBodyBinary().equals(pdf));
  }
  // The name is not signed: a message stays one.
  const mime = part('a.html.p7m', must(crypt, 'OpaqueSignBytes', Buffer.from('Content-Type: text/plain\r\n\r\n<script>')));
  assert.deepStrictEqual([mime.Verify(), mime.ContentType, mime.GetBodyDecoded()], [true, 'text/plain', '<script>']);
  // A string can't hold these signed bytes, but it can keep their letters.
  const latin = 'Content-Type: text/plain; charset=iso-8859-1\r\n\r\nGr\xfc\xdfe';
  const bytes = Buffer.from(`Content-Type: multipart/signed; boundary=b\r\n\r\n--b\r\n${latin}\r\n--b--\r\n`, 'latin1');
  const received = new tolvane.Mime();
  must(received, 'LoadMimeBytes', bytes);
  assert.match(received.GetMime(), /Gr=FC=DFe/);
  assert.ok(received.GetMimeBytes().equals(bytes));
});

test('a detached signature takes the fields of the message along when asked', () => {
  for (const [transfer, outside, inside] of [[true, 'one', null], [false, null, 'one']]) {
    const mime = letter();
    must(mime, 'AddDetachedSignaturePk2', certOf('ec'), keyOf('ec'), transfer);
    assert.deepStrictEqual([mime.GetHeaderField('Subject'), mime.GetPart(0).GetHeaderField('Subject')], [outside, inside]);
    assert.match(mime.Boundary, /^----=_NextPart_\w{3}_\w{4}_\w{8}\.\w{8}$/);
    assert.deepStrictEqual([mime.Micalg, mime.Protocol, mime.IsSigned()], ['sha1', 'application/x-pkcs7-signature', true]);
    must(mime, 'LoadXml', mime.GetXml());
    must(mime, 'Verify');
  }
});

test('an object seals one text after the other', () => {
  const mime = new tolvane.Mime();
  for (const text of ['one', 'two', 'three']) {
    must(mime, 'SetBodyFromPlainText', text);
    for (let i = 0; i < 3; i++) must(mime, 'AddEncryptCert', certOf('rsa'));
    must(mime, 'EncryptN');
    const received = mimeOf(mime.GetMime());
    must(received, 'Decrypt2', certOf('rsa'), keyOf('rsa'));
    assert.deepStrictEqual([received.GetBodyDecoded(), received.Filename, received.Name, received.NumEncryptCerts], [text, '', '', 1]);
    assert.ok(mime.GetMime().length < 1500, 'one recipient');
  }
});

test('layers in layers, and in parts', () => {
  const inner = signed('ec');
  must(inner, 'Encrypt', certOf('rsa'));
  must(inner, 'AddDetachedSignaturePk', certOf('dsa'), keyOf('dsa'));
  const locked = letter();
  must(locked, 'Encrypt', certOf('rsa2'));
  assert.deepStrictEqual([locked.ContentType, locked.Filename, locked.IsEncrypted(), locked.NumEncryptCerts],
    ['application/x-pkcs7-mime', 'smime.p7m', true, 1]);
  const mime = new tolvane.Mime();
  must(mime, 'NewMultipartMixed');
  for (const part of [locked, inner]) must(mime, 'AppendPart', part);
  must(mime, 'AddDecryptCert', ownerOf('rsa'));
  assert.deepStrictEqual([mime.ContainsEncryptedParts(), mime.ContainsSignedParts()], [true, true]);
  assert.ok(!mime.UnwrapSecurity()); // one part is for somebody else, which keeps nobody from reading the other
  assert.strictEqual(extrasOf(mime), '2,yes,2,no');
  assert.deepStrictEqual(signerNames(mime), ['dsa', 'ec']);
  assert.strictEqual(mime.GetPart(1).GetBodyDecoded(), 'text\r\n');

  assert.ok(mime.HasSignatureSigningTime(0));
  assert.ok(Math.abs(new Date(mime.GetSignatureSigningTimeStr(1)) - Date.now()) < 60e3);
  assert.ok(!mime.HasSignatureSigningTime(2) && /Index out of range\./.test(mime.LastErrorText));
  assert.strictEqual(mime.GetSignatureSigningTimeStr(5), null);
  assert.deepStrictEqual([mime.GetSignerCertChain(1).NumCerts, mime.GetEncryptCert(0).SubjectCN, mime.GetEncryptCert(1)], [3, 'rsa', null]);
  assert.strictEqual(mime.FindIssuer(certOf('ec')).SubjectCN, 'Signing CA');
});

test('keys come from certificates, PFX data and files', () => {
  const sealed = letter();
  must(sealed, 'Encrypt', certOf('rsa'));
  const pfx = ownerOf('rsa').ExportToPfxData('secret', false);
  for (const [method, ...args] of [
    ['DecryptUsingCert', ownerOf('rsa')],
    ['Decrypt2', certOf('rsa'), keyOf('rsa')],
    ['DecryptUsingPfxData', pfx, 'secret'],
    ['DecryptUsingPfxFile', dir('a.pfx', pfx), 'secret'],
    ['AddPfxSourceData', pfx, 'secret'],
    ['AddPfxSourceFile', dir('a.pfx'), 'secret'],
  ]) {
    const mime = mimeOf(sealed.GetMime());
    must(mime, method, ...args);
    if (method.startsWith('Add')) must(mime, 'Decrypt');
    assert.deepStrictEqual([mime.GetBodyDecoded(), mime.ContentType, mime.NumEncryptCerts], ['text\r\n', 'text/plain', 1], method);
    assert.ok(!mime.Decrypt() && /Not an encrypted message/.test(mime.LastErrorText));
  }
  const mime = mimeOf(sealed.GetMime());
  assert.ok(!mime.DecryptUsingPfxData(pfx, 'wrong') && !mime.DecryptUsingCert(ownerOf('rsa2')));
  assert.ok(mime.IsEncrypted());
  assert.ok(!mime.EncryptN() && /Must first add certificates/.test(mime.LastErrorText));
  const opaque = signed('ec', 'text', 'ConvertToSignedPk');
  assert.ok(!opaque.Decrypt() && opaque.IsSigned());

  // An e-mail that was kept as it came opens later, whatever form it was kept in.
  const kept = new tolvane.Email();
  must(kept, 'SetFromMimeBytes', sealed.GetMimeBytes());
  must(kept, 'SaveEml', dir('kept.eml'));
  must(kept, 'SaveXml', dir('kept.xml'));
  for (const [method, source] of [['LoadEml', dir('kept.eml')], ['LoadXml', dir('kept.xml')], ['LoadXmlString', kept.GetXml()]]) {
    const opened = new tolvane.Email();
    must(opened, 'AddPfxSourceData', pfx, 'secret');
    must(opened, method, source);
    assert.deepStrictEqual([opened.Decrypted, opened.Body], [true, 'text\r\n'], method);
  }
});
