'use strict';
// Private keys and certificates that are renewed, and go from one kind of store to the next. At the end openssl says what
// is in the store: every key and every certificate that came in.
const { createPrivateKey, createPublicKey, X509Certificate } = require('node:crypto');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { isDeepStrictEqual } = require('node:util');
const tolvane = require('../..');
const { literal } = require('./machine');

// A small authority with an old and a renewed certificate for Ann, one for Bob on a curve, and one that signs itself.
function people(folder) {
  const openssl = (...args) => execFileSync('openssl', args, { cwd: folder, stdio: 'pipe' });
  const make = (name, kind, issuer, days) => {
    if (!fs.existsSync(`${folder}/${name}.key`)) openssl('genpkey', ...kind, '-out', `${name}.key`);
    openssl('req', '-new', '-key', `${name}.key`, '-subj', `/CN=${name}`, '-out', 'csr');
    const by = issuer ? ['-CA', `${issuer}.crt`, '-CAkey', `${issuer}.key`, '-CAcreateserial'] : ['-signkey', `${name}.key`];
    openssl('x509', '-req', '-in', 'csr', ...by, '-days', days, '-out', `${name}.crt`);
    return fs.readFileSync(`${folder}/${name}.crt`, 'utf8');
  };
  const rsa = ['-algorithm', 'RSA', '-pkeyopt', 'rsa_keygen_bits:2048'];
  const curve = ['-algorithm', 'EC', '-pkeyopt', 'ec_paramgen_curve:P-256'];
  const root = make('root', rsa, '', '3000');
  const old = make('ann', rsa, 'root', '1');
  const renewed = make('ann', rsa, 'root', '900');
  const bob = make('bob', curve, 'root', '900');
  const self = make('self', curve, '', '900');
  const key = (name) => fs.readFileSync(`${folder}/${name}.key`, 'utf8');
  return {
    ann: key('ann') + renewed + root, 'ann, renewed': key('ann') + old + renewed + root, bob: key('bob') + bob + root, self: key('self') + self,
  };
}

// Keys and certificates of a PEM text, each once.
function contents(pem) {
  const items = pem.match(/-----BEGIN [^-]+-----[^-]+-----END [^-]+-----/g) || [];
  const spki = (key) => key.export({ type: 'spki', format: 'der' }).toString('base64').slice(-24);
  return [...new Set(items.map((item) => (/CERTIFICATE/.test(item)
    ? `certificate ${new X509Certificate(item).fingerprint.slice(0, 11)}`
    : `key ${spki(createPublicKey(createPrivateKey(item)))}`)))].sort();
}

const change = (text) => ({ make: () => ({ text }) });
const only = (kind, row) => ({ ...row, when: (view) => view.kind === kind && view.items.length > 0 });
const to = (kind, text) => ({ make: () => ({ text, then: (view) => { view.kind = kind; } }) });

const steps = {
  'load somebody': {
    weight: 2,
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
    when: (view) => view.kind === 'pem' && view.items.length > 0,
    make: (random) => {
      const name = random.pick(Object.keys(module.exports.pems));
      return {
        text: `add(${literal(name)})`,
        then: (view) => { view.items = [...new Set([...view.items, ...contents(module.exports.pems[name])])].sort(); },
      };
    },
  },
  'PEM to PFX': only('pem', to('pfx', 'use(s.ToPfx())')),
  'PEM to Java': only('pem', to('jks', "use(s.ToJks('me', 'pw'))")),
  'PFX to PEM': only('pfx', to('pem', "use(open(new N.Pem(), 'LoadPem', s.ToPem(), ''))")),
  'PFX to Java': only('pfx', to('jks', "use(s.ToJavaKeyStore('me', 'pw'))")),
  'Java to PFX': only('jks', to('pfx', "use(s.ToPfx('pw'))")),
  'Java to PEM': only('jks', to('pem', "use(s.ToPem('pw'))")),
  'save a PEM': only('pem', change("use(open(new N.Pem(), 'LoadPem', s.ToPemEx(false, false, false, false, 'aes256', 'pw'), 'pw'))")),
  'save a PFX': only('pfx', change("use(open(new N.Pfx(), 'LoadPfxBytes', s.ToBinary('pw2'), 'pw2'))")),
  'save for Java': only('jks', change("use(open(new N.JavaKeyStore(), 'LoadBinary', 'pw', s.ToBinary('pw')))")),
};

module.exports = {
  steps,
  pems: {},
  async open() {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'));
    Object.assign(module.exports.pems, people(folder));
    return { folder, close: () => fs.rmSync(folder, { recursive: true }) };
  },
  async begin() {
    const names = {
      N: tolvane, s: new tolvane.Pem(),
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
    return { names, view: { kind: 'pem', items: [] } };
  },
  async judge({ names: { s }, view }, { folder }) {
    if (view.items.length === 0) return [];
    if (!s) return [`no ${view.kind}`];
    let pem;
    if (view.kind === 'pfx') {
      fs.writeFileSync(`${folder}/p.pfx`, s.ToBinary('pw'));
      pem = execFileSync('openssl', ['pkcs12', '-in', `${folder}/p.pfx`, '-passin', 'pass:pw', '-nodes'], { stdio: 'pipe' }).toString();
    } else {
      pem = (view.kind === 'jks' ? s.ToPem('pw') : s)?.ToPem() ?? '';
    }
    return isDeepStrictEqual(contents(pem), view.items) ? [] : [`what is in the ${view.kind}`];
  },
};
