/*
 * Shows how many questions of a card's body are answered and, when there are several, buttons to
 * go to the previous or next one. The reading comes from the store by card id; `countOf` takes out
 * what is no question to the person, and `countWords` puts the rest into words. A press only
 * reports a step through `onStep`; the move itself is up to the caller.
 */
import { formatNumber } from '../../../../shared/i18n/language.ts';
import {
  cardViewAnswered,
  cardViewAnsweredChanged,
  cardViewNextQuestion,
  cardViewPicked,
  cardViewPreviousQuestion,
} from '../../../../shared/i18n/messages.ts';
import { ChevronGlyph, IconButton } from '../../design/index.ts';
import type { CardReading } from '../../state/cards/cardAnswers.ts';
import { useShellStore } from '../../state/shell.ts';
import type { QuestionEventDetail } from '../questionEvent.ts';
import { useKeyCap } from './CardCorner.tsx';

export interface QuestionStepsProps {
  readonly cardId: string;
  readonly onStep: (step: QuestionEventDetail) => void;
}

/** How many of a body's questions are answered, and the way from one to the next. */
export function QuestionSteps({ cardId, onStep }: QuestionStepsProps) {
  const reading = useShellStore(({ cardAnswers }) => cardAnswers[cardId]);
  const previous = useKeyCap('questions.previous');
  const next = useKeyCap('questions.next');
  const count = reading && countOf(reading);
  // Covers a card without a reading and a body whose questions are all taken out by `countOf`.
  if (!count || count.of === 0) return null;
  return (
    <span className="card-questions" data-card-questions>
      <span>{countWords(count)}</span>
      {count.of > 1 && (
        <>
          <IconButton
            size="sm"
            label={cardViewPreviousQuestion()}
            hint={previous}
            // The keyboard stays where the person writes.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onStep({ step: -1, unpicked: false })}
          >
            <span className="card-step-back">
              <ChevronGlyph size={14} />
            </span>
          </IconButton>
          <IconButton
            size="sm"
            label={cardViewNextQuestion()}
            hint={next}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onStep({ step: 1, unpicked: false })}
          >
            <span className="card-step-on">
              <ChevronGlyph size={14} />
            </span>
          </IconButton>
        </>
      )}
    </span>
  );
}

/**
 * The numbers after the opaque questions are taken out, unlike those of `CardReading`.
 */
interface Count {
  readonly answered: number;
  readonly of: number;
  readonly changed: number;
  readonly isPicks: boolean;
}

/** What a script of the body set by itself is no question to the person. */
function countOf({ questions, answered, of, changed }: CardReading): Count {
  const asked = questions?.filter(({ kind }) => kind !== 'opaque');
  // Opaque questions are taken from both numbers, which counts on them being in `answered` as well
  // as in `of`. With 5 questions, 2 of them opaque, and 3 answered, the person sees 1 of 3.
  // Without a list of questions nothing is taken off.
  const staged = (questions?.length ?? 0) - (asked?.length ?? 0);
  // One text question is enough to speak of answers instead of picks, and so is a missing list.
  const isPicks = asked?.every(({ kind }) => kind !== 'text') ?? false;
  return { answered: answered - staged, of: of - staged, changed, isPicks };
}

function countWords({ answered, of, changed, isPicks }: Count): string {
  const fills = { answered: formatNumber(answered), total: formatNumber(of) };
  const counted = isPicks ? cardViewPicked(fills) : cardViewAnswered(fills);
  // The finished count is set whole into the longer sentence, so picks and answers share one
  // wording for changes.
  return changed > 0 ? cardViewAnsweredChanged({ counted, changed: formatNumber(changed) }) : counted;
}
