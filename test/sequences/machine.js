'use strict';
// Random sequences of ordinary steps on one object, compared with programs that begin afresh each time. For
// tools/sequences, and for the tests. What is right alone often fails here: after a failure, a redirect, an edit.
//
// A subject (http.js, mail.js …) is a table of steps, and says how to look at what they have done:
//
//   module.exports = {
//     open: async () => world,                       // peers and other programs, once for all sequences
//     begin: async (world) => ({ names, view }),     // a new object: what the steps see by name, and what is expected
//     steps: {
//       'set the subject': {
//         weight: 2,                                 // how often it comes; 1 when it is not said
//         when: (view) => !view.isSigned,            // whether it makes sense now
//         make: (random, view) => {                  // its text, which is what runs, and what it changes
//           const subject = random.pick(texts);
//           return { text: `e.Subject = ${literal(subject)}`, then: (view, result) => { view.subject = subject; } };
//         },
//       },
//     },
//     judge: async (trial, world) => ['subject'],    // after the last step: the fields that differ, [] if none does
//     longest: 16,                                   // the most steps of a sequence; 8 when it is not said
//   };
//
// `trial` has the names, the view, the steps that ran, and their results. A fault is known by the names of its steps and
// the first field that differs, so each is told once, shortened to the steps that it needs.
//
// What is meant so is a condition on the step (`when`), never a filter on the findings.
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

class Random {
  constructor(seed) { this.state = seed >>> 0; }
  next() { // mulberry32
    let t = this.state = (this.state + 0x6D2B79F5) >>> 0;
    t = Math.imul(t ^ t >>> 15, t | 1);
    t ^= t + Math.imul(t ^ t >>> 7, t | 61);
    return ((t ^ t >>> 14) >>> 0) / 2 ** 32;
  }
  below(n) { return Math.floor(this.next() * n); }
  pick(list) { return list[this.below(list.length)]; }
  chance(part) { return this.next() < part; }
}

// A value as JavaScript.
function literal(value) {
  if (Buffer.isBuffer(value)) return `Buffer.from('${value.toString('base64')}', 'base64')`;
  return JSON.stringify(value);
}

// Runs the text of a step. What it throws is its result.
function evaluate(text, names) {
  try {
    return new Function(...Object.keys(names), `return (${text})`)(...Object.values(names));
  } catch (error) {
    return error;
  }
}

// Runs steps on a new object. Null when one of them makes no sense without those that were left out.
async function play(subject, world, steps) {
  const trial = { ...await subject.begin(world), steps, results: [] };
  try {
    for (const step of steps) {
      if (step.row.when && !step.row.when(trial.view)) return null;
      const result = await evaluate(step.text, trial.names);
      trial.results.push(result);
      step.then?.(trial.view, result);
    }
    return await subject.judge(trial, world);
  } finally {
    await trial.end?.();
  }
}

// Makes up a sequence. Each step is chosen for the view that those before it are expected to leave.
async function invent(subject, world, random) {
  const names = Object.keys(subject.steps).flatMap((name) => Array(subject.steps[name].weight ?? 1).fill(name));
  const trial = await subject.begin(world);
  const steps = [];
  for (let n = 1 + random.below(subject.longest ?? 8); n > 0; --n) {
    const name = random.pick(names);
    const row = subject.steps[name];
    if (row.when && !row.when(trial.view)) continue;
    const step = { name, row, ...row.make(random, trial.view) };
    step.then?.(trial.view, await evaluate(step.text, trial.names));
    steps.push(step);
  }
  await trial.end?.();
  return steps;
}

// Leaves out what the fault does not need.
async function shorten(subject, world, steps, field) {
  for (let i = steps.length - 1; i >= 0; --i) {
    const fewer = steps.toSpliced?.(i, 1) ?? steps.filter((_, k) => k !== i);
    if (fewer.length && (await play(subject, world, fewer))?.[0] === field) steps = fewer;
  }
  return steps;
}

// Looks for faults until `enough(number of sequences)`. Each new one is told as { seed, field, steps }.
async function search(subject, seed, enough, tell) {
  const world = await subject.open();
  const known = new Set();
  try {
    for (let n = 0; !enough(n); ++n) {
      const steps = await invent(subject, world, new Random(seed + n));
      const [field] = (steps.length && await play(subject, world, steps)) || [];
      if (!field) continue;
      const short = await shorten(subject, world, steps, field);
      const fault = [field, ...short.map((step) => step.name).sort()].join(' + ');
      if (known.has(fault)) continue;
      known.add(fault);
      tell({ seed: seed + n, field, steps: short.map((step) => step.text) });
    }
  } finally {
    await world.close?.();
  }
  return known.size;
}

// The world of a subject that needs nothing but a folder.
async function openFolder() {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'));
  return { folder, close: () => fs.rmSync(folder, { recursive: true }) };
}

module.exports = { Random, literal, evaluate, openFolder, play, search };
