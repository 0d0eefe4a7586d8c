/*
 * Answers the crew's requests on four channels: the counts, the cost limit setting read and
 * written, and an operation run on a task. Calls go straight to the settings or to a crew member,
 * and no state is kept here. Writing the limit also sweeps the standing cost holds before it
 * answers.
 */
import { handlers } from '../dispatcher/handlers.ts';
import { COST_LIMIT } from '../preferences/costLimit.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { HostOperations } from './ending/operations.ts';
import type { CrewFacts } from './facts.ts';
import type { CostLimits } from './holds/costs.ts';

export interface CrewServices {
  readonly supervisor: {
    readonly members: {
      readonly operations: Pick<HostOperations, 'runTaskOp'>;
      readonly facts: Pick<CrewFacts, 'crewCounts'>;
      readonly costLimits: Pick<CostLimits, 'sweep'>;
    };
  };
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
}

export function crewHandlers({ supervisor, settings }: CrewServices) {
  return handlers({
    'amx:crew:counts': () => supervisor.members.facts.crewCounts(),
    'amx:settings:cost-limit:get': () => settings.get(COST_LIMIT),
    'amx:settings:cost-limit:set': (asks) => {
      // Stored first, as the sweep measures held tasks against the limits that stand when it runs.
      settings.set(COST_LIMIT, asks);
      // What waits for the captain's choice only because of it goes on at once.
      supervisor.members.costLimits.sweep();
      return settings.get(COST_LIMIT);
    },
    async 'amx:task:run'(task, operation, review, context) {
      const press = { review: review ?? undefined, panel: context?.panel };
      const text = await supervisor.members.operations.runTaskOp(task, operation, press);
      // A text is a refusal, even an empty one; only undefined counts as success.
      return text === undefined ? { ok: true } : { ok: false, text };
    },
  });
}
