import { useMemo } from 'react';
import { titleOf } from '../../../../shared/cards/words.ts';
import {
  shellBringBackEvery,
  shellGreeting,
  shellNothingWaits,
  shellPutAside,
} from '../../../../shared/i18n/messages.ts';
import { isCrewmate } from '../../../../shared/stage/crewTask.ts';
import { Button } from '../../design/index.ts';
import { CardStack } from '../../stage/CardStack.tsx';
import { isGateOpen } from '../../state/home/firstRunSlice.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { cardsAside, shownEntry } from '../../state/stack/stack.ts';
import { HomeSteerwright } from './HomeSteerwright.tsx';

/** The middle of the home screen: the card stack, or the steerwright with a greeting while no card is up. */
export function Stage() {
  const isEmpty = useShellStore((state) => shownEntry(state) === undefined);
  const hasAnswered = useShellStore((state) => state.firstRunSettled);
  const isAsked = useShellStore(isGateOpen);
  const isCrewOut = useShellStore(({ board }) => board?.tasks.some(isCrewmate) ?? false);
  return (
    <div className="window-stage" inert={isAsked}>
      <HomeSteerwright>
        {isEmpty && (
          // Nothing is said of cards before the home has told of them, nor to somebody who has no steerwright yet; the room
          // is taken all the same.
          <div className="stage-greeting" data-shown={hasAnswered && !isAsked} data-crew-out={isCrewOut}>
            <h1>{shellGreeting()}</h1>
            <CardsAside />
          </div>
        )}
      </HomeSteerwright>
      <CardStack />
    </div>
  );
}

/** More of them would take the whole stage. */
const ASIDE_SHOWN = 3;

/** What the captain put aside, to be brought back from here; without any, that nothing waits. */
function CardsAside() {
  const cards = useShellStore((state) => state.cards);
  const heldBackCardIds = useShellStore((state) => state.heldBackCardIds);
  const aside = useMemo(() => cardsAside({ cards, heldBackCardIds }), [cards, heldBackCardIds]);
  if (aside.length === 0) return <p>{shellNothingWaits()}</p>;
  const { bringBackCard, bringBackEveryCard } = shellStore.getState();
  return (
    <>
      <p>{shellPutAside({ count: aside.length })}</p>
      <div className="stage-aside" data-cards-aside>
        {aside.slice(0, ASIDE_SHOWN).map((card) => (
          <Button key={card.id} onClick={() => void bringBackCard(card.id)}>
            <span dir="auto">{titleOf(card)}</span>
          </Button>
        ))}
        {aside.length > 1 && (
          <Button variant="ghost" onClick={() => void bringBackEveryCard()}>
            {shellBringBackEvery()}
          </Button>
        )}
      </div>
    </>
  );
}
