'use strict';
// Two trees for one mode of mirroring: files that the target lacks, has older, newer, or with another size, and one to skip.
const fs = require('node:fs');
const { run } = require('../../support');

module.exports = function plantTrees(dir, root, direction, folder) {
  const put = (side, name, text, time) => fs.utimesSync(dir(`${root}/${side}/${folder}/${name}`, text), time, time);
  put('from', 'missing', 'new', 1e9);
  put('from', 'skipped.tmp', 'new', 1e9);
  for (const [name, time, text] of [['newer', 9e8, 'old'], ['older', 11e8, 'old'], ['size', 1e9, 'longer']]) {
    put('from', name, 'new', 1e9);
    put(direction === 'Upload' ? 'seed' : 'to', name, text, time);
  }
  fs.mkdirSync(dir(`${root}/to`), { recursive: true });
  run('chmod', ['-R', 'a+rwX', dir(root)]);
};
