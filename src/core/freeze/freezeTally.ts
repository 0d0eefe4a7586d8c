/*
 * Keeps running totals of stalls for each version of the app and saves them in the settings. The
 * constructor loads the saved list and puts the running version last; add changes the list in
 * memory only, until flush or takeEnded writes it. Entries are never changed in place: each step
 * builds new ones. The list's order matters, because an unfinished incident finds its version by
 * the time it began.
 */
import { z } from 'zod';
import type { Setting } from '../storage/settings/setting.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import { type VersionFreezes, versionFreezesSchema } from '../wakes/freezes.ts';
import { type FinishedFreeze, type FreezeLine, isFinished } from './freezeLine.ts';

const tallySchema = z
  .array(versionFreezesSchema.extend({ /** When it first ran. */ since: z.number() }))
  .readonly();
type Tally = z.infer<typeof tallySchema>;

const TALLY: Setting<Tally> = { key: 'freeze-tally', schema: tallySchema, fallback: [] };
const VERSIONS_KEPT = 10;
const PLACES_KEPT = 20;

/** Sums up the incidents of each version of the app, from one run to the next. */
export class FreezeTally {
  readonly #settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly #running: string;
  #tally: Tally;

  constructor(settings: Pick<SettingsStore, 'get' | 'set'>, running: string, now: number) {
    this.#settings = settings;
    this.#running = running;
    const saved = settings.get(TALLY);
    // The same version as last time goes on with its entry and its since. Otherwise a fresh entry
    // goes to the end, where the cut to 10 can't reach it.
    this.#tally =
      saved.at(-1)?.version === running
        ? saved
        : [...saved.filter(({ version }) => version !== running), fresh(running, now)].slice(-VERSIONS_KEPT);
  }

  add(line: FreezeLine): void {
    // A version without an entry matches nothing, and the line is then not counted.
    const version = isFinished(line) ? (line.build?.version ?? this.#running) : this.#ranAt(line.at);
    this.#tally = this.#tally.map((one) => (one.version === version ? { ...one, ...added(one, line) } : one));
  }

  /** Keeps what was added. */
  flush(): void {
    this.#settings.set(TALLY, this.#tally);
  }

  /** Hands over the versions that ran before and had incidents, each once. */
  takeEnded(): readonly VersionFreezes[] {
    // The ended versions leave the list and the settings before they are returned, so neither a
    // second call nor a later run gives them again. Those without incidents go silently.
    const ended = this.#tally.filter(({ version }) => version !== this.#running);
    this.#tally = this.#tally.filter(({ version }) => version === this.#running);
    this.flush();
    return ended.filter(({ finished, unfinished }) => finished.count + unfinished.count > 0);
  }

  /** An unfinished incident doesn't name its version. */
  #ranAt(at: string): string {
    // With versions since 1 January and 1 February, a stall of 31 January belongs to the first.
    // One older than every entry falls to the running version.
    return this.#tally.findLast(({ since }) => since <= Date.parse(at))?.version ?? this.#running;
  }
}

function fresh(version: string, since: number): Tally[number] {
  return {
    version,
    since,
    finished: { count: 0, wallMs: 0, longestMs: 0, cpuMs: 0, places: [] },
    unfinished: { count: 0, newestAt: null },
  };
}

function added({ finished, unfinished }: VersionFreezes, line: FreezeLine): Partial<VersionFreezes> {
  if (!isFinished(line)) {
    // Lines may come out of order, so the later time wins; as ISO text in UTC they compare
    // correctly.
    const newestAt =
      unfinished.newestAt === null || line.at > unfinished.newestAt ? line.at : unfinished.newestAt;
    return { unfinished: { count: unfinished.count + 1, newestAt } };
  }
  const { wallMs, cpuMs } = line;
  return {
    finished: {
      count: finished.count + 1,
      wallMs: finished.wallMs + wallMs,
      longestMs: Math.max(finished.longestMs, wallMs),
      cpuMs: finished.cpuMs + cpuMs,
      places: withPlace(finished.places, placeOf(line)),
    },
  };
}

function withPlace(
  places: VersionFreezes['finished']['places'],
  name: string | undefined,
): VersionFreezes['finished']['places'] {
  if (name === undefined) return places;
  const count = (places.find((place) => place.name === name)?.count ?? 0) + 1;
  // A place counted twice gets 3 and moves to the end; the stable sort then sets it behind those
  // that already had 3.
  return [...places.filter((place) => place.name !== name), { name, count }]
    .toSorted((one, other) => other.count - one.count)
    .slice(0, PLACES_KEPT);
}

/** The innermost place in the app's own code, and the part of the app that held the thread. */
function placeOf({ frames, step }: FinishedFreeze): string | undefined {
  // Without a frame from src/, the innermost one of all stands in.
  const frame = frames.find(({ file }) => file.startsWith('src/')) ?? frames[0];
  const place = frame && `${frame.name || 'a function'} (${frame.file}:${frame.line})`;
  // Gives, for example, "in the step board, read (src/core/a.ts:7)". With neither step nor frame
  // it is undefined: the stall still counts, but under no place.
  return [step && `in the step ${step}`, place].filter(Boolean).join(', ') || undefined;
}
