import { existsSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { type DeviceGrant, deviceGrantSchema } from '../../shared/records/device.ts';
import { RecordFile, UnreadableRecordFileError } from '../common/recordFile.ts';

const joinedSchema = z.object({
  grant: deviceGrantSchema,
  joinedAt: z.number(),
  /** The home's name, once it has said it. */
  name: z.string().optional(),
  /** Which home of its record the computer followed last. */
  homeNumber: z.int().positive().optional(),
});
/** The home that a computer joined. */
export type JoinedRecord = Readonly<z.infer<typeof joinedSchema>>;

const leftSchema = z.object({
  name: z.string(),
  reason: z.enum(['left', 'removed']),
  at: z.number(),
  /** The home couldn't be told, and lists the computer still. */
  stillListed: z.literal(true).optional(),
});
export type LeftHome = Readonly<z.infer<typeof leftSchema>>;

const fileSchema = z.object({ home: joinedSchema.nullable(), left: leftSchema.nullable() });

const FILE = 'home.json';

/** Which home a computer joined, in a folder of its own. What it is let in by stands there too. */
export class JoinedHome {
  readonly #path: string;
  readonly #file: RecordFile<z.infer<typeof fileSchema>>;

  constructor(folder: string) {
    this.#path = join(folder, FILE);
    this.#file = new RecordFile(this.#path, fileSchema, { home: null, left: null });
  }

  read(): JoinedRecord | null {
    return this.#file.read().home;
  }

  /** The home that it belonged to last, and which side ended that. */
  left(): LeftHome | null {
    return this.#file.read().left;
  }

  /** Joins a home. A record that can't be read is set aside, so that a computer can always join again. */
  join(grant: DeviceGrant, joinedAt: number): void {
    const record = { home: { grant, joinedAt }, left: null };
    try {
      this.#file.write(record);
    } catch (error) {
      if (!(error instanceof UnreadableRecordFileError) || !existsSync(this.#path)) throw error;
      renameSync(this.#path, `${this.#path}.unreadable`);
      this.#file.write(record);
    }
  }

  /** Keeps what the home said of itself: its name, and where it can be reached from now on. */
  keep({
    name,
    addresses,
  }: {
    readonly name?: string | undefined;
    readonly addresses: readonly string[];
  }): void {
    const saved = this.#file.read();
    const [at, ...also] = addresses;
    if (!saved.home || at === undefined) return;
    const { grant } = saved.home;
    const home = {
      ...saved.home,
      ...(name !== undefined && { name }),
      grant: { ...grant, at, ...(grant.via === undefined && { also }) },
    };
    if (JSON.stringify(home) !== JSON.stringify(saved.home)) this.#file.write({ ...saved, home });
  }

  leave(left: LeftHome): void {
    this.#file.write({ home: null, left });
  }
}
