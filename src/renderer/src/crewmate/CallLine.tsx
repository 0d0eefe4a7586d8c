/*
 * Draws one tool call with its target and reading, and its result beneath as soon as there is one.
 * `Result` starts with the short preview and offers a fold where more may be worth seeing. Opening
 * it swaps the preview for `WholeCall`, which is mounted only while open and is told by `ref`
 * which call to show.
 */
import { useState } from 'react';
import {
  crewmateCutOff,
  crewmateLines,
  crewmateNoOutput,
  crewmatePictures,
} from '../../../shared/i18n/messages.ts';
import type { CrewCallResult, CrewLineOf } from '../../../shared/records/crewTranscript.ts';
import { Fold } from './Fold.tsx';
import { Line } from './Line.tsx';
import { WholeCall } from './WholeCall.tsx';

const EDITS = /edit/i;
/** A preview that is shorter holds its one line whole. */
const PREVIEW_WHOLE = 120;

export interface CallLineProps {
  readonly taskId: string;
  readonly line: CrewLineOf<'tool'>;
}

/** A call of the crewmate's, with its result under it. */
export function CallLine({ taskId, line }: CallLineProps) {
  const { id, kind, name, target, reading, result } = line;
  // Null means that no result has come yet, and it must be tested before `error` is read.
  const tone = result === null ? 'hot' : result.error ? 'danger' : undefined;
  return (
    <Line kind={kind} id={id} mark="●" tone={tone}>
      <p className="crewmate-call">
        <span className="crewmate-call-name">{name}</span>
        {target !== '' && <span className="crewmate-call-target">{target}</span>}
      </p>
      {reading !== '' && reading !== target && (
        <p className="crewmate-call-reading" dir="auto">
          {reading}
        </p>
      )}
      {result && <Result taskId={taskId} name={name} result={result} />}
    </Line>
  );
}

function Result({
  taskId,
  name,
  result,
}: {
  readonly taskId: string;
  readonly name: string;
  readonly result: CrewCallResult;
}) {
  const [isOpen, setOpen] = useState(false);
  const { ref, lines, preview, error, pictures } = result;
  // One line of 80 characters without pictures gets no fold, but a preview of exactly 120 does, as
  // it may have been cut there. A tool with "edit" anywhere in its name, in either case, gets a
  // fold however short its preview is.
  const isWhole = lines < 2 && preview.length < PREVIEW_WHOLE && pictures === 0 && !EDITS.test(name);
  // Pictures are counted only where there is no text: three lines and one picture are labelled as
  // three lines.
  const label =
    lines === 0 && pictures > 0 ? crewmatePictures({ count: pictures }) : crewmateLines({ count: lines });
  return (
    <div className="crewmate-result" data-failed={error || undefined}>
      {!isOpen && <span className="crewmate-preview">{preview || emptyWords(result)}</span>}
      {!isWhole && <Fold open={isOpen} closedLabel={label} onToggle={() => setOpen(!isOpen)} />}
      {isOpen && <WholeCall taskId={taskId} callRef={ref} />}
    </div>
  );
}

function emptyWords({ error, pictures }: CrewCallResult): string {
  // The fold's label already tells of the pictures, so the preview stays blank instead of claiming
  // that there was no output.
  if (pictures > 0) return '';
  return error ? crewmateCutOff() : crewmateNoOutput();
}
