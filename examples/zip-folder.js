'use strict';
// Packs a folder into a Zip archive under AES-256:  node zip-folder.js FOLDER ARCHIVE.zip PASSWORD
const { Zip } = require('tolvane');
const [folder, archive, password] = process.argv.slice(2);

const zip = new Zip();
zip.NewZip(archive);
Object.assign(zip, { Encryption: 4, EncryptKeyLength: 256, EncryptPassword: password });
if (!zip.AppendFiles(`${folder}/*`, true) || !zip.WriteZip()) throw new Error(zip.LastErrorText);
for (let entry = zip.FirstEntry(); entry; entry = entry.NextEntry()) console.log(entry.FileName, entry.UncompressedLength);
