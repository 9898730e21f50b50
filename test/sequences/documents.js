'use strict';
// A JSON object, a table and an XML document that a script loads, edits, saves and loads again, in other charsets and
// after failures. JSON.parse and Python read what they write.
const { spawn } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const readline = require('node:readline');
const tolvane = require('../..');
const { literal } = require('./machine');

const texts = ['x', '', 'Grüße', '日本 😀', 'a,b;c', 'say "so"', "it's", 'two\nlines', ' blanks ', '<b>&amp;</b>', 'back\\slash', '\uFEFFmark', '-1.5', 'é', ' '];
const western = (text) => /^[\0-\xFF]*$/.test(text);

// Python's readers, in one process that answers line by line.
const reader = `
import csv, io, json, sys, xml.etree.ElementTree as tree
def element(e):
    return [e.tag, dict(e.attrib), e.text or '', [element(child) for child in e]]
for line in sys.stdin:
    kind, data, delimiter = json.loads(line)
    try:
        result = (list(csv.reader(io.StringIO(data, newline=''), delimiter=delimiter)) if kind == 'csv'
                  else element(tree.fromstring(bytes.fromhex(data))))
    except Exception as e:
        result = str(e)
    print(json.dumps(result), flush=True)
`;

// Steps that must succeed; those of one kind are told apart by their first word.
const doing = (make, options) => ({
  ...options,
  make(random, view) {
    const { text, then, fails } = make(random, view);
    return {
      text,
      then(seen, result) {
        const failed = result === false || result === null;
        if (result instanceof Error) seen.fault ??= 'thrown';
        else if (failed !== Boolean(fails)) seen.fault ??= failed ? 'failed' : 'not failed';
        if (!seen.fault) then?.(seen);
      },
    };
  },
});

// ---- JSON ----

const scalar = (random) => random.pick([...texts, 0, -7, 123456, true, false, null]);
const setJson = (where, value) =>
  value === null ? `j.UpdateNull(${literal(where)})`
    : `j.Update${{ string: 'String', number: 'Int', boolean: 'Bool' }[typeof value]}(${literal(where)}, ${literal(value)})`;
const someJson = (random) => ({ a: scalar(random), o: { x: scalar(random), [random.pick(texts.slice(2, 7))]: [scalar(random), {}] }, l: [scalar(random), [1, [2]]] });
const json = {
  'json: set a member': doing((random) => {
    const [name, value] = [random.pick(['a', 'b', 'c']), scalar(random)];
    return { text: setJson(name, value), then: (view) => { view.json[name] = value; } };
  }, { weight: 3 }),
  'json: set one further down': doing((random) => {
    const [name, value] = [random.pick(['x', 'y']), scalar(random)];
    return { text: setJson(`o.${name}`, value), then: (view) => { (view.json.o ??= {})[name] = value; } };
  }, { weight: 3 }),
  'json: set an element': doing((random, view) => {
    const [index, value] = [random.below((view.json.l?.length ?? 0) + 1), scalar(random)];
    return { text: setJson(`l[${index}]`, value), then: (seen) => { (seen.json.l ??= [])[index] = value; } };
  }, { weight: 3 }),
  'json: insert an element': doing((random, view) => {
    const [index, value] = [random.below(view.json.l.length + 1), random.pick(texts)];
    return { text: `j.ArrayOf('l').AddStringAt(${index}, ${literal(value)})`, then: (seen) => void seen.json.l.splice(index, 0, value) };
  }, { when: (view) => view.json.l }),
  'json: delete an element': doing((random, view) => {
    const index = random.below(view.json.l.length);
    return { text: `j.ArrayOf('l').DeleteAt(${index})`, then: (seen) => void seen.json.l.splice(index, 1) };
  }, { when: (view) => view.json.l?.length }),
  'json: delete a member': doing((random, view) => {
    const name = random.pick(Object.keys(view.json));
    return { text: `j.Delete(${literal(name)})`, then: (seen) => { delete seen.json[name]; } };
  }, { when: (view) => Object.keys(view.json).length }),
  'json: rename': doing((random, view) => {
    const name = random.pick(Object.keys(view.json));
    return {
      text: `j.Rename(${literal(name)}, 'new')`,
      then: (seen) => { seen.json = Object.fromEntries(Object.entries(seen.json).map(([key, value]) => [key === name ? 'new' : key, value])); },
    };
  }, { when: (view) => Object.keys(view.json).length && !('new' in view.json) }),
  'json: swap': doing((random, view) => {
    const count = Object.keys(view.json).length, [i, k] = [random.below(count), random.below(count)];
    return {
      text: `j.Swap(${i}, ${k})`,
      then(seen) {
        const names = Object.keys(seen.json);
        [names[i], names[k]] = [names[k], names[i]];
        seen.json = Object.fromEntries(names.map((name) => [name, seen.json[name]]));
      },
    };
  }, { when: (view) => Object.keys(view.json).length }),
  'json: keep a part': { make: () => ({ text: "kept.push(j.ObjectOf('o'), j.ArrayOf('l'))" }) },
  'json: load': doing((random) => {
    const value = someJson(random), text = JSON.stringify(value, null, random.pick([0, 2, '\t']));
    return { text: `j.Load(${literal(text)})`, then: (view) => { view.json = JSON.parse(text); } };
  }),
  'json: load what broke off': doing((random) => {
    const [text, value] = random.pick([['{"a":1,"b":2', { a: 1 }], ['{"a":1,"o":{"x":"é"', { a: 1, o: { x: 'é' } }], ['{"l":[1,2', { l: [1] }], ['{"a":1,"l":[', { a: 1, l: [] }], ['[1,2', {}], ['{', {}], ['["x', {}], ['<html><style>p{color:red}</style>502', {}]]);
    return { text: `j.Load(${literal(text)})`, fails: true, then: (view) => { view.json = structuredClone(value); } };
  }),
  'json: load no file': doing(() => ({ text: "j.LoadFile('/none/a.json')", fails: true })),
  'json: through a file': doing((random) => ({ text: `j.LoadFile(saved(j.Emit(), ${literal(random.pick(['utf8', 'utf16le', 'mark', 'unmarked']))}))` })),
  'json: through bytes': doing(() => ({ text: 'j.LoadBd(filled(new tolvane.BinData(), (bytes) => j.EmitBd(bytes)))' })),
  'json: through a builder': doing(() => ({ text: 'j.LoadSb(filled(new tolvane.StringBuilder(), (text) => j.EmitSb(text)))' })),
  'json: other lines': { make: (random) => ({ text: `j.EmitCompact = ${random.chance(0.5)}` }) },
};

// ---- Tables ----

const bare = (name) => name.replace(/^[ \r\n\t]+|[ \r\n\t]+$/g, '');
const withoutMark = (name) => name.replace(/^\uFEFF/, ''); // as the module takes names
const columnOf = (names, name) => names.findLastIndex((known) => bare(known) === bare(withoutMark(name)));
const setCell = (rows, row, column, text) => {
  while (rows.length <= row) rows.push([]);
  while (rows[row].length < column) rows[row].push('');
  rows[row][column] = text;
};
// Once a column has a name, the first line that is loaded has names.
const loaded = (view, rows) => Object.assign(view, { rows, names: view.names && (rows.shift() ?? []) });
const csv = {
  'csv: name a column': doing((random) => {
    const [column, name] = [random.below(4), random.pick(texts)];
    return {
      text: `c.SetColumnName(${column}, ${literal(name)})`,
      then(seen) {
        const names = [seen.names ?? []];
        setCell(names, 0, column, withoutMark(name));
        [seen.names] = names;
      },
    };
  }),
  'csv: set a cell by name': doing((random, view) => {
    const [row, name, text] = [random.below(view.rows.length + 1), random.pick(view.names), random.pick(texts)];
    const column = columnOf(view.names, name);
    return { text: `c.SetCellByName(${row}, ${literal(name)}, ${literal(text)})`, fails: column < 0, then: (seen) => column < 0 || setCell(seen.rows, row, column, text) };
  }, { weight: 2, when: (view) => view.names?.length }),
  'csv: set a cell': doing((random, view) => {
    const [row, column, text] = [random.below(view.rows.length + 1), random.below(4), random.pick(texts)];
    return {
      text: `c.SetCell(${row}, ${column}, ${literal(text)})`,
      then: (seen) => setCell(seen.rows, row, column, text),
    };
  }, { weight: 5 }),
  'csv: delete a row': doing((random, view) => {
    const row = random.below(view.rows.length);
    return { text: `c.DeleteRow(${row})`, then: (seen) => void seen.rows.splice(row, 1) };
  }, { when: (view) => view.rows.length }),
  'csv: delete a column': doing((random, view) => {
    const column = random.below(Math.min(...view.rows.map((row) => row.length)));
    return { text: `c.DeleteColumn(${column})`, then: (seen) => [...seen.rows, seen.names ?? []].forEach((row) => row.splice(column, 1)) };
  }, { when: (view) => view.rows.length && view.rows.every((row) => row.length > 1) }),
  'csv: load': doing((random) => {
    const rows = [1, 2, 3].map(() => ['first', random.pick(texts.slice(2)), random.pick(texts.slice(2))]);
    const text = rows.map((row) => row.map((cell) => `"${cell.replaceAll('"', '""')}"`).join(',')).join('\r\n');
    return { text: `(c.Delimiter = ',', c.LoadFromString(${literal(text)}))`, then: (view) => void loaded(view, structuredClone(rows)) };
  }),
  'csv: load what broke off': doing(() => ({
    text: `(c.Delimiter = ',', c.LoadFromString('a,b\\r\\n1,"Smi\\r\\n'))`, then: (view) => void loaded(view, [['a', 'b'], ['1', 'Smi\r\n']]) })),
  'csv: load no file': doing(() => ({ text: "c.LoadFile('/none/a.csv')", fails: true, then: (view) => void loaded(view, []) })),
  'csv: through a file': doing((random, view) => {
    const charset = random.pick(['utf-8', 'utf-16', ...([view.names ?? [], ...view.rows].flat().every(western) ? ['iso-8859-1'] : [])]);
    return { text: `c.SaveFile2(file, '${charset}') && c.LoadFile2(file, '${charset}')` };
  }, { when: (view) => view.rows.length && !(view.names ?? view.rows[0])[0]?.startsWith('\uFEFF') }),
  'csv: another delimiter': { when: (view) => !view.rows.length && !view.names, make: (random) => ({ text: `c.Delimiter = ${literal(random.pick([',', ';', '\t']))}` }) },
  'csv: other line ends': { make: (random) => ({ text: `c.Crlf = ${random.chance(0.5)}` }) },
};

// ---- XML ----

const element = (tag, text = '') => [tag, {}, text, []];
const tags = ['a', 'b', 'größe'];
const contents = texts.filter((text) => text.trim() === text); // loading trims
const hasChildren = (view) => view.xml[3].length > 0;
const isWestern = (view) => western(JSON.stringify(view.xml));
const xml = {
  'xml: add a child': doing((random) => {
    const [tag, text] = [random.pick(tags), random.pick(contents)];
    return { text: `x.NewChild2(${literal(tag)}, ${literal(text)})`, then: (view) => void view.xml[3].push(element(tag, text)) };
  }, { weight: 3 }),
  'xml: add one further down': doing((random, view) => {
    const [index, tag, text] = [random.below(view.xml[3].length), random.pick(tags), random.pick(contents)];
    return { text: `x.GetChild(${index}).NewChild2(${literal(tag)}, ${literal(text)})`, then: (seen) => void seen.xml[3][index][3].push(element(tag, text)) };
  }, { weight: 2, when: hasChildren }),
  'xml: set the content': doing((random, view) => {
    const [index, text] = [random.below(view.xml[3].length), random.pick(contents)];
    return { text: `x.GetChild(${index}).Content = ${literal(text)}`, then: (seen) => { seen.xml[3][index][2] = text.replace(/^\uFEFF/, ''); } };
  }, { when: (view) => hasChildren(view) }),
  'xml: set an attribute': doing((random, view) => {
    const [index, text] = [random.below(view.xml[3].length), random.pick(texts)];
    return { text: `x.GetChild(${index}).UpdateAttribute('n', ${literal(text)})`, then: (seen) => { seen.xml[3][index][1].n = text; } };
  }, { when: hasChildren }),
  'xml: remove a child': doing((random, view) => {
    const index = random.below(view.xml[3].length);
    return { text: `x.RemoveChildByIndex(${index})`, then: (seen) => void seen.xml[3].splice(index, 1) };
  }, { when: hasChildren }),
  'xml: move a child to the end': doing((random, view) => {
    const index = random.below(view.xml[3].length);
    return { text: `x.AddChildTree(x.GetChild(${index}))`, then: (seen) => void seen.xml[3].push(...seen.xml[3].splice(index, 1)) };
  }, { when: hasChildren }),
  'xml: move a child into another': doing((random, view) => {
    const from = random.below(view.xml[3].length), to = (from + 1) % view.xml[3].length;
    return {
      text: `x.GetChild(${to}).AddChildTree(x.GetChild(${from}))`,
      then(seen) {
        const target = seen.xml[3][to];
        target[3].push(...seen.xml[3].splice(from, 1));
      },
    };
  }, { when: (view) => view.xml[3].length > 1 }),
  'xml: take a child out and put it back': doing((random, view) => {
    const index = random.below(view.xml[3].length);
    return { text: `x.AddChildTree(x.ExtractChildByIndex(${index}))`, then: (seen) => void seen.xml[3].push(...seen.xml[3].splice(index, 1)) };
  }, { when: hasChildren }),
  'xml: swap': doing((random, view) => {
    const [i, k] = [0, 1].map(() => random.below(view.xml[3].length));
    return {
      text: `x.GetChild(${i}).SwapTree(x.GetChild(${k}))`,
      then({ xml: [, , , all] }) { [all[i], all[k]] = [all[k], all[i]]; },
    };
  }, { when: (view) => view.xml[3].length > 1 }),
  'xml: keep a part': { make: () => ({ text: 'kept.push(x.FirstChild(), x.LastChild())' }) },
  'xml: load': doing((random) => {
    const text = random.pick(texts.slice(2, 4));
    return {
      text: `x.LoadXml(${literal(`<?xml version="1.0"?><r n="1"><!-- note --><a>${text}</a><b><a/></b></r>`)})`,
      then: (view) => { view.xml = ['r', { n: '1' }, '', [element('a', text), ['b', {}, '', [element('a')]]]]; },
    };
  }),
  'xml: load what broke off': doing(() => ({
    text: "x.LoadXml('<r><a>é</a><b>')", fails: true, then: (view) => { view.xml = ['r', {}, '', [element('a', 'é'), element('b')]]; } })),
  'xml: load no file': doing(() => ({ text: "x.LoadXmlFile('/none/a.xml')", fails: true })),
  'xml: through a file': doing((random, view) => {
    const charset = random.pick(['utf-8', 'utf-16', ...(isWestern(view) ? ['iso-8859-1', 'windows-1252'] : [])]);
    return { text: `(x.Encoding = '${charset}', x.SaveXml(file) && x.LoadXmlFile(file))` };
  }, { weight: 2 }),
  'xml: through bytes': doing(() => ({ text: 'x.LoadBd(filled(new tolvane.BinData(), (bytes) => x.GetXmlBd(bytes)), true)' })),
  'xml: through a builder': doing(() => ({ text: 'x.LoadSb(filled(new tolvane.StringBuilder(), (text) => x.GetXmlSb(text)), true)' })),
  'xml: other forms': { make: (random) => ({ text: `x.${random.pick(['EmitCompact', 'EmitBom', 'EmitXmlDecl'])} = ${random.chance(0.5)}` }) },
};

const same = (a, b) => JSON.stringify(a) === JSON.stringify(b);
// Blanks between elements are no content, and line ends in attributes are blanks for every reader.
const content = ([tag, attributes, text, children]) => [tag, attributes, children.length ? text.trim() : text, children.map(content)];

// What differs, if anything does.
const judges = {
  json({ j }, { json: expected }) {
    if (j.Size !== Object.keys(expected).length) return 'members';
    try {
      return same(JSON.parse(j.Emit()), expected) ? '' : 'json';
    } catch {
      return 'no json';
    }
  },
  async csv({ c }, { rows, names }, read) {
    if (names && !names.every((name, i) => c.GetColumnName(i) === name && c.GetIndex(name) === columnOf(names, name))) return 'names';
    if (c.NumRows !== rows.length) return 'rows';
    if (!rows.every((row, i) => row.every((cell, k) => c.GetCell(i, k) === cell))) return 'cells';
    return same(await read('csv', c.SaveToString(), c.Delimiter), names ? [names, ...rows] : rows) ? '' : 'csv';
  },
  async xml({ x }, { xml: expected }, read) {
    const bytes = new tolvane.BinData();
    x.GetXmlBd(bytes);
    const found = await read('xml', bytes.GetEncoded('hex'), '');
    return Array.isArray(found) && same(content(found), content(expected)) ? '' : 'xml';
  },
};

module.exports = {
  longest: 14,
  steps: { ...json, ...csv, ...xml },
  async open() {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'));
    const python = spawn('python3', ['-c', reader], { stdio: ['pipe', 'pipe', 'inherit'] });
    const answers = readline.createInterface({ input: python.stdout })[Symbol.asyncIterator]();
    return {
      file: path.join(folder, 'file'),
      async read(...question) {
        python.stdin.write(`${JSON.stringify(question)}\n`);
        return JSON.parse((await answers.next()).value);
      },
      close() {
        python.stdin.end();
        fs.rmSync(folder, { recursive: true });
      },
    };
  },
  async begin({ file }) {
    const x = new tolvane.Xml();
    x.Tag = 'r';
    const c = Object.assign(new tolvane.Csv(), { Delimiter: ',' });
    return {
      names: {
        j: new tolvane.JsonObject(), c, x, tolvane, file, kept: [],
        filled: (target, fill) => (fill(target), target),
        saved(text, form) {
          const isWide = form === 'utf16le' || form === 'unmarked', isMarked = form === 'utf16le' || form === 'mark';
          fs.writeFileSync(file, isMarked ? `\uFEFF${text}` : text, isWide ? 'utf16le' : 'utf8');
          return file;
        },
      },
      view: { json: {}, rows: [], xml: element('r') },
    };
  },
  async judge({ names, view, steps }, { read }) {
    if (view.fault) return [view.fault];
    for (const kind of new Set(steps.map((step) => step.name.split(':')[0]))) {
      const field = await judges[kind](names, view, read);
      if (field) return [field];
    }
    return [];
  },
};
