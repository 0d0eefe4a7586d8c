/*
 * Reads the decisions view and the slot models together, and reads both again when either of them
 * reports a change.
 */
import type { DecisionsView } from '../../../../../shared/records/decisionsView.ts';
import type { SlotModelView } from '../../../../../shared/records/modelSlotsView.ts';
import { type HeldSetting, useSettingSave } from '../../../settingRows/useSettingSave.ts';

export interface DecisionFacts {
  readonly view: DecisionsView;
  readonly models: readonly SlotModelView[];
}

/** Who answers the app's small questions, with the captain's own models that could. */
export function useDecisions(): HeldSetting<DecisionFacts> {
  return useSettingSave(readDecisions, {
    follow({ refresh }) {
      const ends = [ambrovex.decisions.onChanged, ambrovex.models.onChanged].map((hear) =>
        hear(() => void refresh()),
      );
      // Each `onChanged` gives back a function that ends its listening. Both are called here, so
      // that neither goes on refreshing afterwards.
      return () => {
        for (const end of ends) end();
      };
    },
  });
}

async function readDecisions(): Promise<DecisionFacts> {
  const [view, { models }] = await Promise.all([ambrovex.decisions.get(), ambrovex.models.slots.get()]);
  return { view, models };
}
