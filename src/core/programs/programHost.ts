/*
 * Answers what a run of a script needs to know and do, out of the task record of its program. The
 * list of kept calls is put together from filed parts, refusals and questions, and each answered
 * call gets an order, so that a later run can hear the answers in the order in which an earlier
 * one did. What a run files, refuses, asks or hears goes back to the record or the crew, where the
 * next reading finds it.
 */
import { excerpt } from '../../shared/common/cutText.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import type { WorkShape } from '../../shared/records/workShape.ts';
import type { CrewHolds } from '../crew/crewCore.ts';
import type { CrewIntake } from '../crew/starting/intake.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { programAsksWake, programBoundWake } from '../wakes/programs.ts';
import { callName, type KeptCall, type NewPart, type ProgramHost } from './programRun.ts';
import { partName } from './taskCalls.ts';

export interface ProgramCrew {
  readonly tasks: Pick<TaskService, 'atomic' | 'get' | 'graph' | 'programs' | 'turns'>;
  readonly intake: Pick<CrewIntake, 'planPart'>;
  readonly inbox: Pick<InboxStore, 'enqueueWake'>;
  readonly holds: CrewHolds;
}

/** The most characters of a title that a part gets from its prompt, and of a line that a script writes. */
const TITLE_LIMIT = 80;
const LINE_LIMIT = 2_000;

const PREMIUM_REFUSED =
  'task() asks for "premium": the captain must request premium for the program first, so nothing was filed.';

/** What the script of a task reaches, read afresh from the record at each call. */
export function programHost(taskId: string, crew: ProgramCrew): ProgramHost {
  const { tasks, inbox, intake, holds } = crew;
  const program = () => tasks.graph.mustResolve(taskId);
  const facts = (): NonNullable<WorkShape['program']> => program().shape?.program ?? {};
  // Taken once, when the host is made. The other facts are read at each call, so a raised bound or
  // a new answer shows at the next look.
  const { script = '', args = null } = facts();
  return {
    script,
    args,
    calls() {
      const { heard = [], asked = [], refused = [] } = facts();
      // What the script was told keeps its place, and what came since stands behind that.
      const orderOf = (call: Pick<KeptCall, 'op' | 'call'>, at = 0) => {
        // With three names in heard, the second of them gets order 1, while a call not heard yet
        // gets 3 plus its time. So the unheard ones sort behind all the heard ones, and by time
        // among themselves.
        const place = heard.indexOf(callName(call));
        return place < 0 ? heard.length + at : place;
      };
      return [
        ...programParts(tasks, taskId).map(({ task, call, hash: digest }): KeptCall => {
          const part = { op: 'task', call, digest } as const;
          // An open task gives a call without an answer, which the script goes on waiting for. The
          // value is a function, so the result is looked up only when somebody wants it.
          return {
            ...part,
            ...(isClosedTask(task) && {
              answer: { order: orderOf(part, task.closedAt ?? 0), value: () => resultOf(task, tasks) },
            }),
          };
        }),
        ...refused.map(({ call, hash: digest, text: refusal, at }): KeptCall => {
          const part = { op: 'task', call, digest } as const;
          return { ...part, answer: { order: orderOf(part, at), refusal } };
        }),
        ...asked.map(({ call, hash: digest, answer, at }): KeptCall => {
          const question = { op: 'ask', call, digest } as const;
          const value = () => answer;
          return {
            ...question,
            ...(answer !== undefined && { answer: { order: orderOf(question, at), value } }),
          };
        }),
      ];
    },
    bound: () => facts().bound ?? 0,
    isHeld: () => program().gate !== null || holds.laneHold(taskId) !== undefined,
    // Looks at the record each time, so the same call passes once premium_ask is set on the
    // program.
    refusal: ({ intelligence }) =>
      intelligence === 'premium' && !program().shape?.premium_ask ? PREMIUM_REFUSED : undefined,
    file: async (part) => void (await intake.planPart(...plannedPart(part, program(), tasks))),
    reachedBound: (bound) =>
      void inbox.enqueueWake(STEERWRIGHT_RECIPIENT, programBoundWake(program(), bound), 'agent', taskId),
    refuse: ({ call, digest: hash, words: text }) => tasks.programs.refuse(taskId, { call, hash, text }),
    // Both writes share one atomic call: a question kept without its wake would wait for an answer
    // that nobody was told to give.
    ask: ({ call, digest: hash, words: text }) =>
      // A question that is kept isn't asked again.
      tasks.atomic(() => {
        tasks.programs.ask(taskId, { call, hash, text });
        const wake = programAsksWake(program(), call, text);
        inbox.enqueueWake(STEERWRIGHT_RECIPIENT, wake, 'agent', taskId);
      }),
    heard: (call) => tasks.programs.heard(taskId, callName(call)),
    lines: () => facts().lines ?? 0,
    write: (line) => tasks.programs.writeLine(taskId, excerpt(line, LINE_LIMIT)),
  };
}

export type PartFacts = NonNullable<WorkShape['program_part']> & { readonly task: TaskRecord };

/** The tasks that a program's script filed; others can lie under it too. */
export function programParts(tasks: Pick<TaskService, 'graph'>, programId: string): readonly PartFacts[] {
  return tasks.graph.children(programId).flatMap((task) => {
    const part = task.shape?.program_part;
    return part ? [{ ...part, task }] : [];
  });
}

/**
 * A dropped part answers null, which a script can tell from the empty text of one that ended
 * without words. A result whose value is null counts as none, and the outcome takes its place.
 */
function resultOf({ id, status, outcome }: TaskRecord, tasks: ProgramCrew['tasks']): unknown {
  if (status === 'dropped') return null;
  return tasks.turns.latestResult(id)?.value ?? outcome ?? '';
}

/**
 * Turns a part into the arguments of planPart, and the names in it into task ids. A name that no
 * filed part bears is left out without an error, so names have to be checked before.
 */
function plannedPart(
  { prompt, intelligence, label, digest: hash, call, from, after }: NewPart,
  { id: parent, repoId, shape }: TaskRecord,
  tasks: ProgramCrew['tasks'],
): Parameters<CrewIntake['planPart']> {
  const parts = new Map(
    programParts(tasks, parent).map(({ call: number, task }) => [partName(number), task]),
  );
  const source = from === undefined ? undefined : parts.get(from);
  // A part can come in twice: with after naming part0000 and part0001, and from naming part0001
  // while that is still open, part0001 stands here two times. The set around blockedBy leaves one.
  const waits = [
    // The script has heard of one that was dropped: whoever waited for it would never start.
    ...after.map((name) => parts.get(name)).filter((part) => part?.status !== 'dropped'),
    // A branch is built on once its work is finished.
    ...(source && !isClosedTask(source) ? [source] : []),
  ];
  const [firstLine = ''] = prompt.split('\n');
  return [
    {
      parent,
      title: excerpt(firstLine, TITLE_LIMIT),
      intent: { goal: prompt, userWords: '' },
      ...(repoId !== null && { repoId }),
      blockedBy: [...new Set(waits.flatMap((task) => task?.id ?? []))],
      shape: {
        program_part: {
          call,
          hash,
          ...(label !== undefined && { label }),
          ...(intelligence && { intelligence }),
        },
        ...(source && { branch_from: source.id }),
        ...(intelligence === 'premium' && shape?.premium_ask && { premium_ask: true }),
      },
    },
    intelligence ?? 'high',
  ];
}
