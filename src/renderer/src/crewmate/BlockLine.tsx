import {
  crewmateCard,
  crewmatePlan,
  crewmateProgress,
  crewmatePullRequest,
  crewmateReport,
  crewmateShowCard,
} from '../../../shared/i18n/messages.ts';
import type { CrewBlock, CrewLineOf } from '../../../shared/records/crewTranscript.ts';
import { Button, Label } from '../design/index.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { cardOfBlock } from './crewState.ts';
import { Line } from './Line.tsx';

const LABELS: Readonly<Record<CrewBlock['block'], () => string>> = {
  plan: crewmatePlan,
  progress: crewmateProgress,
  report: crewmateReport,
  card: crewmateCard,
  'pull-request': crewmatePullRequest,
};

/** What the crewmate did with one of the app's own tools. */
export function BlockLine({ taskId, line }: { readonly taskId: string; readonly line: CrewLineOf<'block'> }) {
  const { id, kind, block, title = '', text = '', items = [] } = line;
  const cardId = useShellStore(({ cards }) =>
    block === 'card' ? cardOfBlock(line, taskId, cards) : undefined,
  );
  return (
    <Line kind={kind} id={id}>
      <section className="crewmate-block" data-crew-block={block}>
        <Label>{LABELS[block]()}</Label>
        {title !== '' && (
          <p className="crewmate-block-title" dir="auto">
            {title}
          </p>
        )}
        {text !== '' && <p dir="auto">{text}</p>}
        {items.length > 0 && (
          <ol>
            {items.map(({ label, state }, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a plan that was made doesn't change.
              <li key={place} data-state={state} dir="auto">
                {label}
              </li>
            ))}
          </ol>
        )}
        {cardId !== undefined && (
          <Button size="sm" onClick={() => showCard(cardId)}>
            {crewmateShowCard()}
          </Button>
        )}
      </section>
    </Line>
  );
}

/** A card that has left the stack opens as it last stood; one that was put aside comes back. */
function showCard(cardId: string): void {
  const { focusCard, openPastCard } = shellStore.getState();
  if (!focusCard(cardId)) openPastCard(cardId);
}
