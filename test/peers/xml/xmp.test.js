'use strict';
// The metadata of pictures, beside exiftool.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { tolvane, scratch, run, must, dataFile } = require('../../support');

const dir = scratch();
const copyOf = (name, ...tags) => {
  const file = dir(name, fs.readFileSync(dataFile(`xmp/${name}`)));
  if (tags.length) run('exiftool', ['-q', '-overwrite_original', ...tags, file]);
  return file;
};
function tagsOf(file, ...wanted) {
  const { SourceFile, XMPToolkit, ...tags } = JSON.parse(run('exiftool', ['-json', '-struct', '-warning', ...wanted, file]))[0];
  return tags;
}
const listOf = (array) => Array.from({ length: array.Count }, (_, i) => array.GetString(i));
const loaded = (file) => {
  const xmp = new tolvane.Xmp();
  assert.ok(xmp.LoadAppFile(file), xmp.LastErrorText);
  return xmp;
};

for (const name of ['grey.jpg', 'two-pages.tif']) {
  test(`${name}: exiftool reads a new packet`, () => {
    const file = copyOf(name);
    const xmp = loaded(file);
    const xml = xmp.NewXmp();
    const words = new tolvane.StringArray();
    words.SplitAndAppend('sea,a < b', ',');
    assert.ok(xmp.Append(xml) && xmp.AddArray(xml, 'RDF:Bag', 'dc:subject', words) && xmp.AddSimpleStr(xml, 'dc:subject', 'Grüße'));
    assert.ok(xmp.AddSimpleInt(xml, 'xmp:Rating', 4) && xmp.AddSimpleStr(xml, 'crs:RawFileName', 'a.raw'));
    assert.ok(xmp.AddStructProp(xml, 'xmpMM:DerivedFrom', 'stRef:documentID', 'first'));
    assert.strictEqual(xmp.AddSimpleStr(xml, 'own:Mood', 'calm'), false);
    xmp.AddNsMapping('xmlns:own', 'http://example.org/own/');
    assert.ok(xmp.AddSimpleStr(xml, 'own:Mood', 'calm') && xmp.SaveAppFile(file));
    assert.deepStrictEqual(tagsOf(file, '-XMP:all'), {
      Subject: ['sea', 'a < b', 'Grüße'], Rating: 4, RawFileName: 'a.raw', DerivedFrom: { DocumentID: 'first' }, Mood: 'calm',
    });
    if (name.endsWith('.tif')) assert.ok(run('exiftool', ['-U', '-b', '-IFD0:ApplicationNotes', file]).includes('a.raw')); // where others look
    const { size } = fs.statSync(file);
    assert.ok(xmp.AddSimpleInt(xml, 'xmp:Rating', 5) && xmp.SaveAppFile(file));
    assert.strictEqual(fs.statSync(file).size, size);
  });

  test(`${name}: we read, change and remove what exiftool wrote, and the rest stays`, () => {
    const file = copyOf(name, '-XMP:Subject=one', '-XMP:Subject=two', '-XMP:Rating=3', '-XMP:City= Bonn ', '-XMP:DerivedFromDocumentID=secret', '-GPSAltitude=12');
    const rest = () => tagsOf(file, '-a', '-G1', '-b', '-EXIF:all', '-ImageSize');
    const [bytes, before] = [fs.readFileSync(file), rest()];
    const xmp = new tolvane.Xmp();
    assert.ok(xmp.LoadFromBuffer(bytes, ` ${name.slice(-3).toUpperCase()}`) && must(xmp, 'SaveToBuffer').equals(bytes));

    const xml = xmp.GetEmbedded(0);
    assert.deepStrictEqual([listOf(xmp.GetArray(xml, 'dc:subject')), xmp.GetSimpleInt(xml, 'xmp:Rating'), xmp.GetSimpleInt(xml, 'xmp:None')], [['one', 'two'], 3, -1]);
    assert.deepStrictEqual(listOf(xmp.GetStructPropNames(xml, 'xmpMM:DerivedFrom')), ['stRef:documentID']);
    assert.strictEqual(xmp.GetStructValue(xml, 'xmpMM:DerivedFrom', 'stRef:documentID'), 'secret');
    xmp.GetProperty(xml, 'xmp:Rating').Content = '1';
    assert.ok(xmp.RemoveArray(xml, 'dc:subject'));
    fs.writeFileSync(file, must(xmp, 'SaveToBuffer'));
    assert.deepStrictEqual(tagsOf(file, '-XMP:all'), { Rating: 1, City: ' Bonn ', DerivedFrom: { DocumentID: 'secret' } });
    assert.deepStrictEqual(rest(), before);

    assert.ok(xmp.RemoveAllEmbedded() && xmp.SaveAppFile(file) && xmp.NumEmbedded === 1);
    assert.ok(!fs.readFileSync(file).includes('secret') && loaded(file).NumEmbedded === 0);
    assert.deepStrictEqual(rest(), before);
  });
}

test('extended packets survive, and a packet that outgrows its segment is refused', () => {
  const long = 'long text '.repeat(9000).trim();
  const file = copyOf('grey.jpg', `-XMP-dc:Description<=${dir('long.txt', long)}`);
  const xmp = loaded(file);
  assert.ok(xmp.NumEmbedded === 1 && xmp.AddSimpleInt(xmp.GetEmbedded(0), 'xmp:Rating', 2) && xmp.SaveAppFile(file));
  assert.deepStrictEqual(tagsOf(file, '-Rating', '-Description'), { Rating: 2, Description: long });
  assert.strictEqual(xmp.RemoveArray(xmp.GetEmbedded(0), 'dc:description'), false); // it would still be there
  assert.ok(xmp.AddSimpleStr(xmp.GetEmbedded(0), 'xmp:Label', long) && !xmp.SaveAppFile(file));
  assert.match(xmp.LastErrorText, /64K maximum/);
  assert.ok(xmp.RemoveAllEmbedded() && xmp.SaveAppFile(file));
  assert.ok(!fs.readFileSync(file).includes('long text'));
});

test('a property is found in whichever description it stands, and wherever its prefix is declared', () => {
  const [dc, of] = ['xmlns:dc="http://purl.org/dc/elements/1.1/"', 'rdf:about="uuid:1"'];
  const format = (name, attributes = '') => `<dc:format${attributes}>${name}</dc:format>`;
  for (const [around, ...descriptions] of [
    ['', `${of} ${dc}/>`, `${of} ${dc}>${format('old')}</rdf:Description>`],
    [dc, `${of}>${format('old')}</rdf:Description>`],
    [dc, `${of} dc:format="old"/>`],
    ['', `${of}>${format('old', ` ${dc}`)}</rdf:Description>`],
    ['', `${of} ${dc} dc:format="old"/>`, `${of} ${dc}>${format('older')}</rdf:Description>`],
  ]) {
    const packet = `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#" ${around}>` +
      `${descriptions.map((text) => `<rdf:Description ${text}`).join('')}</rdf:RDF></x:xmpmeta>`;
    const file = copyOf('grey.jpg', `-XMP<=${dir('old.xmp', packet)}`);
    const xmp = loaded(file);
    const xml = xmp.GetEmbedded(0);
    assert.strictEqual(xmp.GetSimpleStr(xml, 'dc:format'), 'old', packet);
    assert.ok(xmp.AddSimpleStr(xml, 'dc:format', 'new') && xmp.AddSimpleInt(xml, 'xmp:Rating', 1) && xmp.SaveAppFile(file));
    if (!packet.includes('older')) assert.deepStrictEqual(tagsOf(file, '-XMP:Format', '-XMP:Rating'), { Format: 'new', Rating: 1 }, packet);
    assert.ok(xmp.RemoveSimple(xml, 'dc:format') && xmp.SaveAppFile(file));
    assert.deepStrictEqual(tagsOf(file, '-XMP:Format', '-XMP:Rating'), { Rating: 1 }, packet);
  }
});

test('the old prefix of a property means the same', () => {
  const packet = '<?xpacket begin=""?><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description rdf:about="" xmlns:xap="http://ns.adobe.com/xap/1.0/"' +
    ' xap:Rating="3"><xap:Label>red</xap:Label></rdf:Description></rdf:RDF><?xpacket end="w"?>';
  const xmp = loaded(copyOf('grey.jpg', `-XMP<=${dir('old.xmp', packet)}`));
  const xml = xmp.GetEmbedded(0);
  assert.deepStrictEqual([xmp.GetSimpleInt(xml, 'xmp:Rating'), xmp.GetSimpleStr(xml, 'xmp:Label')], [3, 'red']);
  assert.ok(xmp.AddSimpleInt(xml, 'xmp:Rating', 4) && xmp.RemoveSimple(xml, 'xmp:Label'));
  assert.match(xml.GetXml(), /<rdf:Description [^>]*xap:Rating="4"\/?>(?!.*(xmp:|red))/s);
});

test('a second image behind the first is still found', () => {
  const image = fs.readFileSync(dataFile('xmp/grey.jpg'));
  const words = (...values) => Buffer.from(Uint32Array.from(values).buffer).swap32();
  const indexSize = 8 + 2 + 12 + 4 + 32;
  const firstSize = image.length + 8 + indexSize;
  const index = Buffer.concat([Buffer.from('MM\0*'), words(8), Buffer.from([0, 1]), words(0xb0020007, 32, 26, 0),
    words(0x20030000, firstSize, 0, 0, 0x20002, image.length, firstSize - 10, 0)]);
  const file = dir('two.jpg', Buffer.concat([image.subarray(0, 2), Buffer.from([0xff, 0xe2, 0, indexSize + 6]), Buffer.from('MPF\0'), index, image.subarray(2), image]));
  const xmp = loaded(file);
  assert.ok(xmp.Append(xmp.NewXmp()) && xmp.SaveAppFile(file));
  assert.ok(run('exiftool', ['-b', '-MPImage2', file]).equals(image));
});

test('properties that stand as attributes, in a packet without x:xmpmeta', () => {
  const packet = '<?xpacket begin=""?><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description rdf:about=""' +
    ' xmlns:xmp="http://ns.adobe.com/xap/1.0/" xmp:Rating="3" xmp:Nickname="Jos&#xE9;"><xmp:Label>gr&#252;n &amp;#1;</xmp:Label></rdf:Description></rdf:RDF><?xpacket end="w"?>';
  const file = copyOf('grey.jpg', `-XMP<=${dir('old.xmp', packet)}`);
  const xmp = loaded(file);
  const xml = xmp.GetEmbedded(0);
  assert.deepStrictEqual(['Rating', 'Nickname', 'Label'].map((name) => xmp.GetSimpleStr(xml, `xmp:${name}`)), ['3', 'José', 'grün &#1;']);
  assert.ok(xmp.RemoveSimple(xml, 'xmp:Label') && xmp.SaveAppFile(file));
  assert.deepStrictEqual(tagsOf(file, '-XMP:all'), { Rating: 3, Nickname: 'José' });
});

test('structures whose members stand as attributes', () => {
  const packet = '<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description rdf:about=""' +
    ' xmlns:xmpMM="http://ns.adobe.com/xap/1.0/mm/" xmlns:stRef="http://ns.adobe.com/xap/1.0/sType/ResourceRef#">' +
    '<xmpMM:DerivedFrom stRef:documentID="first" stRef:instanceID="secret"/></rdf:Description></rdf:RDF></x:xmpmeta>';
  const file = copyOf('grey.jpg', `-XMP<=${dir('old.xmp', packet)}`);
  const xmp = loaded(file);
  const xml = xmp.GetEmbedded(0);
  const name = 'xmpMM:DerivedFrom';
  assert.deepStrictEqual(listOf(xmp.GetStructPropNames(xml, name)), ['stRef:documentID', 'stRef:instanceID']);
  assert.strictEqual(xmp.GetStructValue(xml, name, 'stRef:documentID'), 'first');
  assert.ok(xmp.AddStructProp(xml, name, 'stRef:documentID', 'second') && xmp.AddStructProp(xml, name, 'stRef:manager', 'Ann'));
  assert.ok(xmp.RemoveStructProp(xml, name, 'stRef:instanceID') && xmp.SaveAppFile(file));
  assert.deepStrictEqual(tagsOf(file, '-XMP:all'), { DerivedFrom: { DocumentID: 'second', Manager: 'Ann' } });
});

test('a malformed name of a property changes nothing', () => {
  const xmp = new tolvane.Xmp();
  const xml = xmp.NewXmp();
  assert.ok(xmp.AddSimpleStr(xml, 'dc:a', 'x'));
  const before = xml.GetXml();
  xmp.AddNsMapping('a b', 'urn:blank');
  for (const name of ['xmlns:dc', 'dc', 'dc:', 'dc:a b', 'dc:1st', 'dc:a:b', 'dc:a!', 'dc:a><b', 'a b:c']) {
    const added = [xmp.AddSimpleStr(xml, name, 'x'), xmp.AddArray(xml, 'bag', name, new tolvane.StringArray()),
      xmp.AddStructProp(xml, name, 'dc:a', 'x'), xmp.AddStructProp(xml, 'dc:a', name, 'x')];
    assert.deepStrictEqual([added, xml.GetXml()], [[false, false, false, false], before], name);
  }
  assert.match(xmp.LastErrorText, /invalidName: a b:c/);
});

test('a value that XML cannot hold changes nothing', () => {
  const xmp = new tolvane.Xmp();
  const xml = xmp.NewXmp();
  assert.ok(xmp.AddSimpleStr(xml, 'dc:a', 'tab\tand\r\nline'));
  const before = xml.GetXml();
  for (const value of ['a\x01', '\uffff']) {
    const values = new tolvane.StringArray();
    values.SplitAndAppend(`fine,${value}`, ',');
    xmp.AddNsMapping('own', value);
    const added = [xmp.AddSimpleStr(xml, 'dc:a', value), xmp.AddArray(xml, 'bag', 'dc:a', values),
      xmp.AddStructProp(xml, 'xmp:b', 'dc:a', value), xmp.AddSimpleStr(xml, 'own:a', 'x')];
    assert.deepStrictEqual([added, xml.GetXml()], [[false, false, false, false], before], value);
    assert.match(xmp.LastErrorText, /The text holds/);
  }
});

test('what is no picture is refused with a reason', () => {
  const tiff = fs.readFileSync(dataFile('xmp/two-pages.tif'));
  for (const [bytes, type, reason] of [[tiff, 'png', /Unrecognized file type/], [tiff, 'jpg', /does not begin as a JPEG/],
    [tiff.subarray(0, 100), 'tif', /Failed to read tag/], [Buffer.from('ffd8ffe1', 'hex'), 'jpg', /parse error 4/]]) {
    const xmp = new tolvane.Xmp();
    assert.strictEqual(xmp.LoadFromBuffer(bytes, type), false);
    assert.match(xmp.LastErrorText, reason);
    assert.strictEqual(xmp.SaveAppFile(dir('never')), false);
  }
  tiff.writeUInt32BE(24, tiff.length - 4); // the chain of directories comes back to its start
  assert.ok(new tolvane.Xmp().LoadFromBuffer(tiff, 'tiff'));
});
