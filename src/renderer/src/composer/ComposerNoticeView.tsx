/*
 * Draws the store's composer notice as an alert strip with a button that dismisses it through the
 * store. The words come from the notice itself or from its kind, together with this computer's
 * name.
 */
import { composerDismissNotice } from '../../../shared/i18n/messages.ts';
import type { ThisMac } from '../../../shared/records/thisMac.ts';
import { messageNoticeWords } from '../attachments/messageNoticeWords.ts';
import { CloseGlyph, IconButton } from '../design/index.ts';
import { NoticeStrip } from '../notices/NoticeStrip.tsx';
import type { ComposerNotice } from '../state/composer/composerSlice.ts';
import { isView } from '../state/home/place.ts';
import { useShellStore } from '../state/shell.ts';

/** What the main message could not take, under its field. */
export function ComposerNoticeView() {
  const notice = useShellStore((state) => state.composerNotice);
  const thisMac = useShellStore((state) => state.thisMac);
  const dismiss = useShellStore((state) => state.dismissComposerNotice);
  // Stands after the hooks, since React needs the same hooks in the same order at each drawing,
  // with or without a notice.
  if (!notice) return null;
  return (
    <NoticeStrip width="var(--prompt-width)" role="alert" data-composer-notice={notice.kind}>
      <span className="composer-notice-words">{noticeWords(notice, thisMac)}</span>
      <IconButton size="sm" label={composerDismissNotice()} onClick={dismiss}>
        <CloseGlyph size={12} />
      </IconButton>
    </NoticeStrip>
  );
}

function noticeWords(notice: ComposerNotice, thisMac: ThisMac): string {
  // A refusal brings its own sentence; the other kinds are only named, and their words are looked
  // up.
  if (notice.kind === 'refused') return notice.words;
  // The name can be read only once `isView` has accepted the record; until then an empty one is
  // passed.
  return messageNoticeWords(notice.kind, isView(thisMac) ? thisMac.name : '');
}
