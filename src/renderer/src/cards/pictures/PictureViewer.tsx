/*
 * Shows a card's pictures one at a time in a dialog on the document's body, or hands over to
 * RecordingViewer when the store's viewedPictures holds a recording. The outer viewer keeps the
 * index, the marking tool, the size mode and the status words; what useLoaded has read feeds the
 * sheet, copying and saving. A finished mark becomes a draft in the store's annotationPick, and
 * the popover's confirmation draws picture and mark into one JPEG that is queued with the note.
 * Marks are kept in the picture's own pixels, so they must be converted before anything is placed
 * in the window.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import type { Size } from '../../../../shared/cardMarkup/pictureBox.ts';
import { CARD_PICTURE_HOST, servedNameIn } from '../../../../shared/cardMarkup/servedFiles.ts';
import { type CardNote, markedPictureLine } from '../../../../shared/cards/notes.ts';
import { cutText } from '../../../../shared/common/cutText.ts';
import { formatNumber } from '../../../../shared/i18n/language.ts';
import {
  downloadPictureGone,
  noteBoxOrSpot,
  noteFreehandLine,
  notePointAt,
  viewerActualSize,
  viewerCopied,
  viewerCopy,
  viewerFit,
  viewerNext,
  viewerNotCopied,
  viewerNotSaved,
  viewerOwnSize,
  viewerPictureActions,
  viewerPicturesFrom,
  viewerPrevious,
  viewerSave,
  viewerSaved,
  viewerThumbnail,
} from '../../../../shared/i18n/messages.ts';
import { TYPING_CONTROL_SELECTOR } from '../../../../shared/keyboard/typing.ts';
import { messageNoticeWords } from '../../attachments/messageNoticeWords.ts';
import {
  ChevronGlyph,
  ChoicePills,
  IconButton,
  KeyCap,
  MaximizeGlyph,
  MoreGlyph,
  PointGlyph,
  PointMenu,
  RestoreGlyph,
} from '../../design/index.ts';
import { hasRoomForPicture } from '../../state/cards/cardSliceReply.ts';
import type { ViewedPicture, ViewerSet } from '../../state/cards/viewerSlice.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { useKeyCap } from '../frame/CardCorner.tsx';
import { NotePopover } from '../notes/NotePopover.tsx';
import { PictureMark, useMarkLook } from './PictureMark.tsx';
import { base64Of, blobOf, drawnPicture, loadPicture, pictureSource } from './pictureSource.ts';
import { RecordingViewer } from './RecordingViewer.tsx';
import { SAVE_PICTURE_EVENT } from './savePictureEvent.ts';
import { type MarkTool, usePlaceMarking } from './usePlaceMarking.ts';
import { ViewerDialog } from './ViewerDialog.tsx';
import './PictureViewer.css';

/** The longer side of a marked picture as it is sent. */
const SENT_MAX_PX = 1600;
/** A mark reaches over its place. */
const MARK_AIR_PX = 14;
const SAVE_NAME_MAX_CHARS = 80;
/**
 * One shared array, because a fresh [] from the store selector would look like a change at each
 * read.
 */
const NO_NOTES: readonly CardNote[] = [];

/** Shows the pictures that the window's state says, over everything else. */
export function PictureViewer() {
  const viewed = useShellStore(({ viewedPictures }) => viewedPictures);
  if (!viewed) return null;
  const { recording, title } = viewed;
  return createPortal(
    recording ? <RecordingViewer title={title} recording={recording} /> : <Viewer viewed={viewed} />,
    document.body,
  );
}

/** A picture that has been read whole. */
interface Loaded {
  /**
   * Kept beside the source because saving still needs the picture's src, for a served name, and
   * its alt, for the file name.
   */
  readonly of: ViewedPicture;
  readonly source: string;
  /**
   * The natural size in pixels, which is also the coordinate space of the marks.
   */
  readonly size: Size;
}

function Viewer({ viewed }: { readonly viewed: ViewerSet }) {
  const { pictures, cardId, title } = viewed;
  // Filled by ViewerDialog, which renders the element. The save listener, the sheet's focus check
  // and the note popover all work on this same element.
  const dialog = useRef<HTMLDialogElement>(null);
  const actions = useRef<HTMLButtonElement>(null);
  // The store gives only the first index. Turning stays in this state and isn't written back, and
  // a later viewed.index wouldn't be picked up while this component stays mounted.
  const [index, setIndex] = useState(viewed.index);
  const [isActual, setActual] = useState(false);
  // Null means that no marking is going on: a click then changes the size and the arrow keys turn
  // the pages. With a tool, both belong to the mark.
  const [tool, setTool] = useState<MarkTool | null>(null);
  const [outcome, setOutcome] = useState('');
  const [menuAt, setMenuAt] = useState<{ readonly x: number; readonly y: number } | null>(null);
  const { pickAnnotation } = shellStore.getState();
  const picture = pictures[index];
  const { loaded, isGone } = useLoaded(picture);
  const pointKey = useKeyCap('cards.point-at');
  // A note needs a card to reply to and the part of it that the picture stands for, and a mark
  // needs the size that is known only after reading.
  const canPoint = cardId !== undefined && picture?.part !== undefined && loaded !== undefined;

  // The range check is needed because the arrow keys ask without looking: at index 2 of 3,
  // ArrowRight asks for 3 and nothing changes. Tool, status words and draft are dropped, as they
  // belong to the picture being left; the size mode is carried over.
  const turnTo = (next: number) => {
    if (next < 0 || next >= pictures.length) return;
    setIndex(next);
    setTool(null);
    setOutcome('');
    pickAnnotation(null);
  };
  // Puts the outcome of a copy or save into the status line. A rejection is logged and shown as
  // the given words, so callers may leave the promise alone.
  const say = async (done: Promise<string>, failed: string) => {
    try {
      setOutcome(await done);
    } catch (error) {
      console.error('[pictures]', error);
      setOutcome(failed);
    }
  };
  const copy = () => loaded && void say(copyPicture(loaded), viewerNotCopied());
  // Does nothing until the picture has been read. The menu button is disabled until then, but the
  // save event can come at any moment.
  const save = () => loaded && void say(savePicture(loaded, title), viewerNotSaved());
  // The listener below is added once, so it calls through this ref. Without it, it would keep the
  // first render's save, made when nothing had been read.
  const saveNow = useRef(save);
  saveNow.current = save;
  // The event is sent to the dialog element and doesn't bubble, so it has to be heard on that
  // element. Its ref is already filled when this effect runs.
  useEffect(() => {
    const element = dialog.current;
    const hear = () => saveNow.current();
    element?.addEventListener(SAVE_PICTURE_EVENT, hear);
    return () => element?.removeEventListener(SAVE_PICTURE_EVENT, hear);
  }, []);

  const turnByKey = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    const isTyped = event.target instanceof Element && event.target.matches(TYPING_CONTROL_SELECTOR);
    // Arrow keys keep their own meaning in a typing field, while a mark is being placed and while
    // the menu is open. Any key other than the two in the table has no step and passes through
    // untouched.
    if (step === undefined || isTyped || tool || menuAt) return;
    event.preventDefault();
    turnTo(index + step);
  };
  const hearKey = useRef(turnByKey);
  hearKey.current = turnByKey;
  // Between two pictures nothing in the viewer may have the focus.
  useEffect(() => {
    const hear = (event: KeyboardEvent) => hearKey.current(event);
    // Listening on the window in the capture phase hears the key wherever the focus is, and before
    // the sheet's own key handler. That is why turnByKey itself must stand back while a tool is
    // on.
    addEventListener('keydown', hear, true);
    return () => removeEventListener('keydown', hear, true);
  }, []);
  return (
    <ViewerDialog
      label={viewerPicturesFrom({ title })}
      dialog={dialog}
      onEscape={() => {
        // The answer uses this render's tool, not the null just set. So the first Escape ends the
        // marking and answers true, and the next one answers false and lets the dialog close.
        setTool(null);
        return tool !== null;
      }}
      head={
        <>
          {pictures.length > 1 && (
            <span data-picture-count>
              {formatNumber(index + 1)} / {formatNumber(pictures.length)}
            </span>
          )}
          <span className="viewer-caption" dir="auto" data-picture-caption>
            {picture?.alt}
          </span>
          {tool && (
            <ChoicePills
              label={notePointAt()}
              value={tool}
              onChange={setTool}
              options={[
                { id: 'box', label: noteBoxOrSpot() },
                { id: 'line', label: noteFreehandLine() },
              ]}
            />
          )}
          {canPoint && (
            <IconButton
              label={notePointAt()}
              hint={pointKey}
              aria-pressed={tool !== null}
              data-key-command="cards.point-at"
              onClick={() => {
                // Marking starts with the box, and pressing again ends it. Either way a draft that
                // is still open is dropped, so its popover goes too.
                setTool(tool ? null : 'box');
                pickAnnotation(null);
              }}
            >
              <PointGlyph />
            </IconButton>
          )}
          <IconButton
            label={isActual ? viewerFit() : viewerActualSize()}
            onClick={() => setActual(!isActual)}
          >
            {isActual ? <RestoreGlyph /> : <MaximizeGlyph />}
          </IconButton>
          <IconButton
            ref={actions}
            label={viewerPictureActions()}
            disabled={!loaded}
            aria-haspopup="menu"
            onClick={() => {
              // The menu opens at the button's lower left corner, in window coordinates.
              const { left, bottom } = actions.current?.getBoundingClientRect() ?? { left: 0, bottom: 0 };
              setMenuAt({ x: left, y: bottom });
            }}
          >
            <MoreGlyph />
          </IconButton>
        </>
      }
    >
      <div className="viewer-row" data-picture-row>
        {isGone && <p className="picture-viewer-gone">{downloadPictureGone()}</p>}
        {loaded && picture && (
          <Sheet
            key={index}
            loaded={loaded}
            picture={picture}
            place={{ cardId, index }}
            isActual={isActual}
            tool={tool}
            dialog={dialog}
            onActual={() => setActual(!isActual)}
            onFull={() => setOutcome(messageNoticeWords('pictures-max', ''))}
          />
        )}
        {pictures.length > 1 && (
          <>
            <StepButton step={-1} disabled={index === 0} onStep={() => turnTo(index - 1)} />
            <StepButton step={1} disabled={index === pictures.length - 1} onStep={() => turnTo(index + 1)} />
          </>
        )}
      </div>

      <footer className="picture-viewer-foot">
        <p role="status">{outcome}</p>
        {pictures.length > 1 && (
          <div className="picture-viewer-thumbs" data-picture-thumbs>
            {pictures.map((each, place) => (
              <Thumbnail
                // biome-ignore lint/suspicious/noArrayIndexKey: the set never changes its order.
                key={place}
                picture={each}
                place={place}
                isCurrent={place === index}
                onPick={() => turnTo(place)}
              />
            ))}
          </div>
        )}
      </footer>
      <PointMenu
        label={viewerPictureActions()}
        at={menuAt}
        onClose={() => setMenuAt(null)}
        items={[
          { label: viewerCopy(), onPick: copy },
          { label: viewerSave(), onPick: save },
        ]}
      />
    </ViewerDialog>
  );
}

/**
 * The arrow shown as a hint and the key shortcut attribute only tell of the keys; turnByKey does
 * the turning. The caller disables the button at its end of the set.
 */
function StepButton({
  step,
  disabled,
  onStep,
}: {
  readonly step: 1 | -1;
  readonly disabled: boolean;
  readonly onStep: () => void;
}) {
  return (
    <span className="picture-viewer-step" data-step={step}>
      <IconButton
        label={step < 0 ? viewerPrevious() : viewerNext()}
        hint={<KeyCap>{step < 0 ? '←' : '→'}</KeyCap>}
        aria-keyshortcuts={step < 0 ? 'ArrowLeft' : 'ArrowRight'}
        disabled={disabled}
        onClick={onStep}
      >
        <ChevronGlyph />
      </IconButton>
    </span>
  );
}

function Thumbnail({
  picture,
  place,
  isCurrent,
  onPick,
}: {
  readonly picture: ViewedPicture;
  readonly place: number;
  readonly isCurrent: boolean;
  readonly onPick: () => void;
}) {
  // Each thumbnail reads its picture for itself, apart from the sheet. Until that is done, or if
  // it fails, the button stands without an image but can still be picked.
  const { loaded } = useLoaded(picture);
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // With 'nearest' the strip moves only as far as needed, and not at all when the thumbnail is
    // already in view.
    if (isCurrent) button.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [isCurrent]);
  return (
    <button
      ref={button}
      type="button"
      aria-label={viewerThumbnail({ number: formatNumber(place + 1), alt: picture.alt })}
      aria-current={isCurrent}
      onClick={onPick}
    >
      {loaded && <img src={loaded.source} alt="" />}
    </button>
  );
}

interface SheetProps {
  readonly loaded: Loaded;
  readonly picture: ViewedPicture;
  readonly place: { readonly cardId: string | undefined; readonly index: number };
  readonly isActual: boolean;
  readonly tool: MarkTool | null;
  readonly dialog: { readonly current: HTMLDialogElement | null };
  readonly onActual: () => void;
  /** The reply carries as many pictures as it can. */
  readonly onFull: () => void;
}

/** The picture with its marks, at the size that the window has room for. */
function Sheet({ loaded, picture, place, isActual, tool, dialog, onActual, onFull }: SheetProps) {
  const { source, size } = loaded;
  const { cardId = '', index } = place;
  const room = useRef<HTMLDivElement>(null);
  const sheet = useRef<HTMLButtonElement>(null);
  // The SVG of the mark in progress, not of the numbered ones already kept. queue turns it into
  // the upper layer of the sent picture.
  const mark = useRef<SVGSVGElement>(null);
  const look = useMarkLook();
  const scale = useScale(room, size, isActual);
  const notes = useShellStore(({ replyNotes }) => replyNotes[cardId] ?? NO_NOTES);
  const marked = useShellStore(({ markedPictures }) => markedPictures);
  const pick = useShellStore(({ annotationPick }) => annotationPick);
  // Ties notes to this picture: a kept mark is drawn only where its place carries the same name. A
  // picture that isn't served goes by its position, so index 1 is "picture 2".
  const name = servedNameIn(picture.src, CARD_PICTURE_HOST) ?? `picture ${index + 1}`;
  // One more than the highest number among this reply's notes: with 1 and 3 kept the next is 4, so
  // a gap isn't filled. Notes without a marked picture count as 0, and the first mark gets 1.
  const number = Math.max(0, ...notes.map(({ id = '' }) => marked[id]?.number ?? 0)) + 1;

  // Runs when a mark is finished, by pointer or by Enter. It only makes a draft with an empty
  // comment; nothing joins the reply until queue runs.
  const marking = usePlaceMarking(size, tool, (drawn) => {
    const { part } = picture;
    const shown = sheet.current?.getBoundingClientRect();
    if (!part || !shown) return;
    // Room is checked before the popover opens, so that nobody writes a comment for a picture that
    // the reply can't take.
    if (!hasRoomForPicture(shellStore.getState(), cardId)) return onFull();
    const note: CardNote = {
      ...part,
      id: crypto.randomUUID(),
      excerpt: picture.alt,
      comment: '',
      line: markedPictureLine(number),
      place: { picture: name, ...drawn },
    };
    shellStore.getState().pickAnnotation({ cardId, note, box: boxInWindow(drawn, shown, size) });
  });
  const { clear } = marking;
  useEffect(() => {
    // The query finds only what is inside the dialog, so focus on the dialog element itself, where
    // opening puts it, still passes to the sheet. A control that the user has already reached
    // keeps it.
    if (!dialog.current?.querySelector(':focus')) sheet.current?.focus({ preventScroll: true });
  }, [dialog]);
  const isPicked = pick !== null;
  // Remembers whether there was a draft at the last run, since only the step from a draft to none
  // should remove the mark. Changing from box to line without a draft leaves it in place.
  const wasPicked = useRef(false);
  // The mark goes with the comment that it was made for.
  useEffect(() => {
    if (!tool || (wasPicked.current && !isPicked)) clear();
    wasPicked.current = isPicked;
  }, [tool, isPicked, clear]);

  // Makes the picture that is sent and queues it with the note. It needs the mark still on the
  // sheet, and gives up quietly without it.
  const queue = async (note: CardNote) => {
    if (!mark.current) return;
    // The mark is written out before the first await, so clearing it from the sheet during the
    // slower steps can't lose it.
    const drawn = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(mark.current))}`;
    // The source must come first, as the canvas takes its size from the first layer. A 3200 × 2000
    // picture is sent as 1600 × 1000, a smaller one at its own size. The colour beneath matters
    // because JPEG has no transparency.
    const canvas = await drawnPicture([source, drawn], look.under, SENT_MAX_PX);
    const data = await base64Of(await blobOf(canvas, 'image/jpeg'));
    const sent = { mimeType: 'image/jpeg', data } as const;
    // The unmarked source, its size and the number are kept next to the sent JPEG; the number is
    // what lets the sheet draw this mark again from its place.
    shellStore.getState().queueNote(cardId, note, { source, size, number, sent });
  };
  return (
    <div ref={room} className="picture-viewer-room" data-actual={isActual}>
      <button
        ref={sheet}
        type="button"
        className="picture-sheet"
        style={{ width: size.width * scale, height: size.height * scale }}
        aria-label={picture.alt}
        aria-pressed={isActual}
        data-picture
        data-marking={tool ?? undefined}
        {...marking.handlers}
        onKeyDown={(event) => {
          // Only keys that the mark has used lose their default action, so Enter without a mark,
          // or any key without a tool, still works the button.
          if (marking.takeKey(event)) event.preventDefault();
        }}
        onClick={() => {
          // Drawing with the pointer ends in a click on this same button, which must not change
          // the size as well.
          if (!tool) onActual();
        }}
      >
        <img src={source} alt="" data-picture-image />
        {notes.map(({ id = '', place: noted }) => {
          // A note without an entry in markedPictures has no number and is left out, even if its
          // place names this picture.
          const { number: kept } = marked[id] ?? {};
          return (
            noted?.picture === name &&
            kept !== undefined && <PictureMark key={id} place={noted} number={kept} size={size} look={look} />
          );
        })}
        {marking.place && (
          <PictureMark ref={mark} place={marking.place} number={number} size={size} look={look} />
        )}
      </button>
      {scale === 1 && (
        <p className="picture-viewer-hint" data-picture-hint>
          {viewerOwnSize({ size: `${formatNumber(size.width)} × ${formatNumber(size.height)}` })}
        </p>
      )}
      {pick?.note.place && dialog.current && (
        <NotePopover
          pick={pick}
          layer={dialog.current}
          onQueue={(note) => void queue(note).catch((error) => console.error('[pictures]', error))}
        />
      )}
    </div>
  );
}

/** Reads a picture whole; `isGone` once that came to nothing. */
function useLoaded(picture: ViewedPicture | undefined) {
  // Holds the picture along with its result, so that a result can be told from one that belongs to
  // the picture before.
  const [read, setRead] = useState<{ readonly of: ViewedPicture; readonly loaded?: Loaded }>();
  useEffect(() => {
    if (!picture) return;
    // Set when the picture changes or the component goes, so that a slow read that ends late can't
    // replace a newer one.
    let isLeft = false;
    const load = async () => {
      const source = await pictureSource(picture);
      if (source === undefined) return undefined;
      const { naturalWidth: width, naturalHeight: height } = await loadPicture(source);
      return { of: picture, source, size: { width, height } };
    };
    // A failed read and a missing source both end as undefined, which is stored without `loaded`
    // and so counts as gone.
    load()
      .catch(() => undefined)
      .then((loaded) => {
        if (!isLeft) setRead({ of: picture, ...(loaded && { loaded }) });
      });
    return () => {
      isLeft = true;
    };
  }, [picture]);
  // Right after a turn the old result is still in state, and this comparison hides it. While
  // reading, `loaded` is undefined and `isGone` false. It compares by identity, so an equal but
  // new picture object is read again.
  const isRead = read !== undefined && read.of === picture;
  return { loaded: isRead ? read.loaded : undefined, isGone: isRead && !read.loaded };
}

/** How much smaller than itself a picture is shown so that the room holds it. */
function useScale(room: { readonly current: HTMLElement | null }, size: Size, isActual: boolean): number {
  const [fit, setFit] = useState(1);
  // Measured before the browser paints, so a large picture doesn't show at full size for a moment
  // first.
  useLayoutEffect(() => {
    const element = room.current;
    if (!element) return;
    // The tighter side decides, and a picture is never enlarged. In a room of 800 × 600, a 1600 ×
    // 900 picture gets min(1, 0.5, 0.67) = 0.5 and shows as 800 × 450; one of 300 × 200 stays at
    // 1.
    const measure = () =>
      setFit(Math.min(1, element.clientWidth / size.width, element.clientHeight / size.height));
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [room, size]);
  // The fit is still measured while the actual size is shown, so going back has an up-to-date
  // scale at once.
  return isActual ? 1 : fit;
}

/**
 * Turns a mark from picture pixels into the window rectangle that the popover is placed by. For a
 * picture 1000 wide, shown 500 wide from left 40, a box at x 100 with width 200 runs from 90 to
 * 190.
 */
function boxInWindow(
  { box, path = [] }: NonNullable<ReturnType<typeof usePlaceMarking>['place']>,
  shown: DOMRect,
  { width, height }: Size,
) {
  // A path is one flat list of x and y in turn: [10, 20, 30, 5] gives 10 and 30 across, 20 and 5
  // down.
  const across = box ? [box.x, box.x + box.width] : path.filter((_, at) => at % 2 === 0);
  const down = box ? [box.y, box.y + box.height] : path.filter((_, at) => at % 2 === 1);
  return {
    left: shown.left + (Math.min(...across) / width) * shown.width,
    right: shown.left + (Math.max(...across) / width) * shown.width,
    top: shown.top + (Math.min(...down) / height) * shown.height - MARK_AIR_PX,
    bottom: shown.top + (Math.max(...down) / height) * shown.height + MARK_AIR_PX,
  };
}

async function copyPicture({ source }: Loaded): Promise<string> {
  const background = getComputedStyle(document.documentElement).getPropertyValue('--bg-2');
  // The promise goes into the ClipboardItem unawaited, so write is called in the same turn as the
  // user's pick. Awaiting the drawing first could lose the user activation that browsers may ask
  // for.
  const picture = drawnPicture([source], background).then((canvas) => blobOf(canvas, 'image/png'));
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })]);
  return viewerCopied();
}

async function savePicture({ of, source }: Loaded, title: string): Promise<string> {
  const served = servedNameIn(of.src, CARD_PICTURE_HOST);
  // Each run of characters other than letters, digits, dots, underscores and hyphens becomes one
  // space: "Q3: sales/cost" becomes "Q3 sales cost". The title stands in for an empty alt.
  const words = (of.alt || title).replace(/[^\p{L}\p{N}._-]+/gu, ' ').trim();
  // Dots and spaces are stripped after the cut, because cutting can leave new ones at the end. A
  // name of dots alone comes out empty and becomes 'picture'.
  const name = cutText(words, SAVE_NAME_MAX_CHARS).replace(/^[. ]+|[. ]+$/g, '') || 'picture';
  // A served picture is saved by its name alone, without sending its data. Anything else is drawn
  // at full size and sent as PNG. Both report the name that the save answers with, not the one
  // asked for.
  if (served !== undefined) {
    return viewerSaved({
      name: (await ambrovex.cards.savePicture(name, { kind: 'served', name: served })).savedAs,
    });
  }
  const background = getComputedStyle(document.documentElement).getPropertyValue('--bg-2');
  const data = await base64Of(await blobOf(await drawnPicture([source], background), 'image/png'));
  const drawn = { kind: 'drawn', mimeType: 'image/png', data } as const;
  return viewerSaved({ name: (await ambrovex.cards.savePicture(name, drawn)).savedAs });
}
