import { type ZodType, z } from 'zod';
import { ForgeClient, type ForgeClientOptions } from '../forgeClient.ts';
import type { ListClient } from '../readList.ts';

/** Says what the server is, and in a header whose the key is. */
export const USER_PATH = '/rest/api/latest/application-properties';
export const USER_HEADER = 'X-AUSERNAME';

const PAGE_LENGTH = 100;
const refusalSchema = z.object({ errors: z.array(z.object({ message: z.string().nullish() })) });

/**
 * Requests to a Bitbucket Data Center server, from its web origin on. It refuses single things with a 401 too, and
 * counts the items of its lists.
 */
export class DataCenterClient extends ForgeClient implements ListClient {
  constructor(options: Omit<ForgeClientOptions, 'headers' | 'wordsOf' | 'userPath'>) {
    super({ ...options, userPath: USER_PATH, wordsOf });
  }

  async page<Item>(path: string, item: ZodType<Item>) {
    const pageSchema = z.object({
      values: z.array(item),
      isLastPage: z.boolean(),
      nextPageStart: z.number().nullish(),
    });
    const asked = path.includes('limit=') ? path : withQuery(path, { limit: PAGE_LENGTH });
    const { values: items, isLastPage, nextPageStart: start } = await this.read({ path: asked }, pageSchema);
    const hasNext = !isLastPage && typeof start === 'number';
    return { items, next: hasNext ? withQuery(asked, { start }) : undefined };
  }
}

/** The path with these in its query, in place of what it had for them. */
export function withQuery(path: string, values: Readonly<Record<string, string | number>>): string {
  const [place = '', written = ''] = path.split(/\?(.*)/s);
  const query = new URLSearchParams(written);
  for (const [name, value] of Object.entries(values)) query.set(name, String(value));
  return `${place}?${query}`;
}

/** The server's words for why it refused. */
export function wordsOf(body: unknown): string | undefined {
  const { errors = [] } = refusalSchema.safeParse(body).data ?? {};
  return errors.flatMap(({ message }) => message ?? []).join(' ') || undefined;
}
