/*
 * Gathers the task tools that a delegate can serve and defines those for creating and linking
 * tasks. Each builder takes its operation from the delegate and gives undefined when it isn't
 * there; the list drops these, so a caller sees only tools that work. A run reshapes the tool's
 * snake case input into the delegate's fields and returns the answer as text. Refusals that need
 * no stored task are made here, before the operation is called.
 */
import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import { START_POLICIES } from '../../shared/records/task.ts';
import type { ToolRefusal } from './boundTool.ts';
import { optionalText, required } from './fields.ts';
import { filedFields, filedWork } from './filing.ts';
import { renderTasksQueryResult, TASKS_QUERY } from './tasksQuery.ts';
import type { TaskToolDelegate } from './taskToolDelegate.ts';
import { type ToolOfKind, toolOfKind } from './toolOfKind.ts';
import { updateTaskTool } from './updateTask.ts';

/** The task tools whose operations are there. */
export function createTaskTools<Call>(delegate: TaskToolDelegate<Call>): readonly ToolOfKind<Call>[] {
  const { query } = delegate;
  return [
    createTaskTool(delegate),
    updateTaskTool(delegate),
    linkTasksTool(delegate),
    query &&
      toolOfKind({
        kind: 'looks',
        ...TASKS_QUERY,
        // The operation returns data, which is rendered to text here. The link tool instead passes
        // its operation's words on unchanged.
        run: async (asked, call: Call) => renderTasksQueryResult(await query(asked, call)),
      }),
  ].filter((tool) => tool !== undefined);
}

/**
 * One constant is both the text that is read and the structured refusal, so they can't disagree.
 */
const UNDECLARED_PREREQUISITES: ToolRefusal = {
  kind: 'undeclared-prerequisites',
  text: 'Nothing was planned: work that starts when it is ready needs blocked_by. Name the tasks that it waits for, or give an empty list when it waits for none.',
};

function createTaskTool<Call>({ plan }: TaskToolDelegate<Call>): ToolOfKind<Call> | undefined {
  return (
    plan &&
    toolOfKind({
      kind: 'files',
      name: 'create_task',
      label: 'Create task',
      description:
        'Files a task without starting a crewmate at once. It waits for your word, or starts once nothing it waits on is open.',
      parameters: z.object({
        ...filedFields,
        parent: optionalText.describe('The task that this one is a part of.'),
        start_policy: z
          .enum(START_POLICIES)
          .optional()
          .describe('"when-ready" starts by itself; "on-request", which is usual, waits for a word.'),
        priority: z.number().optional().describe('The lower, the sooner.'),
        delivery_note: optionalText.describe('What its crewmate must know of the delivery.'),
        basis: optionalText.describe('The task whose answer or plan it is built on.'),
        ask_id: optionalText.describe(
          "The captain's message that it is filed for, when it is another than this one.",
        ),
      }),
      // ask_id is taken out by name so that it doesn't travel on inside filed.
      run: async (
        { parent, start_policy, priority, delivery_note, basis, ask_id: _, ...filed },
        call: Call,
      ) => {
        // Only a missing list is refused. An empty one passes, because it states that the task
        // waits for nothing: with [] it is planned, and without the field nothing is.
        if (start_policy === 'when-ready' && filed.blocked_by === undefined) {
          return { text: UNDECLARED_PREREQUISITES.text, refusal: UNDECLARED_PREREQUISITES };
        }
        // These two need a place of their own in the filed work: basis goes into its shape and the
        // delivery note into its intent.
        const asked = givenFields({ shape: givenFields({ basis }), deliveryNote: delivery_note });
        // parent, startPolicy and priority are set after the spread, next to the filed work and
        // not within its shape.
        const { key } = await plan(
          givenFields({ ...filedWork(filed, asked), parent, startPolicy: start_policy, priority }),
          call,
        );
        return `Planned ${key}`;
      },
    })
  );
}

function linkTasksTool<Call>({ link }: TaskToolDelegate<Call>): ToolOfKind<Call> | undefined {
  return (
    link &&
    toolOfKind({
      kind: 'acts',
      name: 'link_tasks',
      label: 'Link tasks',
      description:
        'Links two tasks, or removes the link. With "blocks", `to` neither starts nor merges until `from` closes. "related" is for work neither task is waiting on. Work never waits for itself: a cycle is refused as text.',
      parameters: z.object({
        from: required('from').describe("The first task's key or id."),
        to: required('to').describe("The second task's key or id."),
        type: z.enum(['blocks', 'related']),
        remove: z.boolean().optional().describe('True removes the link.'),
      }),
      // Nothing here looks for a cycle. That refusal has to come from link, as words, and is
      // returned like any other answer.
      run: ({ from, to, type, remove }, call: Call) => link(givenFields({ from, to, type, remove }), call),
    })
  );
}
