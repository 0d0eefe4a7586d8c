/*
 * Applies one rule on which knowledge scopes an actor can read, both to listing the scopes and to
 * looking up a single entry.
 */
import { PRIVATE_SCOPE } from '../../shared/records/knowledge.ts';
import type { KnowledgeActor } from './knowledgeActor.ts';
import type { KnowledgeHome } from './knowledgeHome.ts';
import type { KnowledgeEntry } from './knowledgeStore.ts';

/** The collections that somebody can read. */
export function readableScopes(
  { projects }: Pick<KnowledgeHome, 'projects'>,
  actor: KnowledgeActor,
): readonly string[] {
  return actor.kind === 'crewmate' ? [PRIVATE_SCOPE] : [PRIVATE_SCOPE, ...projects().map(({ id }) => id)];
}

export function readableEntry(
  home: Pick<KnowledgeHome, 'projects' | 'store'>,
  actor: KnowledgeActor,
  id: string,
): KnowledgeEntry | undefined {
  const entry = home.store().entry(id);
  // An entry outside the actor's scopes gives undefined just as an unknown id does, so callers
  // can't tell them apart.
  return entry && readableScopes(home, actor).includes(entry.scope) ? entry : undefined;
}
