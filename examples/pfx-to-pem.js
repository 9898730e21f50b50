'use strict';
// Prints the key and the certificates of a PFX file as PEM:  node pfx-to-pem.js KEY.pfx PASSWORD
const { Pfx } = require('tolvane');

const pfx = new Pfx();
if (!pfx.LoadPfxFile(process.argv[2], process.argv[3])) throw new Error(pfx.LastErrorText);
process.stdout.write(pfx.ToPem());
