'use strict';
// Converts the old text files of a folder to UTF-8:  node folder-to-utf8.js FOLDER windows-1252
const { Charset, DirTree } = require('tolvane');
const [folder, oldCharset] = process.argv.slice(2);

const charset = new Charset();
charset.FromCharset = oldCharset;
charset.ToCharset = 'utf-8';

const tree = new DirTree();
tree.BaseDir = folder;
if (!tree.BeginIterate()) throw new Error(tree.LastErrorText);
for (; !tree.DoneIterating; tree.AdvancePosition()) {
  if (!tree.FullPath.endsWith('.txt') || charset.VerifyFile('utf-8', tree.FullPath)) continue;
  if (!charset.ConvertFileNoPreamble(tree.FullPath, tree.FullPath)) throw new Error(charset.LastErrorText);
  console.log('converted', tree.RelativePath);
}
