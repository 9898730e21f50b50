'use strict';
// The values that fuzz/calls.js passes, as JavaScript: what the names of the class, the member and the argument suggest,
// or something odd.
const fs = require('node:fs');
const path = require('node:path');
const classes = require('../test/data/classes.json');

const root = path.join(__dirname, '..');
const files = ['fuzz/inputs', 'test/data'].flatMap((folder) =>
  fs.readdirSync(path.join(root, folder), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/classes\.json|make-|\.pl$/.test(entry.name))
    .map((entry) => path.relative(root, path.join(entry.path, entry.name)))).sort();

// The names of arguments, from the reference.
const names = {};
{
  let members;
  for (const line of fs.readFileSync(path.join(root, 'index.d.ts'), 'utf8').split('\n')) {
    const [, type] = /^(?:export|declare abstract) class (\w+)/.exec(line) || [];
    if (type) members = names[type] = {};
    const [, method, list] = /^  (\w+)\((.*)\): /.exec(line) || [];
    if (method) members[method] = list.split(', ').map((arg) => arg.split(/\??:/)[0]);
  }
}

// What the tests and examples pass: literals by the name of the member with the number of the argument, by that of the
// argument, and by that of the property.
const usual = {};
const nearby = {}; // all texts in the files that call a member, by its name: a list for each file
{
  const keep = (name, literal) => (usual[name] ||= new Set()).add(literal);
  const literal = /^(?:'(?:[^'\\\n]|\\.)*'|"(?:[^"\\\n]|\\.)*"|`(?:[^`\\$]|\\.)*`|-?\d[\d.]*)(?=\s*[,)}\];])/;
  for (const folder of ['test/js', 'test/peers', 'examples']) {
    for (const entry of fs.readdirSync(path.join(root, folder), { recursive: true })) {
      if (!/\.m?js$/.test(entry)) continue;
      const source = fs.readFileSync(path.join(root, folder, entry), 'utf8');
      for (const match of source.matchAll(/\.(\w+) = |\b([A-Z]\w+): /g)) {
        const [value] = literal.exec(source.slice(match.index + match[0].length, match.index + 500)) || [];
        if (value) keep(match[1] || match[2], value);
      }
      const all = source.match(/'(?:[^'\\\n]|\\.){1,60}'/g);
      for (const member of new Set(source.match(/\b[A-Z]\w+/g))) (nearby[member] ||= []).push(all);
      for (const match of source.matchAll(/(?:\.([A-Z]\w+)\(|must\(\w+, '(\w+)', )/g)) {
        const member = match[1] || match[2];
        let rest = source.slice(match.index + match[0].length, match.index + 5000);
        for (let i = 0; i < 9; i++) {
          const [value] = literal.exec(rest) || [];
          if (value) {
            keep(`${member}.${i}`, value);
            for (const members of Object.values(names)) if (members[member]?.[i]) keep(members[member][i], value);
          }
          // An argument that is more than a literal ends with its first comma or bracket, which is mostly right.
          const [step] = /^[^,)]*,\s*/.exec(value ? rest.slice(value.length) : rest) || [];
          if (!step) break;
          rest = rest.slice((value?.length || 0) + step.length);
        }
      }
    }
  }
  for (const name in usual) usual[name] = [...usual[name]];
}

const paths = ['', '.', '/tmp/new/a.txt', 'a.zip', 'b.xml', 'c', 'new/d/', 'files', 'files/*', '*', '/dev/null', '/tmp/files/../c', '~', "x'y\\z"];
const oddTexts = ["'x'.repeat(300)", "''", "' '", "'\\0'", "'a\\0b'", "'\\ud800'", "'\\udc00x'", "'\\ufeff'", "'%s%n%d'", "'ü€😀'", "'-1'", "'0'", "'99999999999999999999'", "'1e999'", "'\\r\\n.\\r\\n'", "'\\t'",
  "'a'.repeat(5000)", "'<a>'.repeat(3000)", "'['.repeat(20000)", "'(a'.repeat(9000)", "'é'.repeat(70000)", "'a,\"b\\r\\n'.repeat(100)", "'=?utf-8?B?4oKs?='", "'{\"a\":[1,{\"b\":null}]}'", "'<a b=\"c\">d<e/></a>'", "'true'", "'undefined'"];
const longTexts = ["'a'.repeat(1e6)", "'\\r\\n'.repeat(3e5)", "'<a b=\"c\">'.repeat(1e5)", "'<a>b</a>'.repeat(1e5)", "'{\"a\":['.repeat(1e5)", "'{\"a\":[1,2]},'.repeat(1e5)",
  "'a@b.c, '.repeat(1e5)", "'=?utf-8?Q?a?= '.repeat(6e4)", "'a: b\\r\\n'.repeat(1e5)", "'a=b&'.repeat(2e5)", "'/a'.repeat(3e5)", "'%41'.repeat(3e5)", "'&#65;'.repeat(2e5)", "'\"a\",'.repeat(2e5)", "'--x\\r\\n'.repeat(1e5)"];
const oddNumbers = [-1, -2, 2147483647, -2147483648, 4294967295, 65535, 65536, 255, 256, 'NaN', 'Infinity', 1.5];
const oddValues = ['null', 'undefined', '{}', '[]', 'Symbol.iterator', '1n', 'globalThis', '[[]]', 'new Proxy({}, {})', 'Object.create(Zip.prototype)'];

const words = (name) => name.toLowerCase().split(/[^a-z0-9]+/);
const quote = (text) => `'${text.replace(/[\\']/g, '\\$&')}'`;

module.exports = class Values {
  static files = files;
  constructor(seed, caller) {
    this.state = seed;
    this.caller = caller;
  }

  static data = (name) => fs.readFileSync(path.join(root, name));
  static isWait = (name) => /timeout|wait|Ms$|seconds|delay/i.test(name) && !/expire/i.test(name);

  static fresh = (c) => (c.properties.some((p) => Values.isWait(p.name)) ? `quick(new ${c.name}())` : `new ${c.name}()`);

  static nameOf(c, method, index) {
    for (const type of [c.name, 'LoggingObject', 'ReportingObject', 'TolvaneObject']) {
      if (names[type]?.[method]) return names[type][method][index] || '';
    }
    return '';
  }

  static writeFiles() {
    fs.mkdirSync('files');
    for (const file of files) fs.writeFileSync(`files/${file.replaceAll('/', '-')}`, Values.data(file));
  }

  random() { // mulberry32
    let t = (this.state += 0x6D2B79F5);
    t = Math.imul(t ^ (t >>> 15), t | 1);
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61);
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  }

  // A kept input that has to do with one of the names, or any.
  file(about) {
    const wanted = about.slice(0, 3).flatMap((name) => words(name.replace(/([a-z])([A-Z])/g, '$1 $2'))).filter((word) => word.length > 2);
    const fitting = files.filter((file) => words(file).some((word) => wanted.includes(word)));
    return this.caller.pick(fitting.length && this.caller.chance(0.8) ? fitting : files);
  }

  string(about) {
    const { caller } = this;
    if (caller.chance(0.1)) return caller.known('string') || caller.pick(oddTexts);
    if (caller.chance(0.1)) return caller.pick(caller.chance(0.1) ? longTexts : oddTexts);
    if (/path|file|dir|folder|root/i.test(about[2])) {
      return caller.chance(0.7) ? `'files/${this.file(about).replaceAll('/', '-')}'` : quote(caller.pick(paths));
    }
    if (caller.chance(0.2) && nearby[about[1]]) return caller.pick(caller.pick(nearby[about[1]]));
    return (caller.chance(0.7) && this.usual(about)) || `text('${this.file(about)}')`;
  }

  usual([, member, name, index]) {
    const { caller } = this;
    const literals = (caller.chance(0.7) && usual[`${member}.${index}`]) || usual[name];
    return literals && caller.pick(literals);
  }

  number(about) {
    const { caller } = this;
    const name = about[2];
    if (Values.isWait(name) || name === 'ms') return caller.pick([1, 20]);
    if (/factor/i.test(name)) return caller.pick([0, -1, 4, 5]); // each step doubles the work
    if (/rounds|iteration|bits|keylength/i.test(name)) return caller.pick([0, -1, 1, 4, 56, 128, 256, 512, 1024]);
    if (/random|nonce|entropy/i.test(about[1])) return caller.pick([0, 1, 100, 70000, -1]);
    if (/port/i.test(name)) return caller.pick([7, 21, 22, 25, 80, 110, 143, 443, 8443, 0, 65536, -1]);
    if (caller.chance(0.25)) return caller.pick(oddNumbers);
    return (caller.chance(0.3) && this.usual(about)) || caller.pick([0, 0, 1, 2, 3, 7, 10, 100]);
  }

  // A call that a function makes in the middle of another one.
  call() {
    const { caller } = this;
    const name = caller.known('object');
    return name ? caller.call(name).code : 'gc()';
  }

  make(kind, about) {
    const { caller } = this;
    if (caller.chance(0.01)) return caller.pick(oddValues);
    if (!caller.isCalm && caller.chance(0.01)) {
      return `sly(() => ${this.call()}, ${kind === 'string' ? this.string(about) : this.number(about)})`;
    }
    switch (kind) {
      case 'string': return this.string(about);
      case 'bool': return caller.pick(['true', 'false']);
      case 'int': case 'int64': case 'double': return this.number(about);
      case 'Buffer': return (caller.chance(0.3) && caller.known('Buffer')) || (caller.chance(0.1) ? caller.pick(['Buffer.alloc(0)', 'Buffer.alloc(70000)', 'new Uint16Array(3)', "Buffer.from('a')"]) : `data('${this.file(about)}')`);
      case 'Date': return `new Date(${caller.pick([0, 'NaN', 8.64e15, -1e12, 1e12])})`;
      case 'function?': return caller.pick(['undefined', 'done']);
      case 'function': return `busy(() => ${this.call()}, ${caller.chance(0.1)})`;
      default: return (caller.chance(0.85) && caller.known(kind)) || Values.fresh(classes.find((c) => c.name === (kind === 'object' ? 'BinData' : kind)));
    }
  }
};
