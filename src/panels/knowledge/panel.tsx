/*
 * Lists the standing directions, with a button below that counts all concepts and findings. Two
 * reads feed it, and neither is drawn before both have a value, so rows and counts appear
 * together. A row and the button both end in `browse`, which emits a card under one fixed id; only
 * the data differ, a direction with its scope or the graph's tab.
 */
import {
  knowledgePanelBrowser,
  knowledgePanelConceptsOf,
  knowledgePanelDirections,
  knowledgePanelEmpty,
  knowledgePanelFindingsOf,
  knowledgePanelUnread,
  type PanelProps,
  type ReadResult,
  useRead,
} from '@ambrovex/contracts';
import { Empty } from '@ambrovex/ui';
import { useEffect, useRef } from 'react';
import { RowList } from './RowList.tsx';
import './panel.css';

/**
 * Only the ready state of the read carries collections, so the other states are taken out first.
 */
type Collections = Extract<ReadResult<'knowledge.collections'>, { readonly state: 'ready' }>['collections'];

/** The captain's standing directions, and the way to all that is known. */
export default function Knowledge({ reads, cards, focus }: PanelProps) {
  const { value: all, error } = useRead(reads, 'knowledge.collections', {});
  const { value: directions } = useRead(reads, 'knowledge.directions', {});
  const body = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // A `focus` of 0 leaves the keyboard where it is.
    if (focus > 0) body.current?.querySelector<HTMLElement>('button[tabindex="0"], button')?.focus();
  }, [focus]);
  if (!all || !directions) return error && <Empty>{knowledgePanelUnread()}</Empty>;
  // An unavailable read has a value too, so it gets past the check above and gives its own reason,
  // not the words for an empty list.
  if (all.state === 'unavailable') return <Empty>{all.reason}</Empty>;
  if (directions.state === 'unavailable') return <Empty>{directions.reason}</Empty>;
  const browse = (data: { readonly tab?: string; readonly direction?: string; readonly scope?: string }) =>
    cards
      .emit({
        id: 'browser',
        view: 'browser',
        title: knowledgePanelBrowser(),
        width: 'wide',
        data: { ...data },
      })
      .catch((reason) => console.error("the browser can't be shown:", reason));
  return (
    <div ref={body}>
      {directions.rows.length === 0 ? (
        <Empty>{knowledgePanelEmpty()}</Empty>
      ) : (
        <RowList
          label={knowledgePanelDirections()}
          rows={directions.rows}
          idOf={({ id }) => id}
          onOpen={({ id, scope }) => void browse({ direction: id, scope })}
        >
          {({ text, scopeName }) => (
            <>
              <span className="know-row-title" dir="auto">
                {text}
              </span>
              {scopeName !== '' && (
                <span className="know-row-fact" dir="auto">
                  {scopeName}
                </span>
              )}
            </>
          )}
        </RowList>
      )}
      <button type="button" className="know-all" data-know-all onClick={() => void browse({ tab: 'graph' })}>
        {knowledgePanelConceptsOf({ count: total(all.collections, 'concepts') })}
        {' · '}
        {knowledgePanelFindingsOf({ count: total(all.collections, 'findings') })}
      </button>
    </div>
  );
}

/**
 * Adds up one kind of count, from 0 where there are no collections: 12, 8 and 5 concepts give 25.
 */
function total(collections: Collections, kind: 'concepts' | 'findings'): number {
  return collections.reduce((sum, collection) => sum + collection[kind], 0);
}
