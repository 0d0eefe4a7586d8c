import { type RefObject, useEffect } from 'react';
import {
  crewmateEarlier,
  crewmateNothing,
  crewmateNothingKept,
  crewmateTranscript,
  crewmateUnreadable,
} from '../../../shared/i18n/messages.ts';
import type { CrewLine } from '../../../shared/records/crewTranscript.ts';
import type { SentToCrewmate } from '../state/crewmateSlice.ts';
import { CrewLineView, SaidLine, SentLine } from './CrewLineView.tsx';
import { liveWords } from './crewState.ts';
import type { FollowedCrewmate } from './useCrewmate.ts';

/** How near to the earliest line that was read the reader comes before those ahead of it are read. */
const READ_AHEAD_PX = 800;

export interface CrewLinesProps {
  readonly scroller: RefObject<HTMLDivElement | null>;
  readonly taskId: string;
  readonly crewmate: FollowedCrewmate;
  /** What the captain just sent. */
  readonly sent: readonly SentToCrewmate[];
  readonly isClosed: boolean;
}

/** What a crewmate said and did, read from its end. */
export function CrewLines({ scroller, taskId, crewmate, sent, isClosed }: CrewLinesProps) {
  const { lines, more, live, isRead, failed, readOlder } = crewmate;
  const words = liveWords(live, lines);
  const readAhead = () => {
    const { scrollHeight = 0, clientHeight = 0, scrollTop = 0 } = scroller.current ?? {};
    // The place counts from the foot upwards, below zero.
    if (more && scrollHeight - clientHeight + scrollTop < READ_AHEAD_PX) readOlder();
  };
  useEffect(readAhead);
  const queued = lines.filter(isQueued);
  const read = lines.filter((line) => !isQueued(line));
  const draw = (line: CrewLine) => <CrewLineView key={line.id} taskId={taskId} line={line} />;
  const isEmpty = isRead && lines.length + sent.length === 0 && words === '';
  return (
    <div
      ref={scroller}
      className="crewmate-transcript"
      role="log"
      aria-label={crewmateTranscript()}
      aria-live="off"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by the keyboard.
      tabIndex={0}
      data-card-body
      data-crew-transcript
      onScroll={readAhead}
    >
      <div className="crewmate-lines">
        {more && <p className="crewmate-quiet">{crewmateEarlier()}</p>}
        {isEmpty && <p className="crewmate-quiet">{emptyWords(failed, isClosed)}</p>}
        {read.map(draw)}
        {words !== '' && <SaidLine id="live" text={words} isLive />}
        {queued.map(draw)}
        {sent.map(({ id, text }) => (
          <SentLine key={id} id={`sent:${id}`} from="captain" text={text} isQueued />
        ))}
      </div>
    </div>
  );
}

/** What the crewmate has yet to read stands behind what it is writing. */
function isQueued(line: CrewLine): boolean {
  return line.kind === 'sent' && line.queued;
}

function emptyWords(failed: boolean, isClosed: boolean): string {
  if (failed) return crewmateUnreadable();
  return isClosed ? crewmateNothingKept() : crewmateNothing();
}
