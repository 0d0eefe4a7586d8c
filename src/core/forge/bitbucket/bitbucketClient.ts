import { type ZodType, z } from 'zod';
import { isFullCommitId } from '../commitId.ts';
import { ForgeClient, type ForgeClientOptions, type ForgeRequest } from '../forgeClient.ts';
import type { ListClient } from '../readList.ts';
import { type BitbucketPull, pathOf, pullSchema } from './bitbucketRecords.ts';

/** How many items a page of most lists holds. */
export const PAGE_LENGTH = 100;

const refusalSchema = z.object({
  error: z.object({ message: z.string(), detail: z.string().optional().catch(undefined) }),
});
const shortCommitSchema = z.object({ hash: z.string() });

/** Requests to Bitbucket Cloud. */
export class BitbucketClient extends ForgeClient implements ListClient {
  constructor(options: Omit<ForgeClientOptions, 'headers' | 'wordsOf' | 'userPath' | 'tooLargeWords'>) {
    const tooLargeWords = (what = 'answer') => `The ${what} is larger than the app reads.`;
    super({ ...options, wordsOf, tooLargeWords });
  }

  async page<Item>(path: string, item: ZodType<Item>) {
    const pageSchema = z.object({ values: z.array(item), next: z.string().optional() });
    const { values: items, next } = await this.read({ path, what: 'list' }, pageSchema);
    return { items, next };
  }

  /** A request that is answered with a pull request. */
  pullRequest(request: ForgeRequest): Promise<BitbucketPull> {
    return this.read({ what: 'pull request', ...request }, pullSchema);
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

  /** The whole id of what a pull request holds: a fork's commit is known to the fork. */
  headOf(project: string, { repository, commit }: BitbucketPull['source'], known?: string): Promise<string> {
    const home = repository ? pathOf(repository.full_name) : project;
    return this.wholeId(home, commit?.hash ?? '', known);
  }
}

function wordsOf(body: unknown): string | undefined {
  const { message, detail } = refusalSchema.safeParse(body).data?.error ?? {};
  return [message, detail].filter(Boolean).join(' ') || undefined;
}
