'use strict';
// Text becomes bytes and bytes become text in every class. What doesn't fit arrives in another form, or the call fails and
// changes nothing: never is a shorter text, or none, a success. See also ../../peers/ssh/sftp_names.test.js.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, builder, bytes, scratch, must, newKey } = require('../../support');

const dir = scratch();
const make = new Proxy(tolvane, { get: (m, name) => (settings) => Object.assign(new m[name](), settings) });
const latin1 = 'iso-8859-1';
const file = (content) => dir(`file${fs.readdirSync(dir()).length}`, content);
const loaded = (object, method, ...args) => (must(object, method, ...args), object);
const json = (text) => loaded(make.JsonObject(), 'Load', text);
const asn = (hex) => loaded(make.Asn(), 'LoadEncoded', hex, 'hex');
// Those that give bytes always give a Buffer.
const orFailure = (object, method, ...args) => { const result = object[method](...args); return object.LastMethodSuccess ? result : 'failed'; };

function check(cases) {
  for (const [name, run, expected] of cases) assert.deepStrictEqual(run(), expected, name);
}

test('letters that a charset lacks', () => {
  const mime = (settings) => {
    const m = make.Mime();
    m.SetBodyFromPlainText('Preis: 王 5');
    return Object.assign(m, { Charset: latin1 }, settings);
  };
  const form = (type) => {
    const r = make.HttpRequest({ HttpVerb: 'POST', ContentType: type, Charset: latin1 });
    r.AddParam('to', '王é');
    return r.GenerateRequestText();
  };
  const email = (text) => make.Email({ Body: text, Subject: text });
  const xml = (encoding) => {
    const x = make.Xml({ Tag: 'a', Content: '€ 王 é', Encoding: encoding });
    x.AddAttribute('b', '€é');
    const out = make.BinData();
    return x.GetXmlBd(out) && out.GetString('windows-1252').split('\r\n')[1];
  };
  const key = loaded(make.PrivateKey(), 'LoadPem', newKey('ec', { namedCurve: 'P-256' }).export({ type: 'pkcs8', format: 'pem' }));
  const request = (settings) => make.Csr({ CommonName: 'x', ...settings }).GenCsrPem(key);
  check([
    ['Csr.EmailAddress', () => request({ EmailAddress: 'jörg@firma.de' }), null],
    ['Csr.Country', () => request({ Country: 'ÖT' }), null],
    ['Asn.AppendString', () => { const a = asn('3000'); return [a.AppendString('printable', 'Jörg'), a.GetEncodedDer('hex')]; }, [false, '3000']],
    ['Asn.ContentStr', () => Object.assign(asn('130141'), { ContentStr: 'Jörg' }).GetEncodedDer('hex'), '130141'],
    ['Asn.LoadAsnXml', () => make.Asn().LoadAsnXml('<sequence><ia5>Jörg</ia5></sequence>'), false],
    ['Mime.GetMime', () => /charset=utf-8[^]*=E7=8E=8B/.test(mime({ Encoding: 'quoted-printable' }).GetMime()), true],
    ['Mime.GetMimeBytes', () => /charset=utf-8[^]*王/.test(mime().GetMimeBytes().toString()), true],
    ['Mime.SaveBody', () => [mime().SaveBody(dir('body')), fs.readFileSync(dir('body'), 'utf8')], [true, 'Preis: 王 5']],
    ['Mime.UrlEncodeBody', () => { const m = mime(); m.UrlEncodeBody(latin1); return [m.LastMethodSuccess, m.GetBodyDecoded()]; }, [false, 'Preis: 王 5']],
    ['Email.BEncodeString', () => make.Email().BEncodeString('王', latin1), '=?utf-8?B?546L?='],
    ['Email.QEncodeString', () => make.Email().QEncodeString('王', latin1), '=?utf-8?Q?=E7=8E=8B?='],
    ['Email.SetEdifactBody', () => { const e = email('old'); e.SetEdifactBody('王', 'a', 'a.edi', latin1); return [e.LastMethodSuccess, e.Body]; }, [false, 'old']],
    ['Email.GetMbPlainTextBody', () => { const e = email('王 ok'); return [e.GetMbPlainTextBody(latin1), e.LastMethodSuccess]; }, [Buffer.from(' ok'), false]],
    ['Email.GetMbHtmlBody', () => { const e = make.Email(); e.SetHtmlBody('<p>王</p>'); return /<p>&#29579;</.test(e.GetMbHtmlBody(latin1)); }, true],
    ['Email.GetMbHeaderField', () => orFailure(email('王 ok'), 'GetMbHeaderField', 'Subject', latin1), 'failed'],
    ['HttpRequest, form', () => form('application/x-www-form-urlencoded').split('\r\n\r\n')[1], 'to=%26%2329579%3B%E9'],
    ['HttpRequest, parts', () => form('multipart/form-data').includes('\r\n\r\n&#29579;'), true],
    ['Xml.GetXmlBd', () => xml(latin1), '<a b="&#8364;é">&#8364; &#29579; é</a>'],
    ['Xml.GetXmlBd, most letters there', () => xml('windows-1252'), '<a b="€é">€ &#29579; é</a>'],
    ['HtmlToXml.ConvertFile', () => make.HtmlToXml({ XmlCharset: latin1 }).ConvertFile(file('<meta charset=utf-8><p>€'), dir('x')) && /<text>.*/.exec(fs.readFileSync(dir('x')))[0], '<text>&#8364;</text>'],
    ['ZipCrc.CrcString', () => make.ZipCrc().CrcString('你', latin1) === make.ZipCrc().CrcString('王', latin1), false],
    ['Stream.ReadUntilMatch', () => loaded(make.Stream({ StringCharset: latin1 }), 'SetSourceBytes', Buffer.from('price: 5 USD')).ReadUntilMatch('王 '), null],
    ['Charset.HtmlEntityDecode', () => make.Charset({ ToCharset: latin1 }).HtmlEntityDecode(Buffer.from('a&#29579;b')), Buffer.from('a&#29579;b')],
    ['Charset.ConvertFile in place', () => { const f = file('a王b'); return [make.Charset({ ToCharset: latin1 }).ConvertFile(f, f), fs.readFileSync(f, 'utf8')]; }, [false, 'a王b']],
    ...['ConvertFile', 'ConvertHtmlFile', 'HtmlEntityDecodeFile'].map((method) => [`Charset.${method} in place, of a file in another charset`, () => {
      const f = file(Buffer.from('f\xfcr', 'latin1'));
      return [make.Charset({ ToCharset: latin1 })[method](f, f), fs.readFileSync(f, 'latin1')];
    }, [false, 'f\xfcr']]),
    ['Charset.SetErrorString', () => {
      const c = make.Charset({ ToCharset: latin1, ErrorAction: 1 });
      for (const text of ['?', '〓']) c.SetErrorString(text, latin1);
      return c.ConvertData(Buffer.from('a王b')).toString();
    }, 'a?b'],
    ['Ntlm.GenType3', () => {
      const challenge = Buffer.alloc(48); // of a server without Unicode
      challenge.write('NTLMSSP\0\x02');
      [0x202, 48].forEach((value, i) => challenge.writeUInt32LE(value, [20, 16][i]));
      return make.Ntlm({ EncodingMode: 'base64', UserName: 'жadmin', Password: 'p', OemCodePage: 1252 }).GenType3(challenge.toString('base64'));
    }, null],
  ]);
});

test('encoded text that is none', () => {
  const kek = Buffer.alloc(16, 1).toString('base64');
  const crypt = () => make.Crypt2();
  const stamp = (hash) => make.Http().CreateTimestampRequest('sha256', hash, '', false, false, make.BinData());
  const ocsp = (nonce) => json(JSON.stringify({
    extensions: { ocspNonce: nonce },
    request: [{ cert: { hashAlg: 'sha1', issuerNameHash: 'AAAA', issuerKeyHash: 'AAAA', serialNumber: '01' } }],
  }));
  const unchanged = (object, read, change) => { const before = read(object); return [change(object), read(object) === before]; };
  check([
    ['Jws.SetMacKey', () => make.Jws().SetMacKey(0, '!!!', 'base64'), false],
    ['Crypt2.Pbkdf2', () => crypt().Pbkdf2('!!!', 'base64', 'sha256', 'c2FsdA==', 9, 128, 'base64'), null],
    ['Crypt2.AesKeyWrap', () => ['', '!!!', 'qrs='].map((key) => crypt().AesKeyWrap(key, kek, 'base64')), [null, null, null]],
    ['AuthAzureSAS.GenerateToken', () => make.AuthAzureSAS({ AccessKey: '!!!', StringToSign: 'x' }).GenerateToken(), null],
    ['Http.CreateTimestampRequest', () => ['!!!', 'ab'.repeat(32)].map(stamp), [false, false]],
    ['Http.CreateOcspRequest', () => make.Http().CreateOcspRequest(ocsp('!!!'), make.BinData()), false],
    ['Scp.UploadBinaryEncoded', () => { const s = make.Scp(); s.UploadBinaryEncoded('up', '!!!', 'base64'); return /gives no bytes/.test(s.LastErrorText); }, true],
    ['Crypt2.SetMacKeyEncoded', () => crypt().SetMacKeyEncoded('hello world', 'hex'), false],
    ['Crypt2.SetEncodedKey', () => { const c = crypt(); c.SetEncodedKey('my secret passwd', 'hex'); return c.GetEncodedKey('hex'); }, ''],
    ['Crypt2.Totp', () => crypt().Totp('!!!', 'base32', '0', '59', 30, 6, -1, 'sha1'), null],
    ['Crypt2.Hotp', () => crypt().Hotp('c2VjcmV0', 'base64', 'zz', 6, -1, 'sha1'), null],
    ['Crypt2.DecodeString', () => crypt().DecodeString('0OIl', 'utf-8', 'base58'), null],
    ['Crypt2.SetEncodedAuthTag, SetEncodedAad', () => ['AuthTag', 'Aad'].map((name) => crypt()[`SetEncoded${name}`]('!!!', 'base64')), [false, false]],
    ['Crypt2.Decode', () => orFailure(crypt(), 'Decode', '!!!', 'base64'), 'failed'],
    ['Ntlm.ServerChallenge', () => { const n = make.Ntlm({ EncodingMode: 'base64', ServerChallenge: 'AQIDBAUGBwg=' }); n.ServerChallenge = '!!!'; return n.ServerChallenge; }, 'AQIDBAUGBwg='],
    ['MailMan.PopPasswordBase64', () => { const m = make.MailMan({ PopPassword: 'secret' }); m.PopPasswordBase64 = '!!!'; return m.PopPassword; }, 'secret'],
    ['Zip.AppendDataEncoded', () => loaded(make.Zip(), 'NewZip', dir('z.zip')).AppendDataEncoded('a', 'base64', '!!!'), null],
    ['Pem.AddItem', () => make.Pem().AddItem('csr', 'base64', '!!!'), false],
    ['Asn.SetEncodedContent', () => unchanged(asn('040141'), (a) => a.GetEncodedDer('hex'), (a) => a.SetEncodedContent('!!!', 'base64')), [false, true]],
    ['Asn.AppendOctets', () => unchanged(asn('3000'), (a) => a.GetEncodedDer('hex'), (a) => a.AppendOctets('!!!', 'base64')), [false, true]],
    ['Mime.SetBodyFromEncoded', () => { const m = make.Mime(); m.SetBodyFromPlainText('old'); return unchanged(m, () => m.GetBodyDecoded(), () => m.SetBodyFromEncoded('base64', '!!!')); }, [false, true]],
    ['Prng.ImportEntropy', () => make.Prng().ImportEntropy('!!!'), false],
    ['BinData.LoadEncoded', () => bytes('old').LoadEncoded('!!!', 'base64'), false],
    ['JsonObject.BytesOf', () => json('{"a":"!!!"}').BytesOf('a', 'base64', make.BinData()), false],
    ['Gzip.InflateStringENC', () => make.Gzip().InflateStringENC('!!!', 'utf-8', 'base64'), null],
    ['Compression.DecompressStringENC', () => make.Compression().DecompressStringENC('!!!'), null],
    ['StringArray.AppendSerialized', () => unchanged(make.StringArray(), (s) => s.Count, (s) => s.AppendSerialized('YQ==,!!!')), [false, true]],
  ]);
});

test('bytes that a charset does not know, and NULs', () => {
  const lines = (method, ...args) => { const t = make.StringTable(); return t[method](...args) && Array.from({ length: t.Count }, (_, i) => t.StringAt(i)); };
  const log = Buffer.from('a line of plain text\n'.repeat(5000));
  for (let i = 0; i < 40; i++) log[i * 2000 + 1] = 0;
  const table = 'a,b\n1,\0\n2,x\n';
  const attached = (content) => loaded(make.Email(), 'AddDataAttachment', 'a.csv', Buffer.from(content, 'latin1'));
  check([
    ['us-ascii', () => bytes(Buffer.from('j\xf6rg', 'latin1')).GetString('us-ascii'), 'j\ufffdrg'],
    ['letters that euc-kr has only in practice', () => {
      const text = Buffer.from([0x8c, 0x63]), page = Buffer.concat([Buffer.from('<meta charset="euc-kr"><p>'), text]);
      const xml = make.Xml();
      const document = Buffer.concat([Buffer.from('<?xml version="1.0" encoding="euc-kr"?><a>'), text, Buffer.from('</a>')]);
      xml.LoadBd(bytes(document), true);
      const converter = make.HtmlToXml();
      converter.SetHtmlBytes(page);
      return [bytes(text).GetString('euc-kr'), make.FileAccess().ReadEntireTextFile(file(text), 'euc-kr'), xml.Content,
        /<text>(.*)</.exec(converter.ToXml())[1], /<p>(.*)<.body/.exec(make.Charset().ConvertHtml(page))[1]];
    }, Array(5).fill('똠')],
    ['Email.SetMbPlainTextBody', () => loaded(make.Email(), 'SetMbPlainTextBody', 'us-ascii', Buffer.from('j\xf6rg', 'latin1')).Body, 'jörg'],
    ['Email.GetAttachmentString', () => [attached(table).GetAttachmentString(0, 'utf-8'), attached('j\xf6rg').GetAttachmentString(0, 'us-ascii')], [table, 'j\ufffdrg']],
    ['Mime.GetMimeBytes', () => loaded(make.Mime(), 'LoadMimeBytes', Buffer.from('Content-Type: text/plain; charset=iso-8859-7\r\n\r\na\xffb', 'latin1')).GetMimeBytes().subarray(-3), Buffer.from('a\xffb', 'latin1')],
    ['NULs in a charset of tables', () => bytes('a\0b\0').GetString('windows-1252'), 'a\0b\0'],
    ['NULs in UTF-8', () => [bytes('a\0').GetString('utf-8'), builder('a\0').Length], ['a\0', 2]],
    ['a mark, under the name of another charset', () => {
      const marked = file(Buffer.from('\uFEFFé'));
      return [make.FileAccess().ReadEntireTextFile(marked, 'windows-1252'), lines('AppendFromFile', 99, 'windows-1252', marked)[0]];
    }, ['é', 'é']],
    ['a file with some NULs', () => make.FileAccess().ReadEntireTextFile(file(log), 'utf-8') === log.toString(), true],
    ...['Hello world', 'привет, мир', 'שלום לך', '<p>number one is 一</p>'].map((text) =>
      ['UTF-16 without a mark', () => make.FileAccess().ReadEntireTextFile(file(Buffer.from(text, 'utf16le')), 'utf-8'), text]),
    ...[Buffer.from('Grüße\nÄ').subarray(0, -1), Buffer.from('Gr\xc3\xbc\xc3\x9fe\n\xc4', 'latin1')].map((cut) =>
      ['UTF-8 that ends within a letter, since somebody still writes it', () => {
        const html = make.HtmlToXml();
        html.SetHtmlBytes(cut);
        return [loaded(make.Csv(), 'LoadFile', file(cut)).GetCell(0, 0), loaded(make.StringArray(), 'LoadFromFile', file(cut)).GetString(0),
          lines('AppendFromFile', 99, 'ansi', file(cut))[0], /Gr..e/.exec(html.ToXml())[0]];
      }, Array(4).fill('Grüße')]),
    ['Csv.LoadFile2', () => loaded(make.Csv({ Crlf: false }), 'LoadFile2', file(table), 'utf-8').SaveToString(), table],
    ['StringTable.AppendFromSb', () => lines('AppendFromSb', builder('one\0\ntwo\nthree')), ['one\0', 'two', 'three']],
    ['StringTable.AppendFromFile', () => lines('AppendFromFile', 99, 'utf-8', file('id\0name\n')), ['id\0name']],
    ['Xml.LoadSb', () => make.Xml().LoadSb(builder('<a>x\0y<b/></a>'), true), false],
    ['SecureString.AppendSb', () => make.SecureString().AppendSb(builder('pass\0word')), false],
    ['Hashtable.AddQueryParams', () => { const h = make.Hashtable(); return [h.AddQueryParams('b=1&a=x%00y'), h.Contains('b')]; }, [false, false]],
    ['JsonObject.BytesOf', () => { const o = make.BinData(); json('{"b":"x\\u0000y"}').BytesOf('b', 'utf-8', o); return o.GetBinary(); }, Buffer.from('x\0y')],
    ['Crypt2.Decode', () => make.Crypt2().Decode('x\\u0000y', 'json'), Buffer.from('x\0y')],
  ]);
});
