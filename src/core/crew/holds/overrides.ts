import type { HoldOverride } from '../../../shared/records/holdOverride.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { OVERRIDE_REFUSED, overrideRefusal } from '../../../shared/words/holds.ts';
import { passesOf } from '../../../shared/words/overrides.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import { type CrewSteering, SUPERVISOR_STEER } from '../crewCore.ts';
import { type Citation, type CitedWordsHost, citedCaptainWords } from './citedWords.ts';

export interface DeclaredOverride extends Pick<HoldOverride, 'holds' | 'until' | 'direction'> {
  /** The captain's own, as they are cited. */
  readonly words: string;
  /** They are a click to merge. */
  readonly mergeClick?: true | undefined;
}

/** What became of it, in words for the steerwright. */
export interface OverrideAnswer {
  readonly ok: boolean;
  readonly text: string;
}

/** The project directions that the captain gave. */
export interface Directions {
  /** The revision that a direction is at; nothing for one that is gone. */
  revisionOf(id: string): number | undefined;
}

export interface OverridesHost extends CitedWordsHost {
  readonly tasks: Pick<
    TaskService,
    'allowances' | 'atomic' | 'delivery' | 'get' | 'graph' | 'listLive' | 'timeline'
  >;
  readonly inbox: Pick<InboxStore, 'isPaused'>;
  readonly steer: Pick<CrewSteering, 'keep'>;
  readonly now: () => number;
}

/**
 * Keeps the words of the captain's that outlast one click: what passes soft holds on a task, one at a time, and what they
 * allowed its crewmate. Only the steerwright ends them, and whoever may have read them hears of it.
 */
export class CaptainOverrides {
  readonly #host: OverridesHost;
  #directions: Directions | undefined;

  constructor(host: OverridesHost) {
    this.#host = host;
  }

  /** From now on an override may rest on a direction. */
  readsDirections(directions: Directions): void {
    this.#directions = directions;
  }

  /** Puts the override in place of the one that stands, or refuses it and leaves everything as it was. */
  declareOverride(taskId: string, declared: DeclaredOverride): OverrideAnswer {
    const task = this.#host.tasks.graph.mustResolve(taskId);
    const { holds, until, direction } = declared;
    const words = declared.words.trim();
    const head = until === 'version' ? task.delivery?.headSha : undefined;
    const refusal = overrideRefusal(holds) ?? this.#refusal(task, { ...declared, words });
    if (refusal !== undefined) {
      const isWhole = refusal.startsWith(OVERRIDE_REFUSED);
      return { ok: false, text: isWhole ? refusal : `${OVERRIDE_REFUSED} ${refusal}` };
    }
    const override: HoldOverride = {
      ...{ words, holds: [...new Set(holds)], until, at: this.#host.now() },
      ...(head !== undefined && { head }),
      ...(direction && { direction }),
    };
    this.#change([taskId], { facts: { kind: 'task-override-changed', override } }, () =>
      this.#host.tasks.delivery.recordPermissionRecords(taskId, { override }),
    );
    return { ok: true, text: `Recorded the captain's override: "${words}" passes ${passesOf(override)}.` };
  }

  withdrawOverride(taskId: string): OverrideAnswer {
    const task = this.#host.tasks.graph.mustResolve(taskId);
    const override = task.delivery?.override;
    if (override === undefined) return { ok: false, text: `No override stands on ${taskHandle(task)}.` };
    this.#end(taskId, override, { withdrawn: true });
    return { ok: true, text: `Took back the captain's override on ${taskHandle(task)}.` };
  }

  /** Ends what rested on a direction that changed or is gone. */
  directionChanged(id: string): void {
    for (const { id: taskId, delivery } of this.#host.tasks.listLive()) {
      const { override } = delivery ?? {};
      if (override?.direction?.id !== id) continue;
      if (override.direction.revision === this.#directions?.revisionOf(id)) continue;
      this.#end(taskId, override, { directionChanged: true });
    }
  }

  /** Takes back the yes that was given on a card. The task is the one that it was given on, whoever reads it since. */
  withdrawAllowance(taskId: string, card: string): OverrideAnswer {
    const { tasks } = this.#host;
    const task = tasks.graph.mustResolve(taskId);
    const cardId = card.trim();
    const yes = task.delivery?.captainAllowances?.find((one) => one.card === cardId);
    if (yes === undefined) {
      const text = `No yes of the captain's stands on ${taskHandle(task)} under card ${cardId}, so nothing changed.`;
      return { ok: false, text };
    }
    const { words, covers } = yes;
    const readers = tasks.allowances.workLine(taskId).flatMap(({ id, status }) => {
      return id === taskId || status === 'active' ? id : [];
    });
    this.#change(readers, { facts: { kind: 'allowance-taken-back', words, covers } }, () =>
      tasks.delivery.withdrawAllowance(taskId, cardId),
    );
    return { ok: true, text: `Took back the captain's yes on ${taskHandle(task)}: ${words}.` };
  }

  /** Words of the captain's that an override, or another record of what they said, may rest on. */
  citedCaptainWords(taskId: string, source: string, partOf?: string): Citation {
    return citedCaptainWords(this.#host, this.#host.tasks.graph.mustResolve(taskId), source, partOf);
  }

  #refusal(task: TaskRecord, { words, until, direction, mergeClick }: DeclaredOverride): string | undefined {
    const key = taskHandle(task);
    if (isClosedTask(task)) return `${key} is closed.`;
    if (mergeClick) {
      return "The captain's click to merge approves that one merge and passes no hold of any other.";
    }
    if (words === '') return 'There are no words of the captain that it could rest on.';
    if (until === 'version' && task.delivery?.headSha === undefined) {
      return `${key} has no version yet that it could be for.`;
    }
    if (direction === undefined) return undefined;
    if (this.#directions === undefined) return 'There are no project directions yet that it could rest on.';
    const { id, revision } = direction;
    if (this.#directions.revisionOf(id) === revision) return undefined;
    return `d:${id} is no longer at revision ${revision}`;
  }

  #end(taskId: string, override: HoldOverride, how: { withdrawn: true } | { directionChanged: true }): void {
    this.#change([taskId], { facts: { kind: 'task-override-changed', override, ...how } }, () =>
      this.#host.tasks.delivery.recordPermissionRecords(taskId, { override: undefined }),
    );
  }

  /** Writes the change together with the words of it for these tasks' crewmates, or neither. */
  #change(taskIds: readonly string[], wake: TypedWake, write: () => void): void {
    const { tasks, steer, inbox } = this.#host;
    const told = taskIds.filter((id) => !isClosedTask(tasks.get(id) ?? { status: 'dropped' }));
    const handOvers = tasks.atomic(() => {
      write();
      return told.map((id) => ({ id, handOver: steer.keep(id, wake, SUPERVISOR_STEER) }));
    });
    // A crewmate that was stopped reads it with the next words.
    for (const { id, handOver } of handOvers) if (!inbox.isPaused(id)) void handOver(true);
  }
}
