import { ForgeError } from '../failures.ts';
import type { ApiRoute } from './forgeApi.ts';
import type { WriteGrammar } from './writeGrammar.ts';

const REFUSAL =
  'Merging or moving or deleting the default branch requires the merge card. ' +
  'Prepare a review with check_change pull, then ask on your merge card; github_write cannot send it.';

export interface WriteGuard {
  readonly grammar: WriteGrammar;
  readonly defaultBranch: () => Promise<string>;
  /** The fixed words of the hold that such a write stands behind, which end the refusal. */
  readonly holdWords: string;
}

/** Refuses a write to the task's own project that would merge, or move or delete its default branch. */
export async function guardWrite(
  { method, write, own, rest = '', path }: ApiRoute,
  body: string | undefined,
  { grammar, defaultBranch, holdWords }: WriteGuard,
): Promise<void> {
  if (!write || !own) return;
  const refuse = (): never => {
    throw new ForgeError('refused', `${REFUSAL} ${holdWords}`, { beforeSend: true });
  };
  const guarded = {
    method,
    rest: rest.split('/').filter(Boolean).map(decodeURIComponent),
    data: fieldsOf(body),
    query: new URLSearchParams(path.split('?')[1]),
  };
  if (grammar.merges(guarded)) refuse();
  const branch = await grammar.branchOf(guarded, defaultBranch, refuse);
  if (branch !== undefined && branch === (await defaultBranch())) refuse();
}

function fieldsOf(body: string | undefined): Readonly<Record<string, unknown>> {
  if (!body) return {};
  let parsed: unknown;
  try {
    parsed = JSON.parse(body);
  } catch (error) {
    throw new ForgeError('refused', 'Not sent: the body is no JSON.', { beforeSend: true, cause: error });
  }
  return typeof parsed === 'object' && parsed !== null ? { ...parsed } : {};
}
