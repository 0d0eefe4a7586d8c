import { z } from 'zod';
import {
  type CustomApiModel,
  type CustomFileConnection,
  type CustomFileDefinition,
  customApiModelSchema,
  customApiProtocolSchema,
  customCompactionSchema,
  customCostSchema,
} from '../../../shared/records/customApi.ts';

type Warning = CustomFileConnection['warnings'][number];

const fileSchema = z.looseObject({ providers: z.record(z.string(), z.unknown()) });

/** A limit that is no number of tokens is none. */
const limitSchema = z.int().nonnegative().catch(0).default(0);

const entrySchema = z.looseObject({
  name: z.string().trim().min(1).max(64).optional(),
  baseUrl: z.string().min(1),
  api: customApiProtocolSchema,
  headers: z.record(z.string(), z.string()).default({}),
  models: z
    .array(
      z.looseObject({
        id: z.string().min(1),
        name: z.string().min(1).optional(),
        cost: customCostSchema.optional().catch(undefined),
        contextWindow: limitSchema,
        maxTokens: limitSchema,
        input: z
          .array(z.enum(['text', 'image']))
          .optional()
          .catch(undefined),
        reasoning: z.boolean().optional().catch(undefined),
      }),
    )
    .default([]),
  ambrovex: z.looseObject({ compaction: customCompactionSchema.optional().catch(undefined) }).optional(),
});
type Entry = z.infer<typeof entrySchema>;

const USED_KEYS: ReadonlySet<string> = new Set(Object.keys(entrySchema.shape));
/** A key is typed into the app, where it is kept; a value that another program would look up is none to send. */
const KEY_HEADER = /^(?:authorization|x-api-key|api-key|cookie)$/i;
const LOOKED_UP = /^[!$]/;

/**
 * The connections that a models file of the in-process runtime defines. Throws for a text that is no such file; an entry
 * that can't be read costs no other one.
 */
export function readCustomApiFile(text: string): { readonly connections: readonly CustomFileConnection[] } {
  const { providers } = fileSchema.parse(JSON.parse(plainJson(text)));
  return { connections: Object.entries(providers).map(([name, entry]) => connectionOf(name, entry)) };
}

const STRING = String.raw`"(?:[^"\\]|\\.)*"`;
const COMMENTS = new RegExp(`${STRING}|//[^\\n]*|/\\*[^]*?\\*/`, 'g');
const LAST_COMMAS = new RegExp(`${STRING}|,(?=\\s*[\\]}])`, 'g');

/** Without comments and without commas behind the last of a list; strings stay as they are. */
export function plainJson(text: string): string {
  const unlessString = (found: string) => (found.startsWith('"') ? found : '');
  return text
    .replace(/^\uFEFF/, '')
    .replace(COMMENTS, unlessString)
    .replace(LAST_COMMAS, unlessString);
}

function connectionOf(name: string, value: unknown): CustomFileConnection {
  const keys = Object.keys(Object(value));
  const unused = keys.filter((key) => !USED_KEYS.has(key)).map((key) => ({ kind: 'unused', key }));
  const { data: entry } = entrySchema.safeParse(value);
  if (!entry) return { name, warnings: unused };
  const headers = Object.entries(entry.headers).map(([header, text]) => ({ name: header, value: text }));
  const isTaken = (header: (typeof headers)[number]) =>
    !KEY_HEADER.test(header.name) && !LOOKED_UP.test(header.value);
  const definition: CustomFileDefinition = {
    label: entry.name ?? name.slice(0, 64),
    baseUrl: entry.baseUrl,
    protocol: entry.api,
    headers: headers.filter(isTaken),
    models: entry.models.flatMap((model) => modelOf(model, entry) ?? []),
  };
  const left = headers.filter((header) => !isTaken(header)).map((header) => header.name);
  return {
    name,
    definition,
    warnings: [
      ...unused,
      ...left.map((key) => ({ kind: 'unused', key })),
      ...definition.models.flatMap(crowdedWindow),
    ],
  };
}

function modelOf(
  { id, name, cost, contextWindow, maxTokens, input, reasoning }: Entry['models'][number],
  { ambrovex }: Entry,
): CustomApiModel | undefined {
  const model = {
    id,
    name,
    cost,
    input,
    context: contextWindow,
    output: maxTokens,
    reasoning: reasoning ? 'low-high' : undefined,
    compaction: ambrovex?.compaction,
  };
  const stated = Object.entries(model).filter(([, value]) => value !== undefined);
  return customApiModelSchema.safeParse(Object.fromEntries(stated)).data;
}

/** What is to stay whole and what is kept free leave no room for anything else. */
function crowdedWindow({ id, context, compaction = {} }: CustomApiModel): readonly Warning[] {
  const { keepRecentTokens = 0, reserveTokens = 0 } = compaction;
  const isCrowded = context > 0 && context < keepRecentTokens + reserveTokens;
  return isCrowded ? [{ kind: 'compaction', key: 'compaction', model: id }] : [];
}
