import { ForgeError } from '../failures.ts';
import type { ApiRoute } from './forgeApi.ts';
import type { GuardedWrite, WriteGrammar } from './writeGrammar.ts';

const REFUSAL =
  'Merging or moving or deleting the default branch requires the merge card. ' +
  'Prepare a review with check_change pull, then ask on your merge card; github_write cannot send it.';

export interface WriteGuard {
  readonly grammar: WriteGrammar;
  readonly defaultBranch: () => Promise<string>;
  /** The fixed words of the hold that such a write stands behind, which end the refusal. */
  readonly holdWords: string;
}

/** Names a project by what only the host can tell: the task's own could be meant. */
const BY_NUMBER = /^\/(?:repositories|projects)\/(?:\d+(?:[/?]|$)|[^?]*(?:\{|%7b))/i;

/** Refuses a write that would merge anywhere, or move or delete the default branch of the task's own project. */
export async function guardWrite(
  { method, write, own, rest = '', path }: ApiRoute,
  body: string | undefined,
  { grammar, defaultBranch, holdWords }: WriteGuard,
): Promise<void> {
  if (!write) return;
  const refuse = (): never => {
    throw new ForgeError('refused', `${REFUSAL} ${holdWords}`, { beforeSend: true });
  };
  const guarded = guardedWrite({ method, own, rest, path }, body);
  const { rest: segments } = guarded;
  if (!own) {
    if (segments.some((_, from) => grammar.merges({ ...guarded, rest: segments.slice(from) }))) refuse();
    if (!BY_NUMBER.test(path)) return;
    const words = "Not sent: name the project by its owner's name and its own, not by a number.";
    throw new ForgeError('refused', words, { beforeSend: true });
  }
  if (grammar.merges(guarded)) refuse();
  const branch = await grammar.branchOf(guarded, defaultBranch, refuse);
  if (branch !== undefined && branch === (await defaultBranch())) refuse();
}

/** Whether a write to the task's own project is what work on it takes. */
export function isWork(route: ApiRoute, body: string | undefined, grammar: WriteGrammar): boolean {
  return grammar.isWork(guardedWrite(route, body));
}

function guardedWrite(
  { method, own, rest = '', path }: Pick<ApiRoute, 'method' | 'own' | 'rest' | 'path'>,
  body: string | undefined,
): GuardedWrite {
  const [place = '', query] = path.split('?');
  const segments = (own ? rest : place).split('/').filter(Boolean).map(decodeURIComponent);
  return { method, rest: segments, data: fieldsOf(body), query: new URLSearchParams(query) };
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
