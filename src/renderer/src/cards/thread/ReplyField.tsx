/*
 * The reply field of one card, with its chips, controls, notice and error. Words, notes, pictures
 * and pasted texts live in the shell store under the card's id, so the component holds no draft
 * itself and shows whatever the store has for that card. Files come in by drop or by the add
 * button through one intake, which hands them to the destination built by replyDestination; that
 * writes to the store or types paths into the text area. Sending passes just the card's id, since
 * the store already has the content.
 */
import { useRef } from 'react';
import { CARD_REPLY_MAX_CHARS } from '../../../../shared/cards/limits.ts';
import { characterCount } from '../../../../shared/common/utf8.ts';
import {
  cardViewAddFiles,
  cardViewAnythingToAdd,
  cardViewReply,
  cardViewSendReply,
  composerDismissNotice,
  notePointAt,
} from '../../../../shared/i18n/messages.ts';
import { FileStatus, PendingChips, TextChips } from '../../attachments/FileChips.tsx';
import type { FileDestination } from '../../attachments/fileDestination.ts';
import { messageNoticeWords } from '../../attachments/messageNoticeWords.ts';
import { pathInsertion } from '../../attachments/pathInsertion.ts';
import { useFileDrop } from '../../attachments/useFileDrop.ts';
import { type FileIntake, useFileIntake } from '../../attachments/useFileIntake.ts';
import { editByKey, typeInto } from '../../composer/fieldEditing.ts';
import {
  CloseGlyph,
  ComposerCount,
  ComposerCountAnnouncer,
  ComposerField,
  ComposerShell,
  IconButton,
  KeyCap,
  PictureChips,
  PlusGlyph,
  PointGlyph,
  SendGlyph,
} from '../../design/index.ts';
import { fieldOf, holdsMore } from '../../state/cards/cardSliceReply.ts';
import { isView } from '../../state/home/place.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { useKeyCap } from '../frame/CardCorner.tsx';
import { QueuedNotes } from '../notes/QueuedNotes.tsx';
import './ReplyField.css';

const LINE_CAP = 6;
/**
 * One shared array, so that a selector with nothing to find returns the same reference each time.
 * A fresh [] would look like a change to a hook that compares by identity.
 */
const NOTHING: readonly never[] = [];

/** The field under a card. Its words go with the next choice, or by themselves as a reply to the card's author. */
export function ReplyField({ cardId }: { readonly cardId: string }) {
  // Shared by the composer, which attaches it, and the file destination, which reads the selection
  // from it when paths are inserted.
  const field = useRef<HTMLTextAreaElement>(null);
  const words = useShellStore(({ replyDrafts }) => replyDrafts[cardId] ?? '');
  const bindings = useShellStore((state) => state.bindings);
  const hasMore = useShellStore((state) => holdsMore(fieldOf(state, cardId)));
  const error = useShellStore(({ replyErrors }) => replyErrors[cardId]);
  const isPointing = useShellStore(({ pointAtCard }) => pointAtCard === cardId);
  const pointKey = useKeyCap('cards.point-at');
  // Read without a subscription: these are actions to call, not values to draw.
  const { setReplyDraft, sendReply, togglePointAt } = shellStore.getState();
  const intake = useFileIntake(replyDestination(cardId, field), ambrovex.files);
  const { isOver, handlers } = useFileDrop(intake);

  // The same count feeds the limit below and both counters, so what the reader sees and what
  // blocks sending agree.
  const length = characterCount(words);
  // Blank words alone can't be sent, but blank words with something else in the field can. A reply
  // of exactly the maximum length still goes; one character more doesn't. A file still pending
  // holds the reply back, as it would otherwise be left out.
  const canSend =
    (words.trim() !== '' || hasMore) && length <= CARD_REPLY_MAX_CHARS && intake.pending.length === 0;
  // Doesn't check canSend itself: the button is drawn only when it holds, and the composer is
  // given it as a prop. The result is dropped, and the error shown below comes from the store.
  const send = () => void sendReply(cardId);
  return (
    <div className="card-reply" data-files-over={isOver || undefined} {...handlers}>
      <Chips cardId={cardId} intake={intake} />
      <ComposerShell size="reply">
        <ComposerField
          ref={field}
          messageField="reply"
          dir="auto"
          aria-label={cardViewReply()}
          placeholder={cardViewAnythingToAdd()}
          value={words}
          lineCap={LINE_CAP}
          canSend={canSend}
          onSend={send}
          onValue={(value) => setReplyDraft(cardId, value)}
          onKeyDown={(event) => editByKey(event, bindings)}
        />
        <ComposerCount length={length} max={CARD_REPLY_MAX_CHARS} />
        <ComposerCountAnnouncer length={length} max={CARD_REPLY_MAX_CHARS} />
        <span className="card-reply-controls">
          <IconButton
            size="sm"
            label={notePointAt()}
            hint={pointKey}
            aria-pressed={isPointing}
            data-key-command="cards.point-at"
            onClick={() => togglePointAt(cardId)}
          >
            <PointGlyph size={14} />
          </IconButton>
          <IconButton size="sm" label={cardViewAddFiles()} onClick={intake.onPick}>
            <PlusGlyph size={14} />
          </IconButton>
          {canSend && (
            <IconButton size="sm" label={cardViewSendReply()} hint={<KeyCap>↵</KeyCap>} onClick={send}>
              <SendGlyph size={14} />
            </IconButton>
          )}
        </span>
      </ComposerShell>
      <FileStatus intake={intake} />
      <Notice cardId={cardId} />
      {error && (
        <p className="card-reply-error" role="alert" dir="auto">
          {error}
        </p>
      )}
    </div>
  );
}

/** What the field holds besides its words. */
function Chips({ cardId, intake }: { readonly cardId: string; readonly intake: FileIntake }) {
  // Three of the four kinds of chip come from the store; files still being taken in are known to
  // the intake alone.
  const notes = useShellStore(({ replyNotes }) => replyNotes[cardId] ?? NOTHING);
  const pictures = useShellStore(({ replyImages }) => replyImages[cardId] ?? NOTHING);
  const texts = useShellStore(({ replyPastes }) => replyPastes[cardId] ?? NOTHING);
  const { removeReplyImage, removeReplyPaste } = shellStore.getState();
  // Leaves no empty box above the field. The hooks stand before this return because they must run
  // in the same order at each render.
  if (notes.length + pictures.length + texts.length + intake.pending.length === 0) return null;
  return (
    <div className="card-reply-chips">
      {notes.length > 0 && <QueuedNotes cardId={cardId} notes={notes} />}
      <PictureChips pictures={pictures} onRemoveAttachment={(id) => removeReplyImage(cardId, id)} />
      <TextChips texts={texts} onRemove={(id) => removeReplyPaste(cardId, id)} />
      <PendingChips intake={intake} />
    </div>
  );
}

function Notice({ cardId }: { readonly cardId: string }) {
  const notice = useShellStore(({ replyNotices }) => replyNotices[cardId]);
  // Falls back to an empty name while thisMac is not a view, as only a view is read for its name
  // here.
  const home = useShellStore(({ thisMac }) => (isView(thisMac) ? thisMac.name : ''));
  if (!notice) return null;
  return (
    <p className="card-reply-notice" role="alert" data-reply-notice={notice}>
      <span>{messageNoticeWords(notice, home)}</span>
      <IconButton
        size="sm"
        label={composerDismissNotice()}
        onClick={() => shellStore.getState().dismissReplyNotice(cardId)}
      >
        <CloseGlyph size={12} />
      </IconButton>
    </p>
  );
}

/** The field under a card as one that takes files. */
function replyDestination(
  cardId: string,
  field: { readonly current: HTMLTextAreaElement | null },
): FileDestination {
  // A snapshot from the moment of the call, so takesPaths below holds the state of thisMac at that
  // render. Paths are accepted only when thisMac is not a view.
  const { attachReplyImages, attachReplyText, noticeReply, thisMac } = shellStore.getState();
  return {
    key: cardId,
    accepts: true,
    takesPaths: !isView(thisMac),
    // Each of these callbacks is bound to the card's id, so what it delivers goes to this card's
    // draft.
    applyImages: (pictures) => attachReplyImages(cardId, pictures),
    applyText: (file) => attachReplyText(cardId, file),
    notice: (kind) => noticeReply(cardId, kind),
    insertPaths(paths) {
      const { current } = field;
      // The text area may have been unmounted by the time paths come in; then nothing is inserted.
      if (!current) return;
      // Taken from the element rather than the stored draft, because the selection exists only
      // there and its offsets must fit the text they are applied to.
      const { value, selectionStart, selectionEnd } = current;
      const typed = pathInsertion(value, selectionStart, selectionEnd, paths);
      // Replaces the selected range, or inserts at the caret when start and end are equal. The
      // draft in the store is not written here.
      typeInto(current, typed, selectionStart, selectionEnd);
    },
  };
}
