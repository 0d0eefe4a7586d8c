import { type ReactNode, type Ref, useContext, useId } from 'react';
import type { CardKind } from '../../../../shared/cards/stack.ts';
import {
  cardViewAttention,
  cardViewDecision,
  cardViewNote,
  cardViewTask,
} from '../../../../shared/i18n/messages.ts';
import { Badge, type Tone } from '../../design/index.ts';
import { FindGlass } from '../find/FindGlass.tsx';
import { useCardFind } from '../find/useCardFind.ts';
import { CardSizeContext } from './CardCorner.tsx';
import './ResponseCard.css';

/** What an entry of the stack is to the person. */
export type EntryKind = CardKind | 'task';

export interface ResponseCardProps {
  readonly kind: EntryKind;
  readonly title: string;
  /** Who it comes from, and whatever else is said of it in passing. */
  readonly meta?: ReactNode;
  /** The controls at the head's end. */
  readonly corner?: ReactNode;
  readonly children: ReactNode;
  /** Why the last press came to nothing. */
  readonly error?: string | undefined;
  /** A row of its own above the buttons, such as a field for words. */
  readonly comment?: ReactNode;
  /** What must be known before pressing; spans the width above the buttons. */
  readonly facts?: ReactNode;
  readonly actions?: ReactNode;
  /** A line under the buttons. */
  readonly footer?: ReactNode;
  /** The place to read, which takes the focus and scrolls. */
  readonly scroller?: Ref<HTMLDivElement>;
}

const KINDS: Readonly<Record<EntryKind, { readonly word: () => string; readonly tone: Tone }>> = {
  decision: { word: cardViewDecision, tone: 'ok' },
  attention: { word: cardViewAttention, tone: 'warn' },
  note: { word: cardViewNote, tone: 'info' },
  task: { word: cardViewTask, tone: 'info' },
};

/** The one frame that every entry of the card stack is drawn in. */
export function ResponseCard({
  kind,
  title,
  meta,
  corner,
  children,
  error,
  comment,
  facts,
  actions,
  footer,
  scroller,
}: ResponseCardProps) {
  const titleId = useId();
  const { word, tone } = KINDS[kind];
  const { CardFind, isOpen, glass, open, close } = useCardFind(useContext(CardSizeContext) !== null);
  return (
    <section className="response-card" aria-labelledby={titleId} data-response-card={kind}>
      <header className="card-head">
        <Badge tone={tone}>{word()}</Badge>
        <span className="card-meta" dir="auto">
          {meta}
        </span>
        {!isOpen && <FindGlass ref={glass} onOpen={open} />}
        {corner}
      </header>
      {CardFind && <CardFind onClose={close} />}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by the keyboard. */}
      <div ref={scroller} className="card-middle" tabIndex={0} data-card-middle data-card-body>
        <h2 id={titleId} className="card-title" dir="auto" data-card-title>
          {title}
        </h2>
        {children}
      </div>
      <div className="card-foot" data-commented={comment ? true : undefined}>
        {comment}
        {error && (
          <p className="card-error" role="alert" dir="auto">
            {error}
          </p>
        )}
        {(facts || actions) && (
          <div className="card-actions" data-card-actions>
            {facts && (
              <div className="card-facts" data-card-facts>
                {facts}
              </div>
            )}
            {actions}
          </div>
        )}
        {footer && <div className="card-footer">{footer}</div>}
      </div>
    </section>
  );
}
