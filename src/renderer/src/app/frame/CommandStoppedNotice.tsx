import { besideQuit, besideStartHere } from '../../../../shared/i18n/messages.ts';
import { commandNoticeWords } from '../../../../shared/words/commandNotice.ts';
import { Button, Dialog } from '../../design/index.ts';
import { useShellStore } from '../../state/shell.ts';
import './CommandStoppedNotice.css';

/** Stands over a window whose steerwright is away: nothing in it would answer. */
export function CommandStoppedNotice() {
  const notice = useShellStore(({ thisMac }) => (thisMac.role === 'home' ? thisMac.command : undefined));
  if (!notice) return null;
  const { title, line } = commandNoticeWords(notice);
  const { startHere, quit } = ambrovex.app;
  return (
    // Escape leads nowhere: there is no window to go back to.
    <Dialog key={`${notice.state} ${notice.ending}`} title={title()} onClose={() => {}}>
      <div className="command-stopped" data-command-notice={notice.state}>
        <p>{line()}</p>
        <div>
          {notice.state === 'stopped' && (
            <Button variant="primary" onClick={() => void startHere().catch(() => {})}>
              {besideStartHere()}
            </Button>
          )}
          <Button variant="ghost" onClick={() => void quit().catch(() => {})}>
            {besideQuit()}
          </Button>
        </div>
      </div>
    </Dialog>
  );
}
