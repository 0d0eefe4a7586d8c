/*
 * Shows the place of the shown card in the visible stack, with buttons to its neighbours, dots for
 * unread entries on either side and a button for new cards. Each figure is derived from the shell
 * store by its own selector, and the buttons call the store's actions directly. Nothing is drawn
 * for fewer than two entries.
 */
import { formatNumber } from '../../../shared/i18n/language.ts';
import {
  cardViewNewCards,
  cardViewNextCard,
  cardViewPosition,
  cardViewPreviousCard,
  commandCardsNextNew,
} from '../../../shared/i18n/messages.ts';
import { useKeyCap } from '../cards/frame/CardCorner.tsx';
import { ChevronGlyph, IconButton } from '../design/index.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { isNewEntry, shownEntry, unreadAround, visibleStack } from '../state/stack/stack.ts';

/** Where the shown entry stands on the stack, the way to its neighbours, and what is new. */
export function CardPager() {
  const count = useShellStore((state) => visibleStack(state).length);
  // Counts from 1 for the reader. It is 0 when nothing is shown, and also when the shown entry
  // isn't in the visible stack, as indexOf then gives -1.
  const place = useShellStore((state) => {
    const shown = shownEntry(state);
    return shown ? visibleStack(state).indexOf(shown) + 1 : 0;
  });
  const before = useShellStore((state) => unreadAround(state).before);
  const after = useShellStore((state) => unreadAround(state).after);
  // The shown entry is left out even if it is still new, since the button leads to the others.
  const news = useShellStore((state) => {
    const shown = shownEntry(state);
    return visibleStack(state).filter((entry) => entry !== shown && isNewEntry(state, entry)).length;
  });
  const previousKey = useKeyCap('cards.previous');
  const nextKey = useKeyCap('cards.next');
  // Only actions are taken from this snapshot. State that is displayed has to come through the
  // hooks above, or the pager wouldn't redraw when it changes.
  const { prevCard, nextCard, showNewCard } = shellStore.getState();
  // This return has to stay below every hook, because React needs the same hooks in the same order
  // on each render.
  if (count < 2) return null;
  return (
    <nav className="card-pager" data-card-pager>
      <div className="card-pager-pill">
        <IconButton
          size="sm"
          label={cardViewPreviousCard()}
          hint={previousKey}
          data-key-command="cards.previous"
          onClick={prevCard}
        >
          <span className="card-pager-back">
            <ChevronGlyph size={14} />
          </span>
        </IconButton>
        <NewDots count={before} />
        <span className="card-pager-place">
          {cardViewPosition({ place: formatNumber(place), count: formatNumber(count) })}
        </span>
        <NewDots count={after} />
        <IconButton
          size="sm"
          label={cardViewNextCard()}
          hint={nextKey}
          data-key-command="cards.next"
          onClick={nextCard}
        >
          <span className="card-pager-on">
            <ChevronGlyph size={14} />
          </span>
        </IconButton>
      </div>
      {news > 0 && (
        <button
          type="button"
          className="card-pager-news"
          title={commandCardsNextNew()}
          data-key-command="cards.next-new"
          onClick={showNewCard}
        >
          {cardViewNewCards({ count: news })}
        </button>
      )}
    </nav>
  );
}

/** One dot for each new entry on that side, as far as they can be told apart. */
function NewDots({ count }: { readonly count: number }) {
  // Caps the dots at three: a count of 2 gives two dots and a count of 5 gives three.
  const dots = Array.from({ length: Math.min(count, 3) }, (_, place) => place);
  return (
    <span className="card-pager-dots" aria-hidden="true">
      {dots.map((place) => (
        <i key={place} />
      ))}
    </span>
  );
}
