import { randomUUID } from 'node:crypto';
import { PRIVATE_SCOPE } from '../../shared/records/knowledge.ts';
import { Listeners } from '../common/listeners.ts';
import type { StandingDirection } from './directionStore.ts';
import { actorId, type KnowledgeActor, KnowledgeRefusal } from './knowledgeActor.ts';
import type { KnowledgeHome } from './knowledgeHome.ts';
import { requireNoKey, requireOrdinary } from './requireOrdinary.ts';

/** How agents and refusals name a direction. */
const PREFIX = 'd:';
const ID = /^[\w-]{1,64}$/;

interface Worded {
  readonly text: string;
  readonly reason?: string | undefined;
  /** Where the captain said just these words, such as in a turn. */
  readonly heard?: string | undefined;
}

export type DirectionChange =
  | ({ readonly op: 'add'; readonly id?: string | undefined; readonly scope: string } & Worded)
  | ({ readonly op: 'revise'; readonly id: string; readonly revision: number } & Worded)
  | {
      readonly op: 'retire';
      readonly id: string;
      readonly revision: number;
      readonly reason?: string | undefined;
    };

/** Finds out where the captain agreed to a wording, for one that the steerwright saves. */
export type DirectionWitness = (direction: {
  readonly id: string | undefined;
  readonly scope: string;
  readonly text: string;
}) => string | undefined;

/** The rules of work that the captain stated: for one project, or for all of them. */
export class StandingDirections {
  readonly #home: KnowledgeHome;
  readonly #witnesses: DirectionWitness[] = [];
  readonly #changes = new Listeners<[id: string]>();

  constructor(home: KnowledgeHome) {
    this.#home = home;
  }

  /** Asks this as well whether the captain agreed to words that the steerwright saves, such as on a card. */
  witnessedBy(witness: DirectionWitness): void {
    this.#witnesses.push(witness);
  }

  /** Tells from now on which direction was added, reworded or retired. */
  onChange(listener: (id: string) => void): void {
    this.#changes.subscribe(listener);
  }

  change(actor: KnowledgeActor, change: DirectionChange): StandingDirection {
    const next = change.op === 'add' ? this.#added(actor, change) : this.#changed(actor, change);
    this.#home.store().directions.save(next, actorId(actor));
    this.#home.changed();
    this.#changes.tell(next.id);
    return next;
  }

  read(id: string): StandingDirection | { readonly state: 'missing' } {
    return this.#home.store().directions.get(bareDirectionId(id)) ?? { state: 'missing' };
  }

  /** Every direction that holds for a project's work. */
  applying(projectId: string | undefined): readonly StandingDirection[] {
    const together = projectId === undefined ? [] : this.#home.together(projectId);
    return this.#home.store().directions.list([PRIVATE_SCOPE, ...together]);
  }

  /** Those in the captain's own words, which a yes may rest on: all of them, or those that hold for one project's work. */
  standing(...project: [] | [projectId: string | undefined]): readonly StandingDirection[] {
    const all = [PRIVATE_SCOPE, ...this.#home.projects().map(({ id }) => id)];
    const directions =
      project.length === 0 ? this.#home.store().directions.list(all) : this.applying(project[0]);
    return directions.filter(({ origin, heard }) => origin === 'captain' && heard !== undefined);
  }

  /** Whoever cites a direction cites the words that it has now. */
  requireCurrent(id: string, revision: number): StandingDirection {
    const direction = this.#home.store().directions.get(bareDirectionId(id));
    if (!direction) throw new KnowledgeRefusal(`There is no direction ${PREFIX}${bareDirectionId(id)}.`);
    if (direction.revision === revision && !direction.retired) return direction;
    throw new KnowledgeRefusal(
      `The direction ${PREFIX}${direction.id} is no longer at revision ${revision}. Read it again.`,
    );
  }

  #added(
    actor: KnowledgeActor,
    { id: given, scope, text, reason, heard }: Extract<DirectionChange, { readonly op: 'add' }>,
  ): StandingDirection {
    const store = this.#home.store();
    const id = bareDirectionId(given ?? randomUUID().slice(0, 8));
    if (!ID.test(id)) throw new KnowledgeRefusal(`"${id}" can't name a direction.`);
    const known = store.directions.get(id);
    if (known) {
      const way = known.retired ? 'has ended: keep the words without that id' : 'is there already: revise it';
      throw new KnowledgeRefusal(`The direction ${PREFIX}${id} ${way}.`);
    }
    if (scope !== PRIVATE_SCOPE && !this.#home.projects().some((project) => project.id === scope)) {
      throw new KnowledgeRefusal(
        `Unknown scope "${scope}". Use captain or a repo_id from the context block.`,
      );
    }
    const same = store.directions.list([scope]).find((one) => one.text === text.trim());
    if (same) throw new KnowledgeRefusal(`These words stand already, as ${PREFIX}${same.id}.`);
    const at = this.#home.now();
    const worded = this.#worded(actor, { id, scope, text, reason, heard });
    return { id, scope, ...worded, revision: 1, retired: false, createdAt: at, updatedAt: at };
  }

  #changed(
    actor: KnowledgeActor,
    change: Exclude<DirectionChange, { readonly op: 'add' }>,
  ): StandingDirection {
    const before = this.requireCurrent(change.id, change.revision);
    const { heard: _, reason: __, ...kept } = before;
    const next = { ...kept, revision: before.revision + 1, updatedAt: this.#home.now() };
    const { reason } = change;
    const worded =
      change.op === 'revise'
        ? this.#worded(actor, { ...change, id: before.id, scope: before.scope })
        : undefined;
    const isTheirs = actor.kind === 'captain' || (actor.kind === 'steerwright' && actor.heardCaptain);
    if (before.origin === 'captain' && !isTheirs && worded?.heard === undefined) {
      throw new KnowledgeRefusal(
        `The direction ${PREFIX}${before.id} is the captain's word. It changes only when they say so.`,
      );
    }
    if (worded) return { ...next, ...worded };
    const { heard } = before;
    requireOrdinary(reason);
    return { ...next, ...(heard !== undefined && { heard }), ...(reason && { reason }), retired: true };
  }

  /** The words with what they rest on. Nothing is the captain's word that they didn't say. */
  #worded(
    actor: KnowledgeActor,
    { id, scope, ...given }: Worded & { readonly id: string; readonly scope: string },
  ): Pick<StandingDirection, 'heard' | 'origin' | 'reason' | 'text'> {
    const text = given.text.trim();
    const reason = given.reason?.trim();
    if (text === '') throw new KnowledgeRefusal('A direction needs words.');
    const heard = given.heard ?? this.#heardElsewhere({ id, scope, text });
    if (heard === undefined) requireOrdinary(text, reason);
    else requireNoKey(text, reason);
    const isTheirs = actor.kind === 'captain' || (actor.kind === 'steerwright' && actor.heardCaptain);
    return {
      text,
      origin: heard !== undefined || isTheirs ? 'captain' : 'steerwright',
      ...(heard !== undefined && { heard }),
      ...(reason && { reason }),
    };
  }

  #heardElsewhere(direction: Parameters<DirectionWitness>[0]): string | undefined {
    for (const witness of this.#witnesses) {
      const heard = witness(direction);
      if (heard !== undefined) return heard;
    }
    return undefined;
  }
}

export function bareDirectionId(id: string): string {
  return id.startsWith(PREFIX) ? id.slice(PREFIX.length) : id;
}
