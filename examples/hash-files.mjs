// Hashes files side by side on other threads, with promises, as sha256sum would:  node hash-files.mjs FILE ...
import { Crypt2 } from 'tolvane';

// Any task as a promise.
const finished = (task) =>
  new Promise((resolve, reject) => task.Run(() => (task.TaskSuccess ? resolve(task) : reject(new Error(task.ResultErrorText)))));

async function sha256(file) {
  const crypt = Object.assign(new Crypt2(), { HashAlgorithm: 'sha256', EncodingMode: 'hexlower' }); // one object, one call at a time
  const task = await finished(crypt.HashFileENCAsync(file));
  return `${task.GetResultString()}  ${file}`;
}

console.log((await Promise.all(process.argv.slice(2).map(sha256))).join('\n'));
