import type { AutomationRule } from '../../src/shared/records/automation.ts';

/** An automation as windows are told of it: the captain's own, each morning at nine. */
export function automationRule(id: string, facts: Partial<AutomationRule>): AutomationRule {
  return {
    ...{ id, state: 'enabled', prompt: `Prompt of ${id}`, captainRequested: true, revision: 1 },
    spec: { kind: 'daily', hour: 9, minute: 0 },
    ...facts,
  };
}
