import { type ZodType, z } from 'zod';
import { isFullCommitId } from '../commitId.ts';
import { ForgeClient, type ForgeClientOptions, type ForgeRequest } from '../forgeClient.ts';
import type { ListClient } from '../readList.ts';
import { type BitbucketPull, pullSchema } from './bitbucketRecords.ts';

/** How many items a page of most lists holds. */
export const PAGE_LENGTH = 100;

const refusalSchema = z.object({
  error: z.object({ message: z.string(), detail: z.string().optional().catch(undefined) }),
});
const shortCommitSchema = z.object({ hash: z.string() });

/** Requests to Bitbucket Cloud. */
export class BitbucketClient extends ForgeClient implements ListClient {
  constructor(options: Omit<ForgeClientOptions, 'headers' | 'wordsOf' | 'userPath'>) {
    super({ ...options, wordsOf });
  }

  async page<Item>(path: string, item: ZodType<Item>) {
    const pageSchema = z.object({ values: z.array(item), next: z.string().optional() });
    const { values: items, next } = await this.read({ path }, pageSchema);
    return { items, next };
  }

  /** A request that is answered with a pull request. */
  pullRequest(request: ForgeRequest): Promise<BitbucketPull> {
    return this.read(request, pullSchema);
  }

  /** The whole id of a commit that Bitbucket named by the beginning of it, unless it's the known one. */
  async wholeId(project: string, short: string, known = ''): Promise<string> {
    if (short !== '' && known.startsWith(short)) return known;
    const path = `${project}/commit/${encodeURIComponent(short)}?fields=hash`;
    const wholeSchema = shortCommitSchema.refine(
      ({ hash }) => isFullCommitId(hash) && hash.startsWith(short),
    );
    return (await this.read({ path }, wholeSchema)).hash;
  }
}

function wordsOf(body: unknown): string | undefined {
  const { message, detail } = refusalSchema.safeParse(body).data?.error ?? {};
  return [message, detail].filter(Boolean).join(' ') || undefined;
}
