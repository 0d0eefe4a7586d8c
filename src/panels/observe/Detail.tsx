import {
  observePanelHost,
  observePanelLive,
  observePanelMessages,
  observePanelSignedOut,
  observePanelUnread,
  observePanelUsage,
  type PanelReads,
  useRead,
} from '@ambrovex/contracts';
import { Badge, Empty } from '@ambrovex/ui';
import { memo, type RefObject, useLayoutEffect, useRef } from 'react';
import { clockOf, modelLine, type Turn, turnLabel, turnText } from './words.ts';

/** So near to the end the view follows what comes. */
const FOLLOW_PX = 24;

/** One session: what it used, what was written under its cards, and its conversation. */
export function Detail({ id, reads }: { readonly id: string; readonly reads: PanelReads }) {
  const { value: detail, error } = useRead(reads, 'observe.session', { id });
  const { value: live } = useRead(reads, 'observe.live', { id });
  const list = useFollowedEnd(detail?.turns.length, live?.text);
  if (!detail) return error ? <Empty>{observePanelUnread({ reason: error.message })}</Empty> : <div />;
  return (
    <article ref={list} data-observe-detail={id}>
      <p data-observe-facts="">
        {[detail.backend, detail.status].filter(Boolean).join(' · ')}{' '}
        {detail.authFailure && <Badge tone="danger">{observePanelSignedOut()}</Badge>}
      </p>
      {detail.usage.length > 0 && (
        <section data-observe-usage="">
          <h2>{observePanelUsage()}</h2>
          {detail.usage.map((used) => (
            <p key={`${used.provider}/${used.model}`}>{modelLine(used)}</p>
          ))}
        </section>
      )}
      {detail.threads.length > 0 && (
        <ul data-observe-threads="">
          {detail.threads.map(({ cardId, title, messages }) => (
            <li key={cardId}>
              {observePanelMessages({
                title,
                count: messages.length,
                who: messages.at(-1)?.who ?? observePanelHost(),
              })}
            </li>
          ))}
        </ul>
      )}
      {detail.transcriptNote && <p data-observe-note="">{detail.transcriptNote}</p>}
      <ol>
        {detail.turns.map((turn) => (
          <TurnRow key={turn.id} turn={turn} />
        ))}
        {live && live.text !== '' && (
          <TurnRow turn={{ id: observePanelLive(), kind: 'assistant', text: live.text }} />
        )}
      </ol>
    </article>
  );
}

/** Drawn anew only when it changed, so that what somebody marked in it stays marked. */
const TurnRow = memo(
  function TurnRow({ turn }: { readonly turn: Turn }) {
    return (
      <li data-turn={turn.kind}>
        <time>{clockOf(turn)}</time>
        <b>{turnLabel(turn)}</b>
        <span>{turnText(turn)}</span>
      </li>
    );
  },
  (before, now) => JSON.stringify(before.turn) === JSON.stringify(now.turn),
);

/** Keeps the newest turn in view for whoever reads at the end. Everybody else's place is kept by the browser. */
function useFollowedEnd(...changes: readonly unknown[]): RefObject<HTMLElement | null> {
  const list = useRef<HTMLElement>(null);
  const isAtEnd = useRef(true);
  useLayoutEffect(() => {
    const { current: element } = list;
    if (!element) return;
    const follow = () => {
      isAtEnd.current = element.scrollHeight - element.clientHeight - element.scrollTop <= FOLLOW_PX;
    };
    element.addEventListener('scroll', follow);
    return () => element.removeEventListener('scroll', follow);
  });
  useLayoutEffect(() => {
    if (!isAtEnd.current) return;
    const toEnd = () => list.current?.scrollTo(0, list.current.scrollHeight);
    toEnd();
    // The last rows are as high as they are only once they were in view.
    const later = requestAnimationFrame(() => requestAnimationFrame(toEnd));
    return () => cancelAnimationFrame(later);
  }, [...changes]);
  return list;
}
