/*
 * Draws the find field of one card and keeps its count, the shown match and the lit words in step
 * with what is typed and with what changes in the card. New words start a search through the
 * card's `Finding` and go to the first match; a change in the card searches again after a pause
 * and keeps the place. A step waits for the newest search, then moves the place on, around the
 * ends. Total and place are held twice: in a ref for async code and in state for drawing.
 */
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { formatNumber } from '../../../../shared/i18n/language.ts';
import {
  findClose,
  findCount,
  findNext,
  findNoMatches,
  findPrevious,
  findWordsToFind,
} from '../../../../shared/i18n/messages.ts';
import { ChevronGlyph, CloseGlyph, IconButton, isComposing } from '../../design/index.ts';
import { takeEscape } from '../../frameRealm/escapeInFrame.ts';
import { useKeyCap } from '../frame/CardCorner.tsx';
import { Finding } from './finding.ts';
import './CardFind.css';

/** How long a card may change before its words are looked for anew. */
const CHANGE_PAUSE_MS = 200;
const CARD = '[data-stage-entry]';

interface Found {
  /**
   * Zero also stands for a search without a match; `shown` is then 0 as well and points at
   * nothing.
   */
  readonly total: number;
  /** The place of the shown match among all. */
  readonly shown: number;
}

/** The field that finds words in the card that it stands in. */
export function CardFind({ onClose }: { readonly onClose: () => void }) {
  const field = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLInputElement>(null);
  const finding = useRef<Finding>(undefined);
  const [words, setWords] = useState('');
  const [found, setFound] = useState<Found>();
  // The steps and searches read this and not `found`, since they go on after an `await`, where the
  // state of their render may be old. Two quick presses would otherwise both start from the same
  // match.
  const last = useRef<Found>({ total: 0, shown: 0 });
  const looking = useRef<Promise<void>>(undefined);
  const previousKey = useKeyCap('find.previous');
  const nextKey = useKeyCap('find.next');

  // A layout effect runs before the plain effects below, so the `Finding` is there when the first
  // search asks for it. Its end takes the lights off the card again.
  useLayoutEffect(() => {
    const card = field.current?.closest(CARD);
    if (card) finding.current = new Finding(card);
    input.current?.focus({ preventScroll: true });
    return () => finding.current?.end();
  }, []);
  const close = useRef(onClose);
  // The Escape handler is set up once, so it reads the newest `onClose` from here and not the one
  // of the first render.
  close.current = onClose;
  useEffect(
    () =>
      takeEscape((pressedOn) => {
        // With the focus on nothing in particular the press lands on the body, and that counts as
        // this card too. A press inside another card leaves this field open.
        const isInCard =
          pressedOn === document.body || pressedOn?.closest(CARD) === field.current?.closest(CARD);
        if (isInCard) close.current();
        return isInCard;
      }),
    [],
  );

  useEffect(() => {
    const look = async (isNew: boolean) => {
      const total = await finding.current?.look(words);
      // A newer search has overtaken this one, so total and place are left for that one to set.
      if (total === undefined) return;
      // The place survives a change of the card unless the matches run out before it: at place 4
      // of 5, a card that now has 3 matches gives min(4, 2) = 2, its last one. Without matches it
      // falls to 0.
      const shown = isNew ? 0 : Math.min(last.current.shown, Math.max(0, total - 1));
      last.current = { total, shown };
      setFound(last.current);
      // Whoever reads on while the card changes isn't taken back to the match.
      if (total > 0) finding.current?.show(shown, isNew);
    };
    looking.current = look(true);
    // The returned function is the effect's cleanup: on new words it drops a waiting repeat that
    // would still search for the old ones.
    return followCard(field.current, () => {
      looking.current = look(false);
    });
  }, [words]);

  const step = async (by: 1 | -1) => {
    // Whoever types quickly goes on from what is still being looked for.
    await looking.current;
    const { total, shown } = last.current;
    // Goes before the remainder below, which would be `NaN` for a total of 0.
    if (total === 0) return;
    // The total is added because a remainder in JavaScript keeps the minus sign: back from place 0
    // of 5 is (0 - 1 + 5) % 5 = 4, the last match, and on from 4 is 5 % 5 = 0.
    last.current = { total, shown: (shown + by + total) % total };
    setFound(last.current);
    finding.current?.show(last.current.shown, true);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // An Enter that ends a composition, as when writing Japanese, picks characters and must not
    // step.
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return;
    event.preventDefault();
    void step(event.shiftKey ? -1 : 1);
  };
  return (
    <div ref={field} className="card-find" data-card-find>
      <input
        ref={input}
        type="text"
        autoComplete="off"
        spellCheck={false}
        dir="auto"
        aria-label={findWordsToFind()}
        value={words}
        onChange={({ currentTarget }) => setWords(currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      <span className="card-find-count" role="status">
        {words.trim() !== '' && found && countWords(found)}
      </span>
      <IconButton
        size="sm"
        label={findPrevious()}
        hint={previousKey}
        data-find-step="previous"
        data-key-command="find.previous"
        onClick={() => void step(-1)}
      >
        <span className="card-step-back">
          <ChevronGlyph size={14} />
        </span>
      </IconButton>
      <IconButton
        size="sm"
        label={findNext()}
        hint={nextKey}
        data-find-step="next"
        data-key-command="find.next"
        onClick={() => void step(1)}
      >
        <span className="card-step-on">
          <ChevronGlyph size={14} />
        </span>
      </IconButton>
      <IconButton size="sm" label={findClose()} onClick={onClose}>
        <CloseGlyph size={14} />
      </IconButton>
    </div>
  );
}

function countWords({ total, shown }: Found): string {
  // Places count from 0 and people from 1, so place 0 of 5 reads as 1 of 5.
  return total === 0
    ? findNoMatches()
    : findCount({ current: formatNumber(shown + 1), total: formatNumber(total) });
}

/** Tells of what changes in the card around the field: a new message of its thread, or a revised body. */
function followCard(field: Element | null, then: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const changes = new MutationObserver((records) => {
    // A search rewrites the count inside the field. Without this check that change would start the
    // next search, and so on without end.
    const isOwn = ({ target }: MutationRecord) => target === field || field?.contains(target);
    if (records.every(isOwn)) return;
    // A further change starts the pause again, so a card that is being written is searched once it
    // has rested for the whole pause.
    clearTimeout(timer);
    timer = setTimeout(then, CHANGE_PAUSE_MS);
  });
  const card = field?.closest(CARD);
  // `Finding` passes over frames under `data-behind` and parts that aren't visible, so a switch of
  // these attributes can change the matches though no text does. Naming a filter turns on the
  // watching of attributes by itself.
  const attributeFilter = ['data-behind', 'hidden'];
  if (card) changes.observe(card, { childList: true, characterData: true, subtree: true, attributeFilter });
  return () => {
    clearTimeout(timer);
    changes.disconnect();
  };
}
