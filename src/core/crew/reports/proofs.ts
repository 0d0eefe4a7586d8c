import { z } from 'zod';
import { crewmateCardId } from '../../../shared/cards/ids.ts';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { givenFields } from '../../../shared/common/givenFields.ts';
import { said, saidLine } from '../../../shared/i18n/said.ts';
import type { LiveValidation, ReviewFinding } from '../../../shared/records/liveValidation.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { proofAwaitingReader } from '../../../shared/words/liveValidation.ts';
import type { CardService } from '../../cards/cardService.ts';
import { type AppPaths, crewmateEvidenceDir, crewmateProofDir } from '../../common/paths.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { CopyOutOfReachError, type TaskCopies } from '../../tasks/taskCopies.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { requireApprovedEffect } from '../../tasks/validation/checkApprovals.ts';
import { acceptedValidation } from '../../tasks/validation/readValidation.ts';
import { type AssignedValidation, recordValidation } from '../../tasks/validation/recordValidation.ts';
import {
  type ValidationInput,
  type ValidationInputOf,
  validationInputSchema,
} from '../../tasks/validation/validationInput.ts';
import { carryKeptValidationEvidence, keepValidationEvidence } from '../../tools/validationEvidence.ts';

export interface ProofsHost {
  readonly tasks: Pick<TaskService, 'allowances' | 'atomic' | 'delivery' | 'get' | 'resolve'>;
  readonly cards: Pick<CardService, 'get' | 'isHeldBack'>;
  readonly inbox: Pick<InboxStore, 'enqueue'>;
  readonly taskCopies: Pick<TaskCopies, 'branchHead'>;
  readonly paths: AppPaths;
  readonly now: () => number;
}

/** How the title of work begins that carries on another task's branch. */
const TAKEOVER = 'Take over:';
const GONE = 'The task no longer exists; nothing was sent.';

/** Takes what reports add to the proof of a change, from the crewmate that builds it and from those who review it. */
export class CrewProofs {
  readonly #host: ProofsHost;

  constructor(host: ProofsHost) {
    this.#host = host;
  }

  /**
   * Keeps the files of what was declared, and answers what writes it together with the report. Either rejects with what its
   * author must mend, and then the report is not taken.
   */
  async take(task: TaskRecord, declared: unknown): Promise<() => void> {
    const input = validationInputSchema.safeParse(declared);
    if (!input.success) {
      throw new Error(`Validation refused: ${z.prettifyError(input.error).replaceAll('\n', ' ')}`);
    }
    const { review_of: reviewed } = task.shape ?? {};
    if (reviewed !== undefined) return () => this.#review(task, reviewed, input.data);
    const head = await this.#headOf(task);
    const kept = input.data.kind === 'run' ? await this.#keep(task.id, input.data) : input.data;
    return () => this.#build(task.id, kept, head);
  }

  /**
   * What a task that takes over another's branch takes of that one's proof with it: all, once that was accepted at the
   * version that both have. Answers what writes it together with the report, or why nothing could be taken.
   */
  async takeOver(task: TaskRecord): Promise<(() => void) | string | undefined> {
    const { tasks, paths } = this.#host;
    const { branch_from: from = '' } = task.shape ?? {};
    const origin = task.title.startsWith(TAKEOVER) ? tasks.resolve(from) : undefined;
    const { liveValidation, ...known } = origin?.delivery ?? {};
    if (!origin || !liveValidation || origin.repoId !== task.repoId || task.delivery?.liveValidation)
      return undefined;
    const head = await this.#host.taskCopies.branchHead(task).catch(() => null);
    if (head === null || !acceptedValidation(liveValidation, head).ready) return undefined;
    const kept = liveValidation.runs.flatMap(({ evidence }) => evidence);
    const place = { dir: crewmateProofDir(paths, origin.id), taskId: origin.id };
    try {
      await carryKeptValidationEvidence(kept, place, crewmateProofDir(paths, task.id));
    } catch (error) {
      return errorWords(error);
    }
    const { text, said: fact } = saidLine(
      said('taskValidationCarried', { key: taskHandle(origin), version: head.slice(0, 7) }),
    );
    const { reviewVerdict, reviewRisk, reviewFrom, reviewSha } = known;
    const review =
      reviewSha === head ? givenFields({ reviewVerdict, reviewRisk, reviewFrom, reviewSha }) : {};
    return () => {
      tasks.delivery.recordCheckFacts(task.id, { liveValidation });
      tasks.delivery.recordChangeEvidence(
        task.id,
        { validationHead: head, ...review },
        { kind: 'note', actor: 'host', text, data: { said: fact } },
      );
    };
  }

  /** Rejects unless a write that carries out a check has the captain's approval for it. */
  async consumeValidationEffect(taskId: string, effect: string): Promise<void> {
    const { tasks } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) throw new Error(GONE);
    const head = await this.#host.taskCopies.branchHead(task).catch((error: unknown) => {
      if (error instanceof CopyOutOfReachError) throw error;
      return null;
    });
    if (head === null) {
      throw new Error("The task's committed version cannot be read; validation remains held.");
    }
    // The plan, or the captain's yes, may have changed meanwhile.
    const now = tasks.get(taskId);
    if (now === undefined) throw new Error(GONE);
    const allowances = tasks.allowances.alreadyAllowed(now);
    requireApprovedEffect(now.delivery?.liveValidation, effect, allowances);
  }

  async #headOf(task: TaskRecord): Promise<string> {
    const known = (await this.#host.taskCopies.branchHead(task)) ?? task.delivery?.headSha;
    if (known !== undefined) return known;
    throw new Error(
      "The task's committed version cannot be read, so nothing of its validation was recorded.",
    );
  }

  async #keep(taskId: string, run: ValidationInputOf<'run'>): Promise<ValidationInput> {
    const { paths } = this.#host;
    const evidenceDir = crewmateEvidenceDir(paths, taskId);
    const kept = await keepValidationEvidence(run, {
      dir: crewmateProofDir(paths, taskId),
      taskId,
      evidenceDir,
    });
    return { ...run, evidence: [...(kept.evidence ?? [])] };
  }

  #build(taskId: string, given: ValidationInput, head: string): void {
    const { tasks, now } = this.#host;
    const { input, ...shown } = given.kind === 'decision' ? this.#asked(taskId, given) : { input: given };
    const allowances = tasks.allowances.alreadyAllowed({ id: taskId });
    const record = tasks.get(taskId)?.delivery?.liveValidation;
    const liveValidation = recordValidation(record, input, { head, ...shown, allowances, now: now() });
    tasks.atomic(() => {
      tasks.delivery.recordCheckFacts(taskId, { liveValidation });
      if (input.kind === 'run') tasks.delivery.recordChangeEvidence(taskId, { validationHead: head });
    });
  }

  /** The decision with the full id of its card, and with the offer of it that asks. */
  #asked(taskId: string, input: ValidationInputOf<'decision'>) {
    const { cards } = this.#host;
    const card = cards.get(crewmateCardId(taskId, input.card));
    if (!card?.actions.some(({ id }) => id === input.action)) {
      throw new Error(
        `Decision refused: you have no open card ${input.card} with an action ${input.action}. Put the card up first.`,
      );
    }
    const { id, offerId, lifecycleId: opening = '' } = card;
    const isShown = offerId !== undefined && !cards.isHeldBack(id);
    return {
      input: { ...input, card: id },
      ...(isShown ? { offer: offerId } : { awaited: givenFields({ opening, behind: offerId }) }),
    };
  }

  /** What the reviewer found stands on the builder's record: careful work goes on only with that. */
  #review(reviewer: TaskRecord, reviewed: string, input: ValidationInput): void {
    const { tasks, inbox, now } = this.#host;
    const builder = tasks.resolve(reviewed);
    if (builder === undefined) throw new Error(`The reviewed task ${reviewed} is gone.`);
    const record = builder.delivery?.liveValidation;
    const assigned = assignedTo(reviewer, record);
    const context = { head: assigned.head, reviewer: assigned, now: now() };
    const liveValidation = recordValidation(record, input, context);
    if (input.kind !== 'review') return;
    const { verdict, risk } = input;
    const data = { verdict, head: assigned.head };
    const text = `${taskHandle(reviewer)} reviewed ${assigned.head.slice(0, 7)}: ${verdict}.`;
    const judged = {
      ...{ reviewVerdict: verdict, reviewRisk: risk, reviewSha: assigned.head },
      ...{ reviewFrom: reviewer.id, reviewCarrySha: undefined },
    };
    tasks.atomic(() => {
      tasks.delivery.recordCheckFacts(builder.id, { liveValidation });
      tasks.delivery.recordChangeEvidence(builder.id, isOvertaken(builder, assigned.head) ? {} : judged, {
        kind: 'note',
        actor: 'host',
        text,
        data,
      });
      const fixes = isClosedTask(builder) ? [] : fixesOf(record, input, assigned);
      if (fixes.length > 0) inbox.enqueue(builder.id, fixWords(assigned.head, fixes), builder.id, 'agent');
    });
  }
}

/** Whether the builder's newest version is judged already, and a late review of another one says nothing of it. */
function isOvertaken({ delivery }: TaskRecord, head: string): boolean {
  const { headSha, reviewSha, reviewCarrySha } = delivery ?? {};
  return headSha !== undefined && headSha !== head && [reviewSha, reviewCarrySha].includes(headSha);
}

/**
 * What a reviewer finds again at a version that it has judged before, and where the plan as written is the way: nobody has to
 * decide that once more.
 */
function fixesOf(
  record: LiveValidation | undefined,
  { findings = [] }: ValidationInputOf<'review'>,
  { head, from }: AssignedValidation,
): readonly ReviewFinding[] {
  const earlier = record?.reviews.some(
    (review) => review.head === head && review.from === from && review.findings !== undefined,
  );
  return earlier ? findings.filter(({ way }) => way === 'as-planned') : [];
}

function fixWords(head: string, fixes: readonly ReviewFinding[]): string {
  return [
    `The review of your work at ${head.slice(0, 7)} still finds what departs from the approved plan. The plan holds as it is written, so mend this:`,
    ...fixes.map(({ what }) => `- ${what}`),
  ].join('\n');
}

/** Recorded proof of careful work that waits for its reviewer, while no review is under way. */
export function unreadProof(
  tasks: Pick<TaskService, 'graph' | 'policiesOf'>,
  task: TaskRecord,
): ReturnType<typeof proofAwaitingReader> {
  const { liveValidation, headSha } = task.delivery ?? {};
  if (liveValidation === undefined || tasks.policiesOf(task).rigor.value !== 'reviewed') return undefined;
  if (tasks.graph.hasOpenReview(task.id)) return undefined;
  return proofAwaitingReader(
    liveValidation,
    () => acceptedValidation(liveValidation, headSha ?? ''),
    headSha,
  );
}

/** The pair that a reviewer was given as it began: what the builder recorded since is for the next review. */
function assignedTo(
  { delivery, startedAt, id }: TaskRecord,
  record: LiveValidation | undefined,
): AssignedValidation {
  const head = delivery?.headSha;
  if (head === undefined) throw new Error(`Review ${id} was assigned no version.`);
  const isRead = ({ at = 0 }: { readonly at?: number | undefined }) => at <= (startedAt ?? Infinity);
  return {
    head,
    revision: record?.runs.filter(isRead).length ?? 0,
    scenarioRevision: record?.plans.findLast(isRead)?.revision ?? 0,
    from: id,
  };
}
