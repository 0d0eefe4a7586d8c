/*
 * Lists the runs of one automation, each as a row with its words, a badge for where it stands and
 * buttons for the cards it led to. The runs come from a hook keyed by the rule's id and are drawn
 * in the order received. Clicking a card leaves the settings for the home view through the shell
 * store.
 */
import {
  settingsAutomationCard,
  settingsAutomationCardPast,
  settingsAutomationHandled,
  settingsAutomationHistory,
  settingsAutomationHistoryEmpty,
  settingsAutomationLedTo,
  settingsAutomationRetrying,
  settingsAutomationSent,
  settingsAutomationSkippedState,
  settingsAutomationWaiting,
  settingsAutomationWhenCancelled,
} from '../../../../shared/i18n/messages.ts';
import type { AutomationDelivery, AutomationRun } from '../../../../shared/records/automation.ts';
import { deliveryNote, runWords } from '../../../../shared/words/automations.ts';
import { Badge, Button } from '../../design/index.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { shellStore } from '../../state/shell.ts';
import { useOfRule } from './useAutomations.ts';

/**
 * One entry for each delivery state, enforced by the Record type. The entries are called at
 * render, so the badge takes its words then.
 */
const DELIVERY_WORDS: Readonly<Record<AutomationDelivery, () => string>> = {
  waiting: settingsAutomationWaiting,
  retrying: settingsAutomationRetrying,
  sent: settingsAutomationSent,
  handled: settingsAutomationHandled,
  cancelled: settingsAutomationWhenCancelled,
};

/** What became of an automation's runs, the newest first. */
export function RuleHistory({ ruleId }: { readonly ruleId: string }) {
  // Null and an empty list mean different things here: null draws nothing at all, while an empty
  // list draws the group with a single row saying there are no runs.
  const runs = useOfRule(ruleId, ambrovex.automation.runs);
  if (runs === null) return null;
  return (
    <SettingGroup title={settingsAutomationHistory()}>
      {runs.length === 0 ? (
        <SettingRow name="no-runs" title={settingsAutomationHistoryEmpty()} />
      ) : (
        runs.map((run) => <RunRow key={run.id} run={run} />)
      )}
    </SettingGroup>
  );
}

function RunRow({ run }: { readonly run: AutomationRun }) {
  const { id, events, screened, delivery, cards } = run;
  // A run counts as skipped when events were screened and none were left. With 0 events and 3
  // screened the badge says skipped; with 2 events and 3 screened, or with 0 and 0, it shows the
  // delivery state.
  const isSkipped = events === 0 && screened > 0;
  return (
    <SettingRow
      name={`run-${id}`}
      title={<span className="automation-run">{runWords(run)}</span>}
      line={deliveryNote(run)}
      below={
        cards.length > 0 && (
          <div className="automation-cards">
            <span>{settingsAutomationLedTo()}</span>
            {cards.map((card) => (
              <Button key={card.id} size="sm" onClick={() => openCard(card)}>
                {card.open
                  ? settingsAutomationCard({ title: card.title })
                  : settingsAutomationCardPast({ title: card.title })}
              </Button>
            ))}
          </div>
        )
      }
    >
      <Badge outline>{isSkipped ? settingsAutomationSkippedState() : DELIVERY_WORDS[delivery]()}</Badge>
    </SettingRow>
  );
}

/** Shows a card at home: in front while it is open, else as it was. */
function openCard({ id, open }: AutomationRun['cards'][number]): void {
  // Reads the store directly, since this runs in a click handler, where a hook may not be called.
  const { setView, focusCard, openPastCard } = shellStore.getState();
  setView('home');
  // A card marked open is tried in front first, and a false answer from focusCard falls back to
  // the past card. That covers a card the run list still calls open but the shell cannot focus.
  // For a card not marked open, focusCard is not called.
  if (!open || !focusCard(id)) openPastCard(id);
}
