/*
 * Draws a line about a card's attachment with a button that opens the browser view. The `kind` of
 * the attachment picks one of two doors: one for a browser that the attachment already names, one
 * for a page that must first be opened through `ambrovex.cards.openPage`. Both end in the store's
 * `openBrowserView` with a task, a session and a generation, and both draw through `Strip`.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { Card, LiveAttachment } from '../../../../shared/cards/card.ts';
import { taskBrowserNotOpened, taskBrowserOpenIt } from '../../../../shared/i18n/messages.ts';
import { attachmentLine, pressReopens } from '../../../../shared/taskWords/browserFact.ts';
import { PAGE_ATTACHMENT_WORDS } from '../../../../shared/words/projectPage.ts';
import { ignored } from '../../common/ignored.ts';
import { Button } from '../../design/index.ts';
import { changesOff } from '../../state/home/place.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import './AttachmentStrip.css';

/** A card's way to the browser of its task, with how that stands. Nothing for a card without one. */
export function AttachmentStrip({ card: { id, attachment } }: { readonly card: Card }) {
  if (!attachment) return null;
  return attachment.kind === 'page' ? (
    <PageDoor cardId={id} attachment={attachment} />
  ) : (
    <BrowserDoor cardId={id} attachment={attachment} />
  );
}

/**
 * `Kind` narrows the attachment, so a door can read the fields of its own kind without checking
 * again.
 */
interface DoorProps<Kind extends LiveAttachment['kind']> {
  readonly cardId: string;
  readonly attachment: Extract<LiveAttachment, { kind: Kind }>;
}

/** It opens the view and answers nothing. */
function BrowserDoor({ cardId, attachment }: DoorProps<'browser'>) {
  const { taskId, session, generation, label } = attachment;
  // Undefined until the store has heard of this task's browser; the effect below asks for it, and
  // the answer comes back through this selector.
  const fact = useShellStore(({ taskBrowsers }) => taskBrowsers[taskId]);
  const isInTurn = useShellStore(
    ({ board }) => board?.tasks.find((task) => task.id === taskId)?.activity === 'running',
  );
  useEffect(() => {
    const { applyBrowser, taskBrowsers } = shellStore.getState();
    // What the store already holds stays, and no call is made for it.
    if (taskBrowsers[taskId]) return;
    ambrovex.tasks.detail(taskId).then((detail) => applyBrowser(taskId, detail?.browser), ignored);
  }, [taskId]);
  const open = async () => {
    // The view opens at once with what the card knows. Only then is the detail read, so a slow
    // answer doesn't hold up the press.
    shellStore.getState().openBrowserView(taskId, { cardId, session, generation });
    // A failed read becomes null and is still put to `pressReopens`, which alone decides about
    // reopening.
    const detail = await ambrovex.tasks.detail(taskId).catch(() => null);
    if (pressReopens(detail, changesOff(shellStore.getState().thisMac))) {
      await ambrovex.browser.reopen(taskId).catch(ignored);
    }
  };
  return (
    <Strip line={attachmentLine(attachment, fact, isInTurn)}>
      <Button size="sm" data-browser-door onClick={() => void open()}>
        {label}
      </Button>
    </Strip>
  );
}

function PageDoor({ cardId, attachment }: DoorProps<'page'>) {
  const [pending, setPending] = useState(false);
  const [refusal, setRefusal] = useState<string>();
  const open = async () => {
    setPending(true);
    // A failed call is given the same shape as a refusal, so both end the pending state and show
    // their words in the strip.
    const opened = await ambrovex.cards.openPage(cardId).catch(() => ({ refusal: taskBrowserNotOpened() }));
    setPending(false);
    // A press that succeeds also takes away the refusal of an earlier one.
    setRefusal('refusal' in opened ? opened.refusal : undefined);
    if ('refusal' in opened) return;
    // Session and generation come from the answer here, not from the attachment as in
    // `BrowserDoor`.
    const { taskId, session, generation } = opened.browser;
    shellStore.getState().openBrowserView(taskId, { cardId, session, generation });
  };
  return (
    <Strip line={`${attachment.path} ${PAGE_ATTACHMENT_WORDS()}`} failure={refusal}>
      <Button size="sm" pending={pending} data-browser-door onClick={() => void open()}>
        {taskBrowserOpenIt()}
      </Button>
    </Strip>
  );
}

function Strip({
  line,
  failure,
  children,
}: {
  readonly line: string;
  readonly failure?: string | undefined;
  readonly children: ReactNode;
}) {
  return (
    <div className="card-attachment" data-card-attachment>
      <span dir="auto">{line}</span>
      {children}
      {failure && (
        <span className="card-error" role="alert">
          {failure}
        </span>
      )}
    </div>
  );
}
