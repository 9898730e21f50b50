'use strict';
// Prints the first table of a web page as CSV:  node table-to-csv.js PAGE.html
const { Csv, HtmlToXml, Xml } = require('tolvane');

const html = new HtmlToXml();
if (!html.SetHtmlFromFile(process.argv[2])) throw new Error(html.LastErrorText);
const page = new Xml();
page.LoadXml(html.ToXml());
const table = page.SearchForTag(page, 'table');
if (!table) throw new Error('The page has no table.');

const csv = new Csv();
for (let row = table, y = 0; (row = table.SearchForTag(row, 'tr')); y++) {
  for (let x = 0; x < row.NumChildren; x++) csv.SetCell(y, x, row.GetChild(x).AccumulateTagContent('text', '').trim());
}
process.stdout.write(csv.SaveToString());
