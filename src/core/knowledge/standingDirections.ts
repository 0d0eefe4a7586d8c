// Waits for the knowledge that agents keep.

import { randomUUID } from 'node:crypto';
import { PRIVATE_SCOPE } from '../../shared/records/knowledge.ts';
import { scanPlantedWords } from '../common/plantedWords.ts';
import { actorId, type KnowledgeActor, KnowledgeRefusal } from './knowledgeActor.ts';
import type { KnowledgeHome } from './knowledgeHome.ts';
import type { StandingDirection } from './knowledgeStore.ts';

/** How agents and refusals name a direction. */
const PREFIX = 'd:';

export type DirectionChange =
  | {
      readonly op: 'add';
      readonly id?: string;
      readonly scope: string;
      readonly text: string;
      readonly reason?: string;
      readonly heard?: string;
    }
  | {
      readonly op: 'revise';
      readonly id: string;
      readonly revision: number;
      readonly text: string;
      readonly reason?: string;
      readonly heard?: string;
    }
  | { readonly op: 'retire'; readonly id: string; readonly reason?: string };

/** The rules of work that the captain stated: for one project, or for all of them. */
export class StandingDirections {
  readonly #home: KnowledgeHome;

  constructor(home: KnowledgeHome) {
    this.#home = home;
  }

  change(actor: KnowledgeActor, change: DirectionChange): StandingDirection {
    const store = this.#home.store();
    const at = this.#home.now();
    const before = change.op === 'add' ? undefined : this.#known(change.id);
    if (change.op !== 'retire') requireOrdinary(change.text);
    if (change.op === 'revise' && before) this.requireCurrent(before.id, change.revision);
    const heard = change.op === 'retire' ? before?.heard : change.heard;
    const next: StandingDirection = {
      ...(before ?? {
        id: change.op === 'add' ? bare(change.id ?? randomUUID().slice(0, 8)) : '',
        scope: change.op === 'add' ? change.scope : PRIVATE_SCOPE,
        text: '',
        revision: 0,
        createdAt: at,
      }),
      ...(change.op !== 'retire' && { text: change.text.trim() }),
      revision: (before?.revision ?? 0) + 1,
      retired: change.op === 'retire',
      origin: heard !== undefined || actor.kind === 'captain' ? 'captain' : 'steerwright',
      ...(heard !== undefined && { heard }),
      ...(change.reason !== undefined && { reason: change.reason }),
      updatedAt: at,
    };
    if (!before && store.direction(next.id)) {
      throw new KnowledgeRefusal(`The direction ${PREFIX}${next.id} is there already: revise it.`);
    }
    store.saveDirection(next, actorId(actor));
    this.#home.changed();
    return next;
  }

  read(id: string): StandingDirection | { readonly state: 'missing' } {
    return this.#home.store().direction(bare(id)) ?? { state: 'missing' };
  }

  /** Every direction that holds for a project's work. */
  applying(projectId: string | undefined): readonly StandingDirection[] {
    const together = projectId === undefined ? [] : this.#home.together(projectId);
    return this.#home.store().directions([PRIVATE_SCOPE, ...together]);
  }

  /** Those in the captain's own words, which a yes may rest on. */
  standing(): readonly StandingDirection[] {
    return this.#home
      .store()
      .directions([PRIVATE_SCOPE, ...this.#home.projects().map(({ id }) => id)])
      .filter(({ origin, heard }) => origin === 'captain' && heard !== undefined);
  }

  /** Whoever cites a direction cites the words that it has now. */
  requireCurrent(id: string, revision: number): StandingDirection {
    const direction = this.#known(id);
    if (direction.revision === revision && !direction.retired) return direction;
    throw new KnowledgeRefusal(
      `${PREFIX}${direction.id} is no longer at revision ${revision}. Read it again.`,
    );
  }

  #known(id: string): StandingDirection {
    const direction = this.#home.store().direction(bare(id));
    if (direction) return direction;
    throw new KnowledgeRefusal(`There is no direction ${PREFIX}${bare(id)}.`);
  }
}

function bare(id: string): string {
  return id.startsWith(PREFIX) ? id.slice(PREFIX.length) : id;
}

/** Later work reads it as the captain's word. */
export function requireOrdinary(...texts: readonly (string | undefined)[]): void {
  const threat = texts.map((text) => scanPlantedWords(text ?? '')).find((found) => found !== undefined);
  if (threat === undefined) return;
  const why = {
    'instruction-override': 'it tells a model to leave its instructions',
    'url-exfil': 'it holds an address that carries data out',
    credential: 'it holds what looks like a key',
  }[threat];
  throw new KnowledgeRefusal(`This is not kept, since ${why}.`);
}
