/** One measured thing. Its name begins with its group's, as in "core start on a fresh folder". */
export interface Figure {
  readonly name: string;
  readonly value: number;
  readonly unit: string;
  readonly target: string;
  readonly ok: boolean;
}

export type MeasureGroup = () => AsyncIterable<Figure>;

const ROUNDS = 15;

/** A figure that meets its target up to and including `limit`. */
export function atMost(name: string, value: number, unit: string, limit: number): Figure {
  return { name, value, unit, target: `at most ${limit} ${unit}`, ok: value <= limit };
}

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = sorted.slice(Math.ceil(sorted.length / 2) - 1, Math.floor(sorted.length / 2) + 1);
  return middle.reduce((sum, value) => sum + value, 0) / middle.length;
}

/** The median time of `work` in milliseconds; for work of microseconds, time a loop and divide. */
export async function medianMs(work: () => unknown, rounds = ROUNDS): Promise<number> {
  await work();
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) times.push(await elapsedMs(work));
  return median(times);
}

/**
 * How many times as long `work` takes as `base`. The two run in turns, so that whatever slows the machine for a
 * while slows both.
 */
export async function timeRatio(base: () => unknown, work: () => unknown, rounds = ROUNDS): Promise<number> {
  await base();
  await work();
  const ratios: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const baseMs = await elapsedMs(base);
    ratios.push((await elapsedMs(work)) / baseMs);
  }
  return median(ratios);
}

async function elapsedMs(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/**
 * Prints a line for each figure whose name begins with `beginning` and answers whether all of them met their
 * targets. A group that breaks off counts as a miss; the others are still measured.
 */
export async function showFigures(
  groups: Readonly<Record<string, MeasureGroup>>,
  beginning: string,
  print: (line: string) => void,
): Promise<boolean> {
  let shown = 0;
  let missed = 0;
  for (const [group, measure] of Object.entries(groups)) {
    if (!group.startsWith(beginning) && !beginning.startsWith(group)) continue;
    try {
      for await (const figure of measure()) {
        if (!figure.name.startsWith(group))
          throw new Error(`the name "${figure.name}" doesn't begin with its group`);
        if (!figure.name.startsWith(beginning)) continue;
        print(figureLine(figure));
        shown++;
        if (!figure.ok) missed++;
      }
    } catch (error) {
      print(`${group} broke off: ${error instanceof Error ? error.stack : error}`);
      missed++;
    }
  }
  if (shown + missed === 0) print(`There is no figure whose name begins with "${beginning}".`);
  return shown > 0 && missed === 0;
}

function figureLine({ name, value, unit, target, ok }: Figure): string {
  const rounded = value.toLocaleString('en', { maximumSignificantDigits: 3 });
  return `${ok ? '✔' : '✖'} ${name}: ${rounded} ${unit} (target: ${target})`;
}
