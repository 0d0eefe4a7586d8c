/*
 * Lets the steerwright make a schedule and cancel one. To make one, the flat arguments are checked
 * against each other and turned into a single spec, which the scheduler stores and arms; the
 * answer is a JSON record of the rule. Cancelling looks the rule up and sends the deletion through
 * the app's requests. Both note a line on the turn, and both look at the turn's origin to tell
 * what the captain asked for from what they didn't.
 */
import { z } from 'zod';
import {
  automationCancelledLine,
  automationDraftLine,
  automationMadeLine,
} from '../../../shared/i18n/messages.ts';
import type { AutomationSpec } from '../../../shared/records/automation.ts';
import type { Scheduler } from '../../automations/scheduler.ts';
import type { ScheduleRule } from '../../storage/schedules/ruleRow.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { isoTime, optionalText, required } from '../../tools/fields.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import { appActor } from './appActor.ts';
import type { AppRequests } from './appRequests.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface ScheduleToolOwners {
  readonly scheduler: Pick<Scheduler, 'armed' | 'create' | 'rule' | 'whenOf'>;
  readonly tasks: { readonly projects: Pick<TaskService['projects'], 'byKey' | 'get'> };
  readonly appRequests: Pick<AppRequests, 'ask'>;
}

/**
 * A day's place here is the number kept in a weekly spec, from sunday 0 to saturday 6 as in
 * Date.getDay. Another order would move schedules to other days.
 */
const DAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'] as const;
/**
 * Takes "00:00" to "23:59" with two digits on each side: "09:05" passes, "9:05" and "24:00" don't.
 * clockSpec splits the text without a check of its own and relies on this.
 */
const CLOCK = /^([01]\d|2[0-3]):([0-5]\d)$/;

/**
 * All but the prompt are optional, so a call with two ways of saying when, or with none, gets
 * through the schema. specOf refuses those.
 */
const parameters = z.object({
  prompt: required('prompt').describe(
    'What you are told at each run, for a reader who knows nothing of this conversation. {{time}}, {{zone}}, {{missed}} and {{events}} in it are filled in.',
  ),
  every_minutes: z.int().optional().describe('Runs again and again, 15 minutes apart at least.'),
  at: isoTime.optional().describe('Runs once, at this ISO time.'),
  time: z
    .string()
    .regex(CLOCK, 'give a time such as "09:30"')
    .optional()
    .describe('Runs each day at this time, such as "09:30".'),
  days: z.array(z.enum(DAYS)).min(1).optional().describe('With time: only on these days.'),
  time_zone: optionalText.describe(
    'With time: such as "Europe/Lisbon". Without it, the clock of this computer.',
  ),
  on_event: optionalText.describe(
    'Runs whenever something happens outside: the service, a slash and the event, such as "github/workflow_run_failed". app_state lists them in the area automation.',
  ),
  filter: z
    .record(z.string(), z.string())
    .optional()
    .describe('With on_event: what narrows it, such as {"repository": "owner/name", "branch": "main"}.'),
  only_if: optionalText.describe('With on_event: a condition in words that an event has to meet.'),
  name: optionalText.describe('A few words by which the user knows it.'),
  project: optionalText.describe('The key of the project that its work belongs to.'),
  draft: z.boolean().optional().describe('Saved without running, for the user to turn on in Settings.'),
});
type Asked = z.output<typeof parameters>;

/** What runs later, or again and again, without the captain having to ask. */
export function scheduleTools({
  scheduler,
  tasks,
  appRequests,
}: ScheduleToolOwners): readonly SteerwrightTool[] {
  return [
    toolOfKind({
      kind: 'acts',
      name: 'schedule_prompt',
      label: 'Schedule',
      description:
        'Has you woken with a prompt later: again and again, at a time of day, once, or whenever something happens outside. Say when with exactly one of every_minutes, at, time and on_event. One that the user did not ask for in this turn is a draft until they turn it on.',
      parameters,
      run: async (asked, { turn, took }: SteerwrightCall) => {
        // Resolved before the scheduler is called, so an unknown project throws and leaves no
        // rule.
        const projectId = asked.project === undefined ? undefined : projectOf(asked.project, tasks.projects);
        // A rule made in a scheduled turn comes out as a draft even where draft was left out.
        const isAsked = turn.origin === 'captain-turn';
        const made = scheduler.create(specOf(asked), asked.prompt, isAsked, asked.name, projectId, {
          draft: asked.draft === true,
        });
        const fill = { prompt: made.prompt };
        // Reads the state of the rule and not asked.draft, since the origin of the turn can make a
        // draft too.
        const line = made.state === 'draft' ? automationDraftLine(fill) : automationMadeLine(fill);
        took({ kind: 'record', ref: made.id, line });
        // Built from the rule that armed resolves to, not from the one that create returned.
        return JSON.stringify(recordOf(await scheduler.armed(made), scheduler));
      },
    }),
    toolOfKind({
      kind: 'acts',
      name: 'cancel_schedule',
      label: 'Cancel schedule',
      description:
        'Deletes an automation, with its notes and its history. app_state lists them with their ids in the area automation.',
      parameters: z.object({ id: required('id') }),
      run: async ({ id }, { turn, took }: SteerwrightCall) => {
        // Read ahead of the deletion, because the line noted afterwards needs the prompt. An
        // unknown id gets a text as its answer, not an error.
        const rule = scheduler.rule(id);
        if (rule === undefined) return 'false: there is no such automation.';
        const evidence = turn.origin === 'captain-turn' ? 'asked' : 'judgment';
        // The action and the evidence follow the spread, so they win over fields of the same name
        // in it.
        const actor = { ...appActor(turn), action: 'automation-delete', evidence } as const;
        await appRequests.ask('amx:automation:delete', [id], actor);
        // Noted only once the request has resolved; if it rejects, the turn shows no cancelled
        // schedule.
        took({ kind: 'record', ref: id, line: automationCancelledLine({ prompt: rule.prompt }) });
        return 'true';
      },
    }),
  ];
}

function projectOf(reference: string, projects: ScheduleToolOwners['tasks']['projects']): string {
  // Tries the reference as a key first and as an id second. An archived project ends in the same
  // error as one that doesn't exist.
  const project = projects.byKey(reference) ?? projects.get(reference);
  if (project && project.archivedAt === null) return project.id;
  throw new Error(`No project "${reference}"; use a project key from the backlog or tasks with projects.`);
}

function specOf(asked: Asked): AutomationSpec {
  const { every_minutes: minutes, at, time, on_event: onEvent, filter, only_if: waitsFor } = asked;
  // Counts what was given, not what is truthy, so a 0 for every_minutes is still a way. With
  // every_minutes and time the length is 2, with neither at nor the others 0, and both are
  // refused.
  const ways = [minutes, at, time, onEvent].filter((way) => way !== undefined);
  if (ways.length !== 1)
    throw new Error('Say when it runs with exactly one of every_minutes, at, time and on_event.');
  // What is left out in silence would run at other times than the user asked for.
  if (time === undefined && (asked.days ?? asked.time_zone) !== undefined) {
    throw new Error('days and time_zone go with time alone.');
  }
  // The ?? picks whichever of the two is given, so one alone trips the check: time "09:05" with
  // only_if throws here.
  if (onEvent === undefined && (filter ?? waitsFor) !== undefined) {
    throw new Error('filter and only_if go with on_event alone.');
  }
  // Exactly one way is left by now, so the order of these returns decides nothing, and past them
  // it has to be on_event.
  if (minutes !== undefined) return { kind: 'every', minutes };
  if (at !== undefined) return { kind: 'once', at: Date.parse(at) };
  if (time !== undefined) return clockSpec(time, asked);
  // Splits at the first slash only, as the group captures all the rest: "github/a/b" gives
  // "github" and "a/b". Without a slash the event is an empty string.
  const [integration = '', event = ''] = (onEvent ?? '').split(/\/(.*)/s);
  // The filter and the condition are left out when not given, so the spec has no keys that hold
  // undefined.
  return {
    ...{ kind: 'event', integration, event },
    ...(filter && { filter }),
    ...(waitsFor !== undefined && { waitsFor }),
  };
}

function clockSpec(time: string, { days, time_zone: timeZone }: Asked): AutomationSpec {
  // "09:05" becomes 9 and 5.
  const [hour = 0, minute = 0] = time.split(':').map(Number);
  const clock = { hour, minute, ...(timeZone !== undefined && { timeZone }) };
  if (days === undefined) return { kind: 'daily', ...clock };
  // The Set drops a day named twice and keeps the order given: friday, monday, friday gives [5,
  // 1].
  return { kind: 'weekly', days: [...new Set(days.map((day) => DAYS.indexOf(day)))], ...clock };
}

/** The rule as the steerwright reads what it made. */
function recordOf(rule: ScheduleRule, scheduler: Pick<Scheduler, 'whenOf'>) {
  const { id, name, state, prompt, nextFire, failing } = rule;
  // The next run shows only for an enabled rule that has one, so a draft carries none. Of a
  // failure, just the reason is passed on.
  return {
    ...{ id, name, state, prompt, when: scheduler.whenOf(rule) },
    ...(state === 'enabled' && nextFire !== undefined && { next: new Date(nextFire).toISOString() }),
    ...(failing && { failing: failing.reason }),
  };
}
