'use strict';
// S/MIME messages exchanged with OpenSSL: it verifies and opens ours, and we do so with its own.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');
const { certFile, keyFile, certOf, keyOf, signerNames } = require('../../js/pki/signers');

const dir = scratch();
const legacy = ['-provider', 'legacy', '-provider', 'default'];
const openssl = (tool, args, input) => run('openssl', [tool, ...legacy, ...args], { input });
const withLf = (bytes) => Buffer.from(bytes.toString('latin1').replace(/\r/g, ''), 'latin1');

function mimeOf(bytes) {
  const mime = new tolvane.Mime();
  must(mime, 'LoadMimeBytes', bytes);
  return mime;
}

// Every kind of content whose bytes could change on the way.
const contents = {
  'mixed line ends': (mime) => mime.SetBodyFromPlainText('a\nb\r\nc\r'),
  'latin letters': (mime) => (mime.Charset = 'iso-8859-1') && mime.SetBodyFromPlainText('Grüße\nzwei'),
  'wide letters': (mime) => (mime.Charset = 'utf-16') && mime.SetBodyFromPlainText('Grüße\nzwei'),
  'plain bytes': (mime) => mime.SetBodyFromBinary(Buffer.from('a\nb\0\xff', 'latin1')) && (mime.Encoding = 'binary'),
  attachments(mime) {
    mime.SetBodyFromPlainText('Grüße');
    for (const [name, bytes] of [['a.txt', 'Gr\xfc\xdfe\nzwei'], ['wide.txt', '\xff\xfea\0\n\0'], ['a.bin', '\n\r\0\xff']]) {
      must(mime, 'AppendPartFromFile', dir(name, Buffer.from(bytes, 'latin1')));
    }
  },
  'a signed part'(mime) {
    const inner = new tolvane.Mime();
    inner.SetBodyFromPlainText('inner\n');
    must(inner, 'AddDetachedSignaturePk', certOf('root', 'ca', 'ec'), keyOf('ec'));
    mime.NewMultipartMixed();
    must(mime, 'AppendPart', inner);
  },
  nothing() {},
};

test('OpenSSL verifies what we sign, and so do we', () => {
  for (const [name, fill] of Object.entries(contents)) {
    for (const [key, settings] of [
      ['rsa', {}],
      ['rsa', { SigningHashAlg: 'sha256', SigningAlg: 'pss', UseXPkcs7: false }],
      ['ec', { SigningHashAlg: 'sha512' }],
    ]) {
      for (const [method, ...more] of [['AddDetachedSignaturePk'], ['AddDetachedSignaturePk2', true], ['ConvertToSignedPk']]) {
        const mime = Object.assign(new tolvane.Mime(), settings);
        fill(mime);
        mime.SetHeaderField('Subject', 'Über');
        const structure = mime.GetStructure('text');
        must(mime, method, certOf('root', 'ca', key), keyOf(key), ...more);
        // Also after a stay in a string, or in a file that lost its CRs.
        for (const sent of [mime.GetMimeBytes(), Buffer.from(mime.GetMime()), withLf(mime.GetMimeBytes())]) {
          openssl('cms', ['-verify', '-CAfile', certFile('root')], sent);
          const read = mimeOf(sent);
          assert.ok(read.Verify(), `${name} ${method} ${read.LastErrorText}`);
          assert.strictEqual(signerNames(read)[0], key);
          assert.strictEqual(read.GetHeaderField('Subject'), 'Über');
          if (name !== 'a signed part') assert.strictEqual(read.GetStructure('text'), structure);
        }
        assert.ok(mime.Verify());
      }
    }
  }
});

test('OpenSSL opens what we encrypt', () => {
  for (const [name, fill] of Object.entries(contents)) {
    for (const settings of [{}, { Pkcs7KeyLength: 256, OaepPadding: true }, { Pkcs7CryptAlg: '3des', UseXPkcs7: false }]) {
      const mime = Object.assign(new tolvane.Mime(), settings);
      fill(mime);
      const plain = mime.GetMimeBytes();
      for (const key of ['rsa', 'rsa2']) must(mime, 'AddEncryptCert', certOf(key));
      must(mime, 'EncryptN');
      for (const key of ['rsa', 'rsa2']) {
        const args = ['-decrypt', '-recip', certFile(key), '-inkey', keyFile(key)];
        assert.ok(openssl('cms', args, mime.GetMimeBytes()).equals(plain), name);
      }
      must(mime, 'Decrypt2', certOf('rsa2'), keyOf('rsa2'));
      assert.ok(mime.GetMimeBytes().equals(plain), name);
    }
  }
});

test('we verify and open what OpenSSL writes', () => {
  const text = 'Grüße\r\n\r\nEnd \r\n';
  const part = dir('part', `Content-Type: text/plain; charset=utf-8\n\n${text.replace(/\r/g, '')}`);
  const signer = (key) => ['-signer', certFile(key), '-inkey', keyFile(key)];
  for (const tool of ['cms', 'smime']) {
    for (const options of [[], ['-crlfeol'], ['-nodetach'], ['-noattr'], signer('dsa')]) {
      const message = openssl(tool, ['-sign', '-in', part, ...signer('ec'), ...options, '-subject', 'one']);
      for (const sent of [message, withLf(message)]) {
        const mime = mimeOf(sent);
        assert.ok(mime.UnwrapSecurity(), mime.LastErrorText);
        const found = [mime.GetBodyDecoded(), mime.GetHeaderField('Subject'), mime.GetHeaderField('X-SignaturesValid')];
        assert.deepStrictEqual(found, [text, 'one', 'yes'], `${tool} ${options}`);
        assert.strictEqual(mime.NumSignerCerts, options.includes('-signer') ? 2 : 1);
      }
      if (options.includes('-nodetach')) continue;
      const forged = mimeOf(Buffer.from(message.toString('latin1').replace('End', 'Enx'), 'latin1'));
      assert.ok(!forged.UnwrapSecurity());
      assert.strictEqual(forged.GetHeaderField('X-SignaturesValid'), 'no');
    }
  }

  const cert = certOf('rsa');
  must(cert, 'SetPrivateKey', keyOf('rsa'));
  const signed = openssl('cms', ['-sign', '-in', part, ...signer('ec')]);
  for (const cipher of ['-aes-128-cbc', '-des3', '-rc2-40', '-aes-256-gcm']) {
    const mime = mimeOf(openssl('cms', ['-encrypt', cipher, certFile('rsa')], signed));
    must(mime, 'AddDecryptCert', cert);
    const canOpen = cipher !== '-aes-256-gcm'; // what can't be opened is no success
    assert.strictEqual(mime.UnwrapSecurity(), canOpen, cipher);
    assert.strictEqual(mime.GetHeaderField('X-Decrypted'), canOpen ? 'yes' : 'no');
    if (canOpen) assert.deepStrictEqual([mime.GetBodyDecoded(), mime.NumEncryptCerts, mime.NumSignerCerts], [text, 1, 1]);
  }
});

test('a document that was encrypted without a header becomes an attachment', () => {
  const der = openssl('cms', ['-encrypt', '-binary', '-outform', 'DER', certFile('rsa')], Buffer.from('%PDF\n\0'));
  const mime = new tolvane.Mime();
  mime.SetBodyFromBinary(der);
  Object.assign(mime, { ContentType: 'application/pkcs7-mime', Name: 'report.pdf.p7m' });
  must(mime, 'Decrypt2', certOf('rsa'), keyOf('rsa'));
  assert.deepStrictEqual([mime.ContentType, mime.Filename, mime.Disposition], ['application/pdf', 'report.pdf', 'attachment']);
  assert.strictEqual(mime.GetBodyBinary().toString(), '%PDF\n\0');
  must(mime, 'SaveBody', dir('saved'));
  assert.strictEqual(fs.readFileSync(dir('saved'), 'latin1'), '%PDF\n\0');
});
