import assert from 'node:assert/strict';
import { test } from 'node:test';
import { atMost, type Figure, median, showFigures, timeRatio } from './figures.ts';

async function* core(): AsyncGenerator<Figure> {
  yield atMost('core start', 212.345, 'ms', 300);
  yield atMost('core memory', 41, 'MB', 40);
}

async function* saved(): AsyncGenerator<Figure> {
  yield atMost('saved reads', 1, 'ms', 1);
  throw new Error('disk full');
}

test('shows the figures asked for and tells a miss from a pass', async () => {
  const cases: readonly (readonly [beginning: string, met: boolean, lines: readonly RegExp[]])[] = [
    ['core start', true, [/core start: 212 ms \(target: at most 300 ms\)/]],
    ['core', false, [/core start/, /core memory: 41 MB/]],
    ['', false, [/core start/, /core memory/, /saved reads/, /saved broke off: Error: disk full/]],
    ['window', false, [/no figure.*"window"/]],
  ];
  for (const [beginning, met, expected] of cases) {
    const lines: string[] = [];
    assert.equal(await showFigures({ core, saved }, beginning, (line) => lines.push(line)), met, beginning);
    assert.equal(lines.length, expected.length, lines.join('\n'));
    for (const [at, pattern] of expected.entries()) assert.match(lines[at] ?? '', pattern);
  }
});

test('the median of an odd and of an even count', () => {
  assert.equal(median([9, 1, 5]), 5);
  assert.equal(median([9, 1, 5, 7]), 6);
});

test('a ratio compares round by round, so that a machine growing slower does not count', async (context) => {
  let now = 0;
  let slowness = 1;
  const spend = (ms: number) => {
    now += ms * slowness;
  };
  context.mock.method(performance, 'now', () => now);
  const ratio = await timeRatio(
    () => spend(10),
    () => {
      spend(30);
      slowness *= 2;
    },
  );
  assert.equal(ratio, 3);
});
