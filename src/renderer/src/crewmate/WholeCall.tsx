/*
 * Reads the whole of one call when it is mounted and draws it as a diff, as plain text or as
 * pictures. `WholeCall` holds the answer and picks the form; `Changes` turns edits into rows
 * through `editRows`, and each `Picture` keeps its own size.
 */
import { useEffect, useMemo, useState } from 'react';
import {
  crewmateMoreLines,
  crewmateNoOutput,
  crewmatePicture,
  crewmateShowLarger,
  crewmateShowSmaller,
  crewmateUnreadable,
} from '../../../shared/i18n/messages.ts';
import type { CrewCallWhole, CrewPicture } from '../../../shared/records/crewTranscript.ts';
import { type EditRow, editRows } from './editRows.ts';

/** Everything that a call answered, or what it changed. */
export function WholeCall({ taskId, callRef }: { readonly taskId: string; readonly callRef: string }) {
  // `undefined` while the first read runs, `null` when it failed or found nothing. It isn't reset
  // for another call, so the earlier answer stays until the next one comes.
  const [whole, setWhole] = useState<CrewCallWhole | null>();
  useEffect(() => {
    // Each run has its own flag, so an answer that arrives after unmounting or for an earlier
    // `callRef` is dropped and can't replace a newer one.
    let isGone = false;
    const take = (read: CrewCallWhole | null) => {
      if (!isGone) setWhole(read);
    };
    ambrovex.tasks.call(taskId, callRef).then(take, () => take(null));
    return () => {
      isGone = true;
    };
  }, [taskId, callRef]);
  if (whole === undefined) return null;
  if (whole === null) return <p className="crewmate-quiet">{crewmateUnreadable()}</p>;
  const { text, pictures, changes } = whole;
  // Changes take the place of the text. Empty text beside a picture draws the picture alone; with
  // neither, the words for no output are shown, so that the block is never blank.
  return (
    <>
      {changes.length > 0 ? (
        <Changes changes={changes} />
      ) : (
        (text !== '' || pictures.length === 0) && (
          // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by the keyboard.
          <pre className="crewmate-whole" tabIndex={0} data-crew-whole>
            {text || crewmateNoOutput()}
          </pre>
        )
      )}
      {pictures.length > 0 && (
        <div className="crewmate-pictures">
          {pictures.map((picture, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a result doesn't change.
            <Picture key={place} picture={picture} />
          ))}
        </div>
      )}
    </>
  );
}

const SIGNS = { added: '+', removed: '−' } as const;

function Changes({ changes }: Pick<CrewCallWhole, 'changes'>) {
  // The diff is worked out again when `changes` is another array, not at each render.
  const rows = useMemo(() => editRows(changes), [changes]);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by the keyboard.
    <div className="crewmate-whole crewmate-diff" tabIndex={0} data-crew-whole>
      {rows.map((row, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an edit doesn't change.
        <ChangedRow key={place} row={row} />
      ))}
    </div>
  );
}

function ChangedRow({ row }: { readonly row: EditRow }) {
  switch (row.kind) {
    case 'gap':
      return <div data-diff="gap">⋯</div>;
    case 'more':
      return <div data-diff="more">{crewmateMoreLines({ count: row.count })}</div>;
    // Just `added` and `removed` are left here, which is what lets `SIGNS` be read by the kind.
    default:
      return (
        <div data-diff={row.kind}>
          <span>{SIGNS[row.kind]}</span>
          {row.text}
        </div>
      );
  }
}

function Picture({ picture: { mimeType, data } }: { readonly picture: CrewPicture }) {
  const [isLarge, setLarge] = useState(false);
  // `false` would be written out as `data-large="false"`, which a `[data-large]` selector still
  // matches; `undefined` leaves the attribute off.
  return (
    <button
      type="button"
      className="crewmate-picture"
      data-large={isLarge || undefined}
      aria-label={isLarge ? crewmateShowSmaller() : crewmateShowLarger()}
      onClick={() => setLarge(!isLarge)}
    >
      <img src={`data:${mimeType};base64,${data}`} alt={crewmatePicture()} />
    </button>
  );
}
