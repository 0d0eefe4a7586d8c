import { Fragment, type ReactNode } from 'react';
import type { TaskFacts } from '../../../shared/taskWords/taskFacts.ts';

export interface NowWordsProps {
  readonly now: NonNullable<TaskFacts['now']>;
  /** Draws the words around the link, such as with the keys of tasks linked. */
  readonly words?: (text: string) => ReactNode;
  /** Opens a change's page; a surface without it shows plain words. */
  readonly onOpen?: (url: string) => void;
}

/** What happened last, with the change that it names as a link. */
export function NowWords({ now: { text, change }, words = (plain) => plain, onOpen }: NowWordsProps) {
  if (!change || !onOpen || change.from < 0 || change.from >= change.to || change.to > text.length) {
    return <>{words(text)}</>;
  }
  return (
    <>
      <Fragment key="before">{words(text.slice(0, change.from))}</Fragment>
      <a
        className="fact-link"
        href={change.url}
        onClick={(event) => {
          event.preventDefault();
          onOpen(change.url);
        }}
      >
        {text.slice(change.from, change.to)}
      </a>
      <Fragment key="after">{words(text.slice(change.to))}</Fragment>
    </>
  );
}
