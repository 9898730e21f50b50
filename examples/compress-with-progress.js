'use strict';
// Compresses a file on another thread while a progress bar runs:  node compress-with-progress.js FILE
const { Gzip } = require('tolvane');
const file = process.argv[2];

const task = new Gzip().CompressFileAsync(file, `${file}.gz`);
const draw = () => process.stdout.write(`\r[${'#'.repeat(task.PercentDone / 2).padEnd(50)}] ${task.PercentDone} %`);
const timer = setInterval(draw, 50);

task.Run(() => {
  clearInterval(timer);
  if (!task.GetResultBool()) throw new Error(task.ResultErrorText);
  draw();
  console.log(`\nwrote ${file}.gz`);
});
