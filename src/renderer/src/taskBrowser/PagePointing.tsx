/*
 * Lets the captain mark a box, a spot or a freehand line on a still picture of the page and queue
 * it with a comment. A finished mark becomes the store's annotationPick, which opens the note
 * popover, and queueing the note there draws page and mark into one JPEG and puts it in the task's
 * page queue. Meanwhile the home is asked once what the crewmate may see: its picture replaces the
 * still, and a refusal stops the marking. Both the display and the queueing wait on that one
 * answer.
 */
import { useEffect, useRef, useState } from 'react';
import type { TaskBrowserFrame } from '../../../shared/browser/taskBrowser.ts';
import { type CardNote, markedPictureLine } from '../../../shared/cards/notes.ts';
import { formatNumber } from '../../../shared/i18n/language.ts';
import {
  noteBoxOrSpot,
  noteFreehandLine,
  notePointAt,
  taskBrowserAskFailed,
  taskBrowserPage,
  taskBrowserPointFull,
  taskBrowserPointHint,
  taskBrowserPointLineHint,
} from '../../../shared/i18n/messages.ts';
import { TURN_IMAGES_MAX } from '../../../shared/records/attachment.ts';
import { NotePopover } from '../cards/notes/NotePopover.tsx';
import { PictureMark, useMarkLook } from '../cards/pictures/PictureMark.tsx';
import { base64Of, blobOf, drawnPicture } from '../cards/pictures/pictureSource.ts';
import { type MarkTool, usePlaceMarking } from '../cards/pictures/usePlaceMarking.ts';
import { ChoicePills } from '../design/index.ts';
import { takeEscape } from '../frameRealm/escapeInFrame.ts';
import { pageQueue } from '../state/browserSlice.ts';
import { hasRoomForPicture } from '../state/cards/cardSliceReply.ts';
import { shellStore, useShellStore } from '../state/shell.ts';

const SENT_MAX_PX = 1600;
const NO_NOTES: readonly CardNote[] = [];

export interface PagePointingProps {
  readonly taskId: string;
  readonly frame: TaskBrowserFrame;
  readonly onDone: () => void;
}

/** Marks places on the page as it looked when the pointing began, and as its crewmate may see it. Each mark waits with its comment for the crewmate. */
export function PagePointing({ taskId, frame, onDone }: PagePointingProps) {
  // The page goes on meanwhile, and the captain's words are about what they see.
  const [still, setStill] = useState(() => ({
    ...{ width: frame.width, height: frame.height },
    source: `data:image/jpeg;base64,${frame.picture}`,
  }));
  // Once set, it takes the place of the hint, and drawn marks no longer open a popover.
  const [refusal, setRefusal] = useState<string>();
  // Asked in a state initialiser, so one promise serves the whole life of the component. The
  // effect below and keep both read it.
  const [asSeen] = useState(() => pictureAsSeen(taskId));
  useEffect(() => {
    void asSeen.then((answer) => {
      if (!answer.ok) return setRefusal(answer.text);
      const { source } = answer;
      if (source !== undefined) setStill((shown) => ({ ...shown, source }));
    });
  }, [asSeen]);
  const [tool, setTool] = useState<MarkTool>('box');
  const [isFull, setFull] = useState(false);
  const sheet = useRef<HTMLButtonElement>(null);
  const mark = useRef<SVGSVGElement>(null);
  const look = useMarkLook();
  const queue = pageQueue(taskId);
  const notes = useShellStore(({ replyNotes }) => replyNotes[queue] ?? NO_NOTES);
  const marked = useShellStore(({ markedPictures }) => markedPictures);
  // Picks made for other queues are ignored, so only a mark on this page opens the popover here.
  const pick = useShellStore(({ annotationPick: picked }) => (picked?.cardId === queue ? picked : null));
  const { pickAnnotation, queueNote } = shellStore.getState();
  // One more than the highest number still waiting, not the count of notes. With 1 and 3 left
  // after 2 was removed, the next is 4, where counting would give a second 3. Notes without a
  // marked picture count as 0, so the first mark is 1.
  const number = Math.max(0, ...notes.map(({ id = '' }) => marked[id]?.number ?? 0)) + 1;
  const size = { width: still.width, height: still.height };
  const marking = usePlaceMarking(size, tool, (drawn) => {
    const shown = sheet.current?.getBoundingClientRect();
    if (!shown || refusal !== undefined) return;
    if (!hasRoomForPicture(shellStore.getState(), queue)) return setFull(true);
    const id = crypto.randomUUID();
    const note: CardNote = {
      ...{ id, start: 0, key: 'page', kind: 'page', excerpt: '', comment: '' },
      line: markedPictureLine(number),
      place: { picture: 'page', ...drawn },
    };
    // The popover needs a box to stand by. A freehand line has none, so it gets one of 1 by 1 at
    // its first point, which is the first two numbers of the path.
    const box = drawn.box ?? { x: drawn.path?.[0] ?? 0, y: drawn.path?.[1] ?? 0, width: 1, height: 1 };
    // Screen pixels for each page pixel. A page 1280 wide on a sheet of 640 gives 0.5, so a box at
    // x 320 starts 160 to the right of the sheet's left edge.
    const across = shown.width / size.width;
    const down = shown.height / size.height;
    pickAnnotation({
      cardId: queue,
      note,
      box: {
        left: shown.left + box.x * across,
        right: shown.left + (box.x + box.width) * across,
        top: shown.top + box.y * down,
        bottom: shown.top + (box.y + box.height) * down,
      },
    });
  });
  const { clear } = marking;
  const isPicked = pick !== null;
  // Remembers the last render's state, so the mark is cleared only when a pick ends. Without it,
  // clear would also run on mount, when there was no pick yet.
  const wasPicked = useRef(false);
  useEffect(() => {
    if (wasPicked.current && !isPicked) clear();
    wasPicked.current = isPicked;
  }, [isPicked, clear]);
  useEffect(() => {
    sheet.current?.focus({ preventScroll: true });
    return takeEscape(() => {
      // While any pick is open, Escape is not taken here and the pointing goes on. Otherwise it
      // ends the pointing.
      if (shellStore.getState().annotationPick) return false;
      onDone();
      return true;
    });
  }, [onDone]);
  const keep = async (note: CardNote) => {
    if (!mark.current) return;
    // The mark is read before the first await. When the pick ends the effect above clears the
    // mark, and its SVG is gone by the time the answer comes.
    const drawn = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(mark.current))}`;
    // Nothing is queued before the home has answered, and after a refusal the note is dropped. An
    // answer without a source means that the shown still may be used.
    const seen = await asSeen;
    if (!seen.ok) return;
    const { source = still.source } = seen;
    const canvas = await drawnPicture([source, drawn], look.under, SENT_MAX_PX);
    const data = await base64Of(await blobOf(canvas, 'image/jpeg'));
    // The unmarked source is kept beside the marked JPEG, with the page's size and the mark's
    // number. That number is what the next mark's number is worked out from.
    queueNote(queue, note, { source, size, number, sent: { mimeType: 'image/jpeg', data } });
  };
  const hint = tool === 'line' ? taskBrowserPointLineHint() : taskBrowserPointHint();
  return (
    <>
      <button
        ref={sheet}
        type="button"
        className="task-browser-pointing"
        aria-label={taskBrowserPage()}
        data-browser-pointing
        {...marking.handlers}
        onKeyDown={(event) => {
          if (marking.takeKey(event)) event.preventDefault();
        }}
      >
        <img src={still.source} alt="" />
        {marking.place && (
          <PictureMark ref={mark} place={marking.place} number={number} size={size} look={look} />
        )}
      </button>
      <div className="task-browser-tools">
        <ChoicePills
          label={notePointAt()}
          value={tool}
          onChange={setTool}
          options={[
            { id: 'box', label: noteBoxOrSpot() },
            { id: 'line', label: noteFreehandLine() },
          ]}
        />
        <span role="status" data-refused={refusal !== undefined}>
          {refusal ?? (isFull ? taskBrowserPointFull({ count: formatNumber(TURN_IMAGES_MAX) }) : hint)}
        </span>
      </div>
      {pick && (
        <NotePopover
          pick={pick}
          layer={document.body}
          onQueue={(note) => void keep(note).catch((error) => console.error('[browser]', error))}
        />
      )}
    </>
  );
}

/** What the crewmate may be sent of its page; without a source that is all that the captain sees. */
async function pictureAsSeen(
  taskId: string,
): Promise<{ readonly ok: true; readonly source?: string } | { readonly ok: false; readonly text: string }> {
  // Does not reject: a failed call becomes a refusal with a text. The effect and keep therefore
  // need only test ok.
  try {
    const answer = await ambrovex.browser.still(taskId);
    // A refusal is passed on as it came, and consent without a PNG becomes ok without a source.
    if (!answer.ok || answer.png === undefined) return answer.ok ? { ok: true } : answer;
    return { ok: true, source: `data:image/png;base64,${answer.png}` };
  } catch {
    return { ok: false, text: taskBrowserAskFailed() };
  }
}
