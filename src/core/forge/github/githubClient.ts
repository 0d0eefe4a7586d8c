import { z } from 'zod';
import { ForgeError } from '../failures.ts';
import type { ForgeClientOptions } from '../forgeClient.ts';
import { PagedForgeClient } from '../pagedClient.ts';

/** The version of the API that everything but a background merge is asked under. */
export const API_VERSION = '2022-11-28';

const refusalSchema = z.object({ message: z.string(), errors: z.unknown().optional() });
const reasonSchema = z.union([
  z.string(),
  z.object({ message: z.string() }).transform(({ message }) => message),
  z.object({ field: z.string(), code: z.string() }).transform(({ field, code }) => `${field} ${code}`),
]);
/** GitHub's message that says nothing; its reason stands beside it. */
const SAYS_NOTHING: ReadonlySet<string> = new Set(['Bad Request', 'Validation Failed']);

const graphqlSchema = z.object({
  data: z.unknown(),
  errors: z.array(z.object({ message: z.string() })).optional(),
});

/** Requests to GitHub or an Enterprise Server of it. */
export class GitHubClient extends PagedForgeClient {
  readonly #apiBase: string;
  readonly #place: string;

  constructor(options: Omit<ForgeClientOptions, 'headers' | 'wordsOf' | 'followsMoves'>) {
    const headers = { Accept: 'application/vnd.github+json', 'X-GitHub-Api-Version': API_VERSION };
    super({ ...options, headers, wordsOf, followsMoves: true });
    this.#apiBase = options.apiBase;
    this.#place = options.place;
  }

  /** What GraphQL alone can tell or do. Its errors come with the status of a success. */
  async graphql<Data>(
    query: string,
    variables: Readonly<Record<string, unknown>>,
    schema: z.ZodType<Data>,
    sending?: () => void,
  ): Promise<Data> {
    // On an Enterprise Server it lies beside "/api/v3".
    const path = `${this.#apiBase.replace(/\/v3$/, '')}/graphql`;
    const beforeSend = sending && { beforeSend: sending };
    const answer = await this.read(
      { method: 'POST', path, body: { query, variables }, ...beforeSend },
      graphqlSchema,
    );
    const data = schema.safeParse(answer.data);
    if (data.success) return data.data;
    const words = answer.errors?.map(({ message }) => message).join(' ') || "its answer can't be read";
    throw new ForgeError('transient', `${this.#place} did not answer: ${words}`);
  }
}

function wordsOf(body: unknown): string | undefined {
  const refusal = refusalSchema.safeParse(body).data;
  if (refusal === undefined || !SAYS_NOTHING.has(refusal.message)) return refusal?.message;
  const reasons = [refusal.errors].flat().map((error) => reasonSchema.safeParse(error).data);
  return [refusal.message, ...reasons.filter((reason) => reason !== undefined)].join(': ');
}
