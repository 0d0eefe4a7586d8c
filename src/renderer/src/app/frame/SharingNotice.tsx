/*
 * Draws a strip about diagnostics under the main message, with one button that turns them off and
 * one that marks the notice as seen. The strip has no closed state of its own: it is drawn from
 * the sharing setting alone, and goes when that no longer calls for it.
 */
import {
  sharingNotice,
  sharingNoticeOff,
  sharingNoticeOk,
  sharingNoticeSaving,
} from '../../../../shared/i18n/messages.ts';
import { Button } from '../../design/index.ts';
import { NoticeStrip } from '../../notices/NoticeStrip.tsx';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';

/** Tells the captain once what diagnostics are. Nothing leaves the computer before they answer. */
export function SharingNotice() {
  // The pushed setting is applied to the same value that was read here, so an answer that arrives
  // by a push can take the strip away too.
  const { value, error, saving, save } = useSettingSave(ambrovex.settings.getSharing, {
    follow: ({ apply }) => ambrovex.settings.onSharing(apply),
  });
  const { enabled, viewedAt } = value?.diagnostics ?? {};
  // Before the setting is there, both fields are undefined and nothing is drawn. After that
  // viewedAt has to be null exactly: a missing one hides the strip as well.
  if (!enabled || viewedAt !== null || !value?.diagnosticsDestination) return null;
  return (
    <NoticeStrip width="var(--prompt-width)" role="status" data-sharing-notice="">
      <span className="composer-notice-words">
        {sharingNotice()}
        <SettingError error={error} surface="sharing-notice" />
      </span>
      <Button
        size="sm"
        variant="ghost"
        disabled={saving}
        onClick={() => void save(() => ambrovex.settings.setSharing('diagnostics', false))}
      >
        {sharingNoticeOff()}
      </Button>
      <Button
        size="sm"
        disabled={saving}
        onClick={() => void save(() => ambrovex.settings.markSharingViewed('diagnostics'))}
      >
        {saving ? sharingNoticeSaving() : sharingNoticeOk()}
      </Button>
    </NoticeStrip>
  );
}
