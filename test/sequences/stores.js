'use strict';
// Keys and certificates that are renewed, and go from one kind of store to the next. At the end openssl and Java say what
// is in the store: every key and every certificate that came in.
const { createPrivateKey, createPublicKey, X509Certificate } = require('node:crypto');
const { execFileSync, spawn } = require('node:child_process');
const { once } = require('node:events');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const readline = require('node:readline');
const { isDeepStrictEqual } = require('node:util');
const tolvane = require('../..');
const { literal } = require('./machine');

// A small authority with an old and a renewed certificate for Ann, one for Bob on a curve, one for a server that has the
// key of the authority, and one that signs itself.
function people(folder) {
  const openssl = (...args) => execFileSync('openssl', args, { cwd: folder, stdio: 'pipe' });
  const make = (name, kind, issuer, days) => {
    if (!fs.existsSync(`${folder}/${name}.key`)) openssl('genpkey', ...kind, '-out', `${name}.key`);
    openssl('req', '-new', '-key', `${name}.key`, '-subj', `/CN=${name}`, '-out', 'csr');
    const by = issuer ? ['-CA', `${issuer}.crt`, '-CAkey', `${issuer}.key`, '-CAcreateserial'] : ['-signkey', `${name}.key`];
    openssl('x509', '-req', '-in', 'csr', '-extfile', 'extensions', ...by, '-days', days, '-out', `${name}.crt`);
    return fs.readFileSync(`${folder}/${name}.crt`, 'utf8');
  };
  const rsa = ['-algorithm', 'RSA', '-pkeyopt', 'rsa_keygen_bits:2048'];
  const curve = ['-algorithm', 'EC', '-pkeyopt', 'ec_paramgen_curve:P-256'];
  fs.writeFileSync(`${folder}/extensions`, 'subjectKeyIdentifier=hash\nauthorityKeyIdentifier=keyid\n');
  const root = make('root', rsa, '', '3000');
  const old = make('ann', rsa, 'root', '1');
  const renewed = make('ann', rsa, 'root', '900');
  const bob = make('bob', curve, 'root', '900');
  fs.copyFileSync(`${folder}/root.key`, `${folder}/server.key`);
  const server = make('server', rsa, 'root', '900');
  const self = make('self', curve, '', '900');
  const key = (name) => fs.readFileSync(`${folder}/${name}.key`, 'utf8');
  return {
    ann: key('ann') + renewed + root, 'ann, renewed': key('ann') + old + renewed + root, bob: key('bob') + bob + root,
    server: key('server') + server, self: key('self') + self,
  };
}

const end = (bytes) => bytes.toString('base64').slice(-24);
const unique = (items) => [...new Set(items)].sort();

// Keys and certificates of a PEM text, each once.
function contents(pem) {
  const items = pem.match(/-----BEGIN [^-]+-----[^-]+-----END [^-]+-----/g) || [];
  return unique(items.map((item) => (/CERTIFICATE/.test(item)
    ? `certificate ${end(new X509Certificate(item).raw)}`
    : `key ${end(createPublicKey(createPrivateKey(item)).export({ type: 'spki', format: 'der' }))}`)));
}

const change = (text) => ({ make: () => ({ text }) });
const only = (kind, row) => ({ weight: 2, ...row, when: (view) => view.kind === kind });
const to = (kind, text) => ({ make: () => ({ text, then: (view) => {
  view.kind = kind;
  if (kind === 'pem') view.items = view.items.filter((item) => !item.startsWith('secret')); // there is no form for them
} }) });
const adds = (text, items) => ({ make: (random) => {
  const value = random.below(100);
  return { text: text(value), then: (view) => { view.items = unique([...view.items, ...items(value)]); } };
} });
const secret = (number) => Buffer.alloc(16, number);

const steps = {
  'load somebody': {
    make: (random, view) => {
      const name = random.pick(Object.keys(module.exports.pems));
      return {
        text: `load(${literal(name)})`,
        then: (now) => Object.assign(now, { kind: 'pem', items: contents(module.exports.pems[name]) }),
      };
    },
  },
  'add somebody': {
    weight: 2,
    when: (view) => view.kind === 'pem',
    make: (random) => {
      const name = random.pick(Object.keys(module.exports.pems));
      return {
        text: `add(${literal(name)})`,
        then: (view) => { view.items = unique([...view.items, ...contents(module.exports.pems[name])]); },
      };
    },
  },
  'PEM to PFX': only('pem', to('pfx', 'use(s.ToPfx())')),
  'PEM to Java': only('pem', to('jks', "use(s.ToJks('me', 'pw'))")),
  'PFX to PEM': only('pfx', to('pem', "use(open(new N.Pem(), 'LoadPem', s.ToPem(), ''))")),
  'PFX to PEM with its names': only('pfx', to('pem', "use(open(new N.Pem(), 'LoadPem', s.ToPemEx(true, false, false, false, '', ''), ''))")),
  'PFX to Java': only('pfx', to('jks', "use(s.ToJavaKeyStore('me', 'pw'))")),
  'Java to PFX': only('jks', to('pfx', "use(s.ToPfx('pw'))")),
  'Java to PEM': only('jks', to('pem', "use(s.ToPem('pw'))")),
  'add a secret key': only('jks', adds((number) => `s.AddSecretKey('${secret(number).toString('hex')}', 'hex', 'AES', 'secret ${number}', 'pw')`,
    (number) => [`secret ${end(secret(number))}`])),
  'trust the authority': { // one that has issued none of the certificates would not get from PEM to Java
    ...change("s.AddTrustedCert(root, 'Root')"),
    when: (view) => view.kind === 'jks' && view.items.includes(module.exports.root[0]),
  },
  'save a PEM': only('pem', change("use(open(new N.Pem(), 'LoadPem', s.ToPemEx(false, false, false, false, 'aes256', 'pw'), 'pw'))")),
  'save a PFX': only('pfx', change("use(open(new N.Pfx(), 'LoadPfxBytes', s.ToBinary('pw2'), 'pw2'))")),
  'save for Java': only('jks', change("use(open(new N.JavaKeyStore(), 'LoadBinary', 'pw', s.ToBinary('pw')))")),
};

module.exports = {
  steps,
  longest: 30, // most steps fit one kind of store only, and are passed over for the others
  pems: {},
  root: [],
  async open() {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'));
    Object.assign(module.exports.pems, people(folder));
    const rootPem = fs.readFileSync(`${folder}/root.crt`, 'utf8');
    module.exports.root = contents(rootPem);
    const java = spawn('java', [path.join(__dirname, 'KeyStores.java')], { stdio: ['pipe', 'pipe', 'inherit'] });
    const answers = readline.createInterface({ input: java.stdout });
    const ask = async (type, file) => {
      java.stdin.write(`${type} ${file}\n`);
      return (await once(answers, 'line'))[0].split(',');
    };
    return { folder, rootPem, ask, close: () => (java.kill(), fs.rmSync(folder, { recursive: true })) };
  },
  async begin({ rootPem }) {
    const names = {
      N: tolvane, s: new tolvane.Pem(), root: new tolvane.Cert(),
      use: (store) => { names.s = store; },
      open: (store, method, ...args) => (store[method](...args) ? store : null),
      load(name) {
        names.s = new tolvane.Pem();
        return names.s.LoadPem(module.exports.pems[name], '');
      },
      add(name) {
        names.s.AppendMode = true;
        return names.s.LoadPem(module.exports.pems[name], '');
      },
    };
    names.root.LoadPem(rootPem);
    names.load('ann');
    return { names, view: { kind: 'pem', items: contents(module.exports.pems.ann) } };
  },
  async judge({ names: { s }, view }, { folder, ask }) {
    if (!s) return [`no ${view.kind}`];
    const file = `${folder}/store`;
    let items;
    if (view.kind === 'pem') {
      items = contents(s.ToPem() ?? '');
    } else {
      fs.writeFileSync(file, s.ToBinary('pw'));
      const java = await ask(view.kind === 'jks' ? 'JCEKS' : 'PKCS12', file);
      const pem = view.kind === 'jks' ? ''
        : execFileSync('openssl', ['pkcs12', '-in', file, '-passin', 'pass:pw', '-nodes'], { stdio: 'pipe' }).toString();
      items = unique([...java, ...contents(pem)]);
    }
    return isDeepStrictEqual(items, view.items) ? [] : [`what is in the ${view.kind}`];
  },
};
