/*
 * Edits, pauses, resumes and deletes automations, with the current list as the common ground of
 * all lines. Where a line names one automation, toRequest looks it up through ruleIn first, so an
 * unknown id fails with the list of known ones before a request is built. The edit line reads back
 * the rules whole through told, while the others read only ids or ids with states.
 */
import { z } from 'zod';
import { type AutomationList, type AutomationRule, automationSpecSchema } from '../records/automation.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

/**
 * The tier is left to each line: an edit needs the captain's asking, while pausing, resuming and
 * deleting may also rest on the steerwright's judgment.
 */
const rules = { area: 'automation', current: 'amx:automation:list' } as const;
const id = z.string().min(1).describe("The automation's id.");

/** What comes of each is worded by whoever keeps the rules; a change that moved nothing has no words. */
const wordedByItsOwner = { trailOf: (): undefined => undefined, done: () => '' } as const;

export const automationActions = {
  'automation-edit': actionLine({
    ...rules,
    ...wordedByItsOwner,
    tier: 'asked',
    line: 'Changes an automation: its name, when it runs (spec), what it sends (prompt), or its project, null for none. "enable" turns a draft on; "reconnect" has it listen to its service as that is connected now.',
    change: 'amx:automation:save',
    value: z.strictObject({
      id,
      name: z.string().optional(),
      spec: automationSpecSchema.optional(),
      prompt: z.string().optional(),
      projectId: z.string().min(1).nullable().optional(),
      enable: z.boolean().optional(),
      reconnect: z.boolean().optional(),
    }),
    // The save request carries the whole rule, so each omitted part is filled from the current
    // one. enable and reconnect are sent only when true; false is the same as leaving them out.
    toRequest({ id: ruleId, name, spec, prompt, projectId, enable, reconnect }, current) {
      const rule = ruleIn(current, ruleId);
      // Tells three cases apart: undefined keeps the project, null is passed on to clear it, and
      // an id sets it. Using ?? here would take null for an omitted part and keep the old project.
      const project = projectId === undefined ? rule.projectId : projectId;
      return [
        {
          id: ruleId,
          name: name ?? rule.name ?? '',
          spec: spec ?? rule.spec,
          prompt: prompt ?? rule.prompt,
          ...(project !== undefined && { projectId: project }),
          ...(enable && { enable }),
          ...(reconnect && { reconnect }),
        },
      ];
    },
    readValue: told,
  }),

  'automation-state': actionLine({
    ...rules,
    ...wordedByItsOwner,
    tier: 'judgment',
    line: 'Pauses an automation, or lets it run again.',
    change: 'amx:automation:state',
    value: z.strictObject({ id, state: z.enum(['enabled', 'paused']) }),
    // ruleIn returns the rule with this same id; the lookup is there for its error on an unknown
    // one.
    toRequest: ({ id: ruleId, state }, current) => [ruleIn(current, ruleId).id, state],
    readValue: states,
  }),

  'automation-pause-all': actionLine({
    ...rules,
    ...wordedByItsOwner,
    tier: 'judgment',
    line: 'Pauses every automation that runs.',
    change: 'amx:automation:pause-all',
    value: z.strictObject({}),
    toRequest: () => [],
    readValue: states,
  }),

  'automation-delete': actionLine({
    ...rules,
    ...wordedByItsOwner,
    tier: 'judgment',
    line: 'Deletes an automation with its notes and its history.',
    change: 'amx:automation:delete',
    value: z.strictObject({ id }),
    toRequest: ({ id: ruleId }, current) => [ruleIn(current, ruleId).id],
    readValue: (current) => told(current).rules.map(({ id: ruleId }) => ruleId),
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

function ruleIn({ rules: known }: AutomationList, ruleId: string): AutomationRule {
  const rule = known.find((one) => one.id === ruleId);
  if (rule) return rule;
  // A rule without a name is listed by the first 60 characters of its prompt, so that it can still
  // be recognised beside its id.
  const names = known.map((one) => `${one.id} (${one.name ?? one.prompt.slice(0, 60)})`).join(', ');
  throw new Error(`No automation ${ruleId}. There are: ${names || 'none'}.`);
}

/** An area is read with all its lines, and one of them tells the rules whole. */
function states({ rules: known }: AutomationList) {
  return known.map(({ id: ruleId, state }) => ({ id: ruleId, state }));
}

/** The rules as Settings reads them, with what new ones can listen to. */
function told({ state, reason, rules: known, events }: AutomationList) {
  // The reason is told only while the state is "unavailable"; the rules and events are given in
  // either case.
  return { ...(state === 'unavailable' && { unavailable: reason }), rules: known, events };
}
