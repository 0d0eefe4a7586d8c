/*
 * Turns a line of a crewmate's transcript into its drawing, chosen by `line.kind`. Tool calls and
 * blocks go to components of their own, while the other kinds are drawn here. `SaidLine` and
 * `SentLine` are exported as well, so that `CrewLines` can draw words still being written and
 * messages just sent in the same form as recorded ones.
 */
import { memo, type ReactNode, useState } from 'react';
import {
  crewmateBrief,
  crewmateFromApp,
  crewmateOpen,
  crewmateQueued,
  crewmateShortened,
  crewmateTurnFailed,
} from '../../../shared/i18n/messages.ts';
import type { CrewLine, CrewSender } from '../../../shared/records/crewTranscript.ts';
import { stoppedWords } from '../../../shared/taskWords/endedWords.ts';
import { voiceWord } from '../cards/thread/voiceWord.ts';
import { AnswerWords } from '../conversation/answer/AnswerWords.tsx';
import { Label } from '../design/index.ts';
import { BlockLine } from './BlockLine.tsx';
import { CallLine } from './CallLine.tsx';
import { Fold } from './Fold.tsx';
import { Line } from './Line.tsx';

/** A brief that is shorter is seen whole. */
const BRIEF_SHORT = 100;

export interface CrewLineViewProps {
  /**
   * Needed only by tool calls and blocks, which reach beyond the line itself.
   */
  readonly taskId: string;
  readonly line: CrewLine;
}

/** Draws a line by its kind. */
export const CrewLineView = memo(function CrewLineView({ taskId, line }: CrewLineViewProps): ReactNode {
  const { id, kind } = line;
  // Switching on the kind narrows `line`, so each case can read the fields that its kind alone
  // has, such as `from` or `by`. A kind without a case would yield undefined and draw nothing.
  switch (line.kind) {
    case 'brief':
      return <Brief id={id} text={line.text} />;
    case 'said':
      return <SaidLine id={id} text={line.text} />;
    case 'sent':
      return <SentLine id={id} from={line.from} text={line.text} isQueued={line.queued} />;
    case 'tool':
      return <CallLine taskId={taskId} line={line} />;
    case 'block':
      return <BlockLine taskId={taskId} line={line} />;
    case 'stopped':
      // Only a stop by the captain takes the captain's tone; one by anybody else keeps the plain
      // mark.
      return (
        <Line kind={kind} id={id} mark="■" tone={line.by === 'captain' ? 'captain' : undefined}>
          <p>{stoppedWords(line.by)}</p>
        </Line>
      );
    case 'failed':
      return (
        <Line kind={kind} id={id} mark="■" tone="danger">
          <p className="crewmate-failure" dir="auto">
            {crewmateTurnFailed()} {line.text}
          </p>
        </Line>
      );
    case 'shortened':
      return (
        <Line kind={kind} id={id} mark="⋯">
          <p className="crewmate-quiet">{crewmateShortened()}</p>
        </Line>
      );
  }
});

export interface SaidLineProps {
  readonly id: string;
  readonly text: string;
  /** It is still being written. */
  readonly isLive?: boolean;
}

/** The crewmate's own words. */
export function SaidLine({ id, text, isLive = false }: SaidLineProps) {
  // `isLive || undefined` leaves the attribute out when false. React would write a plain false as
  // the text "false", and a selector for the bare attribute would still match it.
  return (
    <Line kind="said" id={id} mark="●" tone={isLive ? 'hot' : undefined}>
      <div className="crewmate-said conversation-words" data-live={isLive || undefined}>
        <AnswerWords text={text} />
      </div>
    </Line>
  );
}

export interface SentLineProps {
  readonly id: string;
  readonly from: CrewSender;
  readonly text: string;
  /**
   * Comes from the record for a line of the transcript, and is set outright by `CrewLines` for a
   * message that was just sent.
   */
  readonly isQueued: boolean;
}

/** A line that somebody sent to the crewmate. */
export function SentLine({ id, from, text, isQueued }: SentLineProps) {
  // Of the senders, the app has a label of its own and the others are named by `voiceWord`. The
  // tone sets only the captain apart.
  const isCaptain = from === 'captain';
  return (
    <Line kind="sent" id={id} mark="❯" tone={isCaptain ? 'captain' : undefined}>
      <p className="crewmate-sent-head">
        <span className="crewmate-sender" data-from={from}>
          {from === 'app' ? crewmateFromApp() : voiceWord(from)}
        </span>
        {isQueued && (
          <span className="crewmate-queued" data-crew-queued>
            {crewmateQueued()}
          </span>
        )}
      </p>
      <p className="crewmate-sent" data-from={from} dir="auto">
        {text}
      </p>
    </Line>
  );
}

/** What the crewmate was given to do, which is long and known. */
function Brief({ id, text }: { readonly id: string; readonly text: string }) {
  // The whole text is in the page either way, and opening only sets `data-open` for the styles to
  // act on. A brief of 100 characters has no fold, one of 101 has; `length` counts UTF-16 units,
  // so many emoji count twice.
  const [isOpen, setOpen] = useState(false);
  return (
    <Line kind="brief" id={id}>
      <section className="crewmate-block" data-crew-block="brief">
        <span className="crewmate-brief-head">
          <Label>{crewmateBrief()}</Label>
          {text.length > BRIEF_SHORT && (
            <Fold open={isOpen} closedLabel={crewmateOpen()} onToggle={() => setOpen(!isOpen)} />
          )}
        </span>
        <p className="crewmate-brief" data-open={isOpen || undefined} dir="auto">
          {text}
        </p>
      </section>
    </Line>
  );
}
