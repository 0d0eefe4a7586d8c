import { readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { isCustomApiProvider, isOfferedProvider } from '../../shared/providers.ts';
import { accountRecordSchema, heldCutOffSchema } from '../../shared/records/account.ts';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';

const FILE = 'registry.json';

const savedAccountSchema = accountRecordSchema.extend({
  /** The person named it, so that it doesn't follow the name of its login. */
  ownName: z.literal(true).optional(),
});
export type SavedAccount = z.infer<typeof savedAccountSchema>;

const registrySchema = z.object({
  version: z.literal(1),
  accounts: z.array(z.unknown()),
  /** The account that goes first, by provider. */
  pins: z.record(z.string(), z.string()).default({}),
});

/** An account as the file has it. A row that this build can't serve, as of a provider that has left, is kept as it is. */
type Row = { readonly record: SavedAccount } | { readonly record?: undefined; readonly kept: unknown };

/** The non-secret facts of every account, in memory and in `registry.json`. A change is on the disk before it counts. */
export class AccountRegistry {
  readonly #path: string;
  #rows: readonly Row[] = [];
  #pins: Readonly<Record<string, string>> = {};
  /** What the file holds can't be read: it is set aside before the first write, and may still hold accounts. */
  #unreadable = false;

  constructor(accountsDir: string) {
    this.#path = join(accountsDir, FILE);
    try {
      const { accounts, pins } = registrySchema.parse(JSON.parse(readFileSync(this.#path, 'utf8')));
      this.#rows = accounts.map(rowOf);
      this.#pins = pins;
    } catch (error) {
      this.#unreadable = !(error instanceof Error && 'code' in error && error.code === 'ENOENT');
      if (this.#unreadable) console.error('[accounts] The list of accounts could not be read, and is kept.');
    }
  }

  get isUnreadable(): boolean {
    return this.#unreadable;
  }

  get mayHoldAccounts(): boolean {
    return this.#unreadable || this.list().length > 0;
  }

  list(): readonly SavedAccount[] {
    return this.#rows.flatMap(({ record }) => record ?? []);
  }

  get(accountId: string): SavedAccount | undefined {
    return this.list().find(({ id }) => id === accountId);
  }

  pinOf(providerId: string): string | undefined {
    return Object.hasOwn(this.#pins, providerId) ? this.#pins[providerId] : undefined;
  }

  add(record: SavedAccount): void {
    this.#save([...this.#rows, { record }], this.#pins);
  }

  replace(record: SavedAccount): void {
    this.#save(this.#with(record), this.#pins);
  }

  /** Replaces an account by what a provider says of it. That holds at once, also while nothing can be written. */
  note(record: SavedAccount): void {
    this.#rows = this.#with(record);
    try {
      this.#save(this.#rows, this.#pins);
    } catch (error) {
      console.error('[accounts] What a provider says of an account could not be saved yet:', error);
    }
  }

  remove(accountId: string): void {
    const pins = Object.entries(this.#pins).filter(([, pinned]) => pinned !== accountId);
    this.#save(
      this.#rows.filter(({ record }) => record?.id !== accountId),
      Object.fromEntries(pins),
    );
  }

  pin(providerId: string, accountId: string): void {
    this.#save(this.#rows, { ...this.#pins, [providerId]: accountId });
  }

  #with(record: SavedAccount): readonly Row[] {
    return this.#rows.map((row) => (row.record?.id === record.id ? { record } : row));
  }

  #save(rows: readonly Row[], pins: Readonly<Record<string, string>>): void {
    if (this.#unreadable) {
      renameSync(this.#path, this.#path.replace(/\.json$/, `.unreadable-${Date.now()}.json`));
      this.#unreadable = false;
    }
    const accounts = rows.map((row) => row.record ?? row.kept);
    writeOwnerOnlyFile(this.#path, `${JSON.stringify({ version: 1, accounts, pins }, null, 2)}\n`);
    this.#rows = rows;
    this.#pins = pins;
  }
}

function rowOf(row: unknown): Row {
  const { data: record } = savedAccountSchema.loose().safeParse(withReadableCutOff(row));
  const isServed =
    record !== undefined && (isOfferedProvider(record.providerId) || isCustomApiProvider(record.providerId));
  return isServed ? { record } : { kept: row };
}

/** A cut-off that can't be read holds nothing back, and never costs the person the account. */
function withReadableCutOff(row: unknown): unknown {
  const { cutOff, ...account } = Object(row);
  return heldCutOffSchema.safeParse(cutOff).success ? row : account;
}
