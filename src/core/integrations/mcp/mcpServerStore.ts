import { join } from 'node:path';
import { z } from 'zod';
import { RecordFile } from '../../common/recordFile.ts';
import { keysNamedIn, mcpRunsSchema } from './mcpRuns.ts';

const savedServerSchema = z.looseObject({
  id: z.string(),
  /** By which the captain added it. */
  name: z.string(),
  runs: mcpRunsSchema,
  /** When it was added. */
  since: z.number().optional(),
  /** The nearest network that its address and its sign-in may lead to. */
  network: z.enum(['local', 'private', 'public']).optional(),
  resources: z.array(z.object({ uri: z.string() })).default([]),
  /** As the server last listed them, so that nobody has to start it to see what it can do. */
  tools: z
    .array(
      z.object({
        name: z.string(),
        description: z.string(),
        input: z.record(z.string(), z.unknown()),
        /** By its own word. */
        reads: z.boolean(),
      }),
    )
    .default([]),
  /** The program ends or says nothing when it is asked for its revision, which is an older one then. */
  endsAtProbe: z.boolean().optional(),
});
export type McpSavedServer = z.infer<typeof savedServerSchema>;

/** A line of the file. One that a later build wrote may be more than this one can read. */
export interface McpServerLine {
  readonly id: string;
  readonly name: string;
  readonly server?: McpSavedServer;
}

const fileSchema = z.object({
  servers: z.array(z.looseObject({ id: z.string() })),
  /** Where Secrets holds keys that no server has: of one that is being added, or was removed while Secrets was locked. */
  looseKeys: z.array(z.string()).optional(),
});
type Saved = z.infer<typeof fileSchema>;
type Lines = Saved['servers'];

/** The MCP servers that the captain added, each with its keys' references in place of its keys. Only this writes the file. */
export class McpServerStore {
  readonly path: string;
  readonly #file: RecordFile<Saved>;
  #known: readonly McpServerLine[] | undefined;

  constructor(folder: string) {
    this.path = join(folder, 'mcp.json');
    this.#file = new RecordFile(this.path, fileSchema, { servers: [] });
  }

  /** Whether nobody can say which servers there are. */
  get isUnreadable(): boolean {
    this.all();
    return this.#known === undefined;
  }

  /** None while the file can't be read. */
  all(): readonly McpServerLine[] {
    try {
      this.#known ??= this.#file.readSaved().servers.map(lineOf);
      return this.#known;
    } catch {
      return [];
    }
  }

  find(id: string): McpSavedServer | undefined {
    return this.all().find((line) => line.id === id)?.server;
  }

  /** In the place of the server's earlier line, or after all others. Its keys are its own from now on. */
  save(server: McpSavedServer): void {
    const { servers, looseKeys = [] } = this.#file.readSaved();
    const isKnown = servers.some(({ id }) => id === server.id);
    const own = keysNamedIn(server.runs);
    this.#write({
      servers: isKnown
        ? servers.map((line) => (line.id === server.id ? server : line))
        : [...servers, server],
      looseKeys: looseKeys.filter((ref) => !own.includes(ref)),
    });
  }

  /** A line that this build can't read names no key that it can be sure of. */
  remove(id: string): void {
    const { servers, looseKeys = [] } = this.#file.readSaved();
    const runs = this.find(id)?.runs;
    this.#write({
      servers: servers.filter((line) => line.id !== id),
      looseKeys: [...looseKeys, ...(runs ? keysNamedIn(runs) : [])],
    });
  }

  /** The keys in Secrets that no server has. */
  looseKeys(): readonly string[] {
    return this.#file.read().looseKeys ?? [];
  }

  noteLooseKey(ref: string): void {
    const { servers, looseKeys = [] } = this.#file.readSaved();
    this.#write({ servers, looseKeys: [...looseKeys, ref] });
  }

  dropLooseKeys(refs: readonly string[]): void {
    const { servers, looseKeys = [] } = this.#file.readSaved();
    this.#write({ servers, looseKeys: looseKeys.filter((ref) => !refs.includes(ref)) });
  }

  #write({ servers, looseKeys = [] }: Saved): void {
    this.#file.write({ servers, ...(looseKeys.length > 0 && { looseKeys }) });
    this.#known = undefined;
  }
}

function lineOf(line: Lines[number]): McpServerLine {
  const { data: server } = savedServerSchema.safeParse(line);
  const name = typeof line.name === 'string' ? line.name : line.id;
  return { id: line.id, name, ...(server && { server }) };
}
