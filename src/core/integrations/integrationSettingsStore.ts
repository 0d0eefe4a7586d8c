import { join } from 'node:path';
import { z } from 'zod';
import { RecordFile } from '../common/recordFile.ts';

/** How the captain set one row. */
export interface IntegrationSettings {
  /** Theirs for the row; absent for its own. */
  readonly name?: string;
  readonly paused: boolean;
  readonly off: ReadonlySet<string>;
  /** The actions that run without a click. */
  readonly always: ReadonlySet<string>;
  /** Those of `always` that only read when the captain allowed them. */
  readonly reading: ReadonlySet<string>;
  /** Whose account `always` was set for, where the service tells. */
  readonly account?: string;
}

/** An earlier build reads no record that lists more actions. */
const OLDER_BUILD_OFF_MAX = 64;

const rowSchema = z.looseObject({
  name: z.string().optional(),
  paused: z.boolean().optional(),
  off: z.array(z.string()).default([]),
  always: z.array(z.string()).default([]),
  reading: z.array(z.string()).default([]),
  account: z.string().optional(),
});
const settingsSchema = z.record(z.string(), rowSchema);
const offSchema = z.record(z.string(), z.array(z.string()));

const NONE: ReadonlySet<string> = new Set();
const UNSET: IntegrationSettings = { paused: false, off: NONE, always: NONE, reading: NONE };

/**
 * The captain's settings of every row. Beside `settings.json`, which earlier builds write too, lies a list of all that is
 * off: it counts together with theirs, for rows that `settings.json` names.
 */
export class IntegrationSettingsStore {
  readonly folder: string;
  readonly #rows: RecordFile<z.infer<typeof settingsSchema>>;
  readonly #off: RecordFile<z.infer<typeof offSchema>>;

  constructor(folder: string) {
    this.folder = folder;
    this.#rows = new RecordFile(join(folder, 'settings.json'), settingsSchema, {});
    this.#off = new RecordFile(join(folder, 'actions-off.json'), offSchema, {});
  }

  get isReadable(): boolean {
    return this.#rows.isReadable() && this.#off.isReadable();
  }

  /** How each row is set now. While that can't be read all are paused: nobody knows what the captain turned off. */
  current(): (id: string) => IntegrationSettings {
    if (!this.isReadable) return () => ({ ...UNSET, paused: true });
    const rows = this.#rows.read();
    const off = this.#off.read();
    return (id) => settingsOf(rows, off, id);
  }

  change(id: string, change: (settings: IntegrationSettings) => IntegrationSettings): void {
    const rows = this.#rows.readSaved();
    const allOff = this.#off.readSaved();
    const { name, paused, off, always, reading, account } = change(settingsOf(rows, allOff, id));
    // What is left of a row that is named no longer would come back with its record.
    const others = Object.entries(allOff).filter(([other]) => other !== id && Object.hasOwn(rows, other));
    this.#off.write(Object.fromEntries(off.size === 0 ? others : [...others, [id, [...off]]]));
    const row = {
      ...ownOf(rows, id),
      name,
      paused: paused || undefined,
      off: [...off].slice(0, OLDER_BUILD_OFF_MAX),
      always: [...always],
      reading: [...reading],
      account,
    };
    this.#rows.write({ ...rows, [id]: row });
  }

  /** Ends what was always allowed at whatever isn't connected any more. */
  endRules(connected: ReadonlySet<string>): void {
    const rows = this.#rows.readSaved();
    const over = Object.entries(rows).filter(([id, { always }]) => !connected.has(id) && always.length > 0);
    if (over.length === 0) return;
    const ended = over.map(([id, row]) => [id, { ...row, always: [] }]);
    this.#rows.write({ ...rows, ...Object.fromEntries(ended) });
  }

  /** Also ends what was always allowed: a later row may come by the same id. */
  forget(id: string): void {
    const { [id]: _, ...others } = this.#rows.readSaved();
    this.#rows.write(others);
  }
}

function settingsOf(
  rows: z.infer<typeof settingsSchema>,
  allOff: z.infer<typeof offSchema>,
  id: string,
): IntegrationSettings {
  const row = ownOf(rows, id);
  if (row === undefined) return UNSET;
  return {
    ...(row.name !== undefined && { name: row.name }),
    paused: row.paused === true,
    off: new Set([...row.off, ...(ownOf(allOff, id) ?? [])]),
    always: new Set(row.always),
    reading: new Set(row.reading),
    ...(row.account !== undefined && { account: row.account }),
  };
}

function ownOf<Value>(record: Readonly<Record<string, Value>>, id: string): Value | undefined {
  return Object.hasOwn(record, id) ? record[id] : undefined;
}
