/*
 * Runs withTradeoffCharts, readAll and tradeoffProblem on questions built from one set of three
 * radio options. The markup that comes back is parsed again, so that most assertions read
 * attributes instead of whole strings. Two headings give a plane and three give rings, while a
 * table that cannot be read that way must leave the body exactly as it was.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attributeOf, elementsIn, parseHtml } from '../common/html.ts';
import { readAll, tradeoffProblem } from './tradeoff.ts';
import { withTradeoffCharts } from './tradeoffChart.ts';

/**
 * "file" carries the mark of the current way and "chain" is checked, which the plane shows as
 * recommended. The third label has escaped brackets and quotes to test how words are written back.
 */
const OPTIONS = `<label><input type="radio" name="way" value="file" data-amx-current> Keep the file</label>
  <label><input type="radio" name="way" value="chain" checked> Use the keychain</label>
  <label><input type="radio" name="way" value="ask"> Ask &lt;each&gt; time, "always"</label>`;

function question(headings: readonly string[], levels: readonly string[], tag = 'data-amx-tradeoff'): string {
  // The rows name their options in three ways: by the label's words, by the input's value, and by
  // the beginning of a label.
  const names = ['Keep the file', 'chain', 'Ask &lt;each&gt; time'];
  // Levels split at spaces, so "ziemlich hoch" fills two cells and is turned down for its words,
  // not for a missing cell.
  const rows = levels.map((row, place) => {
    const cells = row.split(' ').map((level) => `<td>${level}</td>`);
    return `<tr><th>${names[place]}</th>${cells.join('')}</tr>`;
  });
  const head = `<thead><tr><th></th>${headings.map((words) => `<th>${words}</th>`).join('')}</tr></thead>`;
  return `<fieldset><legend>Where?</legend><table ${tag}>${head}<tbody>${rows.join('')}</tbody></table>${OPTIONS}</fieldset>`;
}

const elementsOf = (body: string) => elementsIn(parseHtml(body));
const marked = (body: string, name: string) =>
  elementsOf(body).filter((element) => attributeOf(element, `data-amx-tradeoff-${name}`) !== undefined);

test('two headings are drawn as a plane, with each way in its cell and the table folded under it', () => {
  const body = question(['Security', 'Ship fast'], ['low high', 'high medium', 'High high']);
  const drawn = withTradeoffCharts(`<p>a</p>${body}<p>b</p>`);
  const places = marked(drawn, 'cell').flatMap((cell) =>
    elementsIn(cell.childNodes).map((mark) => [
      attributeOf(mark, 'data-amx-tradeoff-pick'),
      Number(attributeOf(cell, 'data-amx-tradeoff-x')),
      Number(attributeOf(cell, 'data-amx-tradeoff-y')),
    ]),
  );
  // The first heading gives y and the second x, with low, medium and high as 1 to 3: "low high"
  // puts "file" at x 3, y 1. The order is that of the drawn cells, not of the table's rows.
  assert.deepEqual(places, [
    ['chain', 2, 3],
    ['ask', 3, 3],
    ['file', 3, 1],
  ]);
  assert.equal(attributeOf(marked(drawn, 'current')[0] ?? assert.fail(), 'data-amx-tradeoff-pick'), 'file');
  assert.equal(
    attributeOf(marked(drawn, 'recommended')[0] ?? assert.fail(), 'data-amx-tradeoff-pick'),
    'chain',
  );
  const table = body.slice(body.indexOf('<table'), body.indexOf('</table>') + 8);
  assert.ok(drawn.includes(`<summary>The tradeoff as a table</summary>${table}</details>`));
  // Had the label's brackets been written back unescaped, they would parse as an element named
  // "each".
  assert.equal(elementsOf(drawn).filter(({ tagName }) => tagName === 'each').length, 0);
});

test('three headings are drawn as rings, on which a way reaches as far as it gives', () => {
  // The last row has one level for three headings; the two it lacks are expected as 1, the same as
  // low.
  const levels = ['low high high', 'high high medium', 'medium'];
  const drawn = withTradeoffCharts(
    question(['Security', 'Reliability', 'Speed'], levels, 'data-zw-tradeoff'),
  );
  // Points are measured from the origin at 30 units a level, so distance divided by 30 gives the
  // level back.
  const reaches = marked(drawn, 'shape').map((shape) =>
    (attributeOf(shape, 'points') ?? '')
      .split(' ')
      .map((point) => Math.round(Math.hypot(...point.split(',').map(Number)) / 30)),
  );
  assert.deepEqual(reaches, [
    [1, 3, 3],
    [3, 3, 2],
    [2, 1, 1],
  ]);
});

test('a table that weighs no options, or not by levels, stays as it was written', () => {
  for (const body of [
    '<table><tr><td>data-amx-tradeoff</td></tr></table>',
    question(['Security', 'Speed'], ['low high', 'ziemlich hoch']),
    question(['Security'], ['low', 'high']),
    question(['Security', 'Speed'], ['low high']).replace('Keep the file</th>', 'Something else</th>'),
    question(['Security', 'Speed'], []),
  ]) {
    assert.equal(withTradeoffCharts(body), body);
  }
});

test('a table belongs to the question whose options it names, over them or under them', () => {
  const other = OPTIONS.replaceAll('name="way"', 'name="other"').replaceAll('value="', 'value="other-');
  const table = /<table.*<\/table>/.exec(question(['A', 'B'], ['low low', 'high high'])) ?? [''];
  // The other question's values begin with "other-", so "chain" would fit only one of them. The
  // label's words fit both, which leaves the choice to where the table stands.
  const named = table[0].replace('>chain<', '>Use the keychain<');
  const picks = (body: string) => readAll(body).map(({ rows }) => rows.map(({ pick }) => pick));
  assert.deepEqual(picks(`${other}${named}${OPTIONS}`), [['file', 'chain']]);
  assert.deepEqual(picks(`${OPTIONS}${named}`), [['file', 'chain']]);
});

test('the mark of what the code does now is refused on a label', () => {
  const problem = (body: string) => tradeoffProblem(parseHtml(body)) ?? '';
  assert.match(
    problem('<label data-amx-current><input type="radio"></label>'),
    /put data-amx-current on the <input> of what the code does now, never on its label/,
  );
  assert.equal(problem(question(['A', 'B'], ['low low'])), '');
});
