'use strict';
// Web archives as Python and a browser read them.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const zlib = require('node:zlib');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const red = Buffer.from('R0lGODlhAQABAIAAAP8AAAAAACH5BAAAAAAALAAAAAABAAEAAAICRAEAOw==', 'base64');
const archive = dir('a.mht');
fs.writeFileSync(dir('ä b.gif'), red);
const page = dir('page.html', '<meta charset=utf-8><title>Grüße</title><body style="margin:0"><img src="ä b.gif" width=90 height=90>');
must(Object.assign(new tolvane.Mht(), { UseCids: true }), 'GetAndSaveMHT', page, archive);

test('Python finds the page and the picture', () => {
  const script = `import email, email.policy, sys
m = email.message_from_binary_file(open(sys.argv[1], 'rb'), policy=email.policy.default)
print([(p.get_content_type(), p.get_filename(), p.defects) for p in m.walk()], 'Grüße' in m.get_payload(0).get_content())`;
  assert.strictEqual(run('python3', ['-X', 'utf8', '-c', script, archive]).toString().trim(),
    "[('multipart/related', None, []), ('text/html', None, []), ('image/gif', 'ä b.gif', [])] True");
});

let hasBrowser = true;
try {
  run('chromium', ['--version']);
} catch {
  hasBrowser = false;
}
test('Chromium shows the picture', { skip: !hasBrowser && 'there is no chromium' }, () => {
  const shot = dir('shot.png');
  run('chromium', ['--headless', '--no-sandbox', '--window-size=100,100', `--screenshot=${shot}`, `file://${archive}`]);
  const png = fs.readFileSync(shot);
  const chunk = png.indexOf('IDAT');
  const firstRow = zlib.inflateSync(png.subarray(chunk + 4, chunk + 4 + png.readUInt32BE(chunk - 4)), { finishFlush: zlib.constants.Z_SYNC_FLUSH });
  assert.deepStrictEqual([...firstRow.subarray(1, 4)], [255, 0, 0]);
});
