// The classes that the headers under src/ define, for the tools that write tables and references from them.
'use strict';
const fs = require('node:fs');
const path = require('node:path');

const src = path.join(__dirname, '../src');
const defined = {};
for (const file of fs.readdirSync(src, { recursive: true }).filter((f) => f.endsWith('.h')).sort()) {
  const text = fs.readFileSync(path.join(src, file), 'utf8');
  for (const [, about, cls, bases, body] of text.matchAll(/((?:^\/\/\/[^\n]*\n)*)^class (\w+)(?: final)?(?: : ([^{;]*))? \{\n(.*?)^\};/gms)) {
    defined[cls] = { file, about, body, bases: (bases || '').match(/\w+/g) || [] };
  }
}
const definition = (cls) => defined[cls] || { file: `... defines ${cls}`, about: '', body: '', bases: [] };
const has = (cls, name) =>
  new RegExp(`\\b${name}\\(`).test(definition(cls).body) || definition(cls).bases.some((base) => has(base, name));

// The text of the /// comments that stand right above something. Each item of a list has a line of its own.
const sentence = (comment) => comment.replace(/^ *\/\/\/ ?/gm, '').trim().replace(/\s*\n(?!- )\s*/g, ' ');

// All declarations of a function, those of the class itself before those of its bases: sentence and parameters.
function declarations(cls, name) {
  const { body, bases } = definition(cls);
  const pattern = new RegExp(`((?:^  ///.*\\n)*)^  (?! |//)[^;{}()]*?\\b${name}\\(([^)]*)\\)`, 'gm');
  const own = [...body.matchAll(pattern)].map(([, comment, parameters]) => ({
    about: sentence(comment),
    parameters: parameters.split(/,\s*/).filter(Boolean).map((p) => {
      const [, type, name = ''] = p.trim().match(/^(.*?[\s*&])(\w+)?(?: = .*)?$/s) || [0, p.trim()];
      return { type: type.replace(/^const |[&*\s]/g, ''), name };
    }),
  }));
  return [...own, ...bases.flatMap((base) => declarations(base, name))];
}

module.exports = { src, definition, has, sentence, declarations };
