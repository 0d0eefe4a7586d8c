import { randomUUID } from 'node:crypto';
import { type TaskActor, type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { TaskEventData } from '../../shared/records/taskEvent.ts';
import type { ReferenceTarget, TaskReferenceKind } from '../storage/tasks/referenceStore.ts';
import type { TaskCloses } from './closes.ts';
import type { TaskFiling } from './filing.ts';
import type { TaskWriter } from './taskWriter.ts';

export interface FiledForCard {
  readonly id?: string;
  readonly cardId: string;
  readonly title: string;
  readonly goal?: string;
}

/** What a task's timeline holds of a card about it: it went up, was answered, or was replied under by its crewmate. */
export interface CardEvent {
  readonly kind: 'card_raised' | 'card_resolved' | 'replied';
  readonly actor: TaskActor;
  readonly text: string;
  readonly cardId: string;
  readonly data?: TaskEventData;
}

export interface FiledQuestion {
  readonly id?: string;
  readonly title: string;
  /** The answer. */
  readonly outcome: string | null;
  /** The card that shows it. */
  readonly cardId?: string;
}

/** Files the tasks that stand for a card or for an answer, and keeps what ties other tasks to cards. */
export function cardOperations(writer: TaskWriter, filing: TaskFiling, closes: TaskCloses) {
  const { tasks, projects } = writer;

  function file(kind: 'decision' | 'operation', task: FiledForCard): TaskRecord {
    const { id = randomUUID(), cardId, title, goal } = task;
    return writer.write(() => {
      filing.create({
        id,
        kind,
        title,
        ...(goal !== undefined && { goal }),
        prompt: '',
        projectId: projects.scratch().id,
        repoId: null,
        startPolicy: 'on-request',
        gate: { kind: 'captain', ref: cardId },
        actor: 'host',
      });
      const data = { cardId, kind };
      writer.addEvent({ taskId: id, actor: 'host', kind: 'card_raised', text: title, ref: cardId, data });
      return writer.mustGet(id);
    });
  }

  function refer(taskId: string, kind: TaskReferenceKind, target: ReferenceTarget): void {
    if (tasks.references.set(taskId, kind, [target], 'host', writer.now)) writer.touched(taskId);
  }

  const tasksNaming = (cardId: string, kind: TaskReferenceKind): readonly TaskRecord[] =>
    tasks.references.namingThing(cardId, kind).flatMap(({ taskId }) => tasks.get(taskId) ?? []);

  return {
    /** Files the decision that a card asks of the captain. */
    fileDecision: (task: FiledForCard): TaskRecord => file('decision', task),

    /** Files the row of a host card that belongs to no task. */
    fileCardOperation: (task: FiledForCard): TaskRecord => file('operation', task),

    /** Adds what became of a card to its task's timeline; a task that is gone has none. */
    recordCardEvent(taskId: string, { kind, actor, text, cardId, data }: CardEvent): void {
      writer.write(() => {
        if (!tasks.has(taskId)) return;
        writer.addEvent({ taskId, actor, kind, text, ref: cardId, data: { cardId, ...data } });
      });
    },

    /** Files a question of the captain together with its answer. */
    fileQuestion({ id = randomUUID(), title, outcome, cardId }: FiledQuestion): TaskRecord {
      return writer.write(() => {
        const projectId = projects.scratch().id;
        filing.create({ id, kind: 'question', title, prompt: '', projectId, repoId: null });
        writer.patch(id, { outcome });
        if (cardId !== undefined) refer(id, 'shown-on-card', { ref: cardId, targetId: null });
        closes.close(id, { status: 'done', reason: 'answered', actor: 'steerwright' });
        return writer.mustGet(id);
      });
    },

    /** Puts another answer in the place of the one that a question was filed with. */
    answerQuestion: (taskId: string, outcome: string | null): void =>
      writer.write(() => writer.patch(taskId, { outcome })),

    openDecisionFor: (cardId: string): TaskRecord | undefined =>
      tasks.listHeldByCard(cardId, ['decision'])[0],

    /** The open task that a card's answer is filed on. */
    openCardTaskFor: (cardId: string): TaskRecord | undefined =>
      tasks.listHeldByCard(cardId, ['decision', 'operation'])[0],

    /** The open rows that stand for a card or for the captain's own step. */
    cardRows: (): readonly TaskRecord[] => tasks.listCardRows(),

    questionsShownOn: (cardId: string): readonly TaskRecord[] => tasksNaming(cardId, 'shown-on-card'),

    /** Keeps which reply under which card started a task. */
    recordStartedFromCard(taskId: string, from: { readonly cardId: string; readonly replyId: string }): void {
      writer.write(() => {
        refer(taskId, 'started-from-card', { ref: from.cardId, targetId: null });
        refer(taskId, 'started-from-reply', { ref: from.replyId, targetId: null });
      });
    },

    startedFromCard: (cardId: string): readonly TaskRecord[] => tasksNaming(cardId, 'started-from-card'),

    /** Keeps that a task's result went on to another task. */
    recordResultHandoff(taskId: string, receivingId: string): void {
      writer.write(() => {
        const target = { ref: taskHandle(writer.mustGet(receivingId)), targetId: receivingId };
        refer(taskId, 'result-went-to', target);
      });
    },

    /** The captain took the task's result, on that card. */
    recordResultChosen(taskId: string, cardId: string): void {
      writer.write(() => {
        if (tasks.has(taskId)) refer(taskId, 'result-went-to', { ref: cardId, targetId: null });
      });
    },

    /** The task that a task's result went on to, or the card on which the captain took it. */
    resultHandoffOf(taskId: string): string | undefined {
      const [handed] = tasks.references.ofKind(taskId, 'result-went-to');
      return handed?.targetId ?? handed?.ref;
    },
  };
}
