/*
 * Shows what a crewmate says and does beside its page, either folded to one line or open as a
 * column. Open, it has two forms: the thread of the card that the view came from, with a reply
 * field, or the crewmate's own lines with a box to write in when that card is not in the store.
 * The notes marked on the page stand in both the folded and the open form, read from the store
 * under the task's page queue. Lines, threads and notes come from the store and useCrewmate, while
 * only the folding and the state of sending notes are kept here.
 */
import { useRef, useState } from 'react';
import {
  cardViewCloseThread,
  cardViewShowThread,
  recordTabCrewmate,
  taskBrowserNotes,
  taskBrowserSendNotes,
} from '../../../shared/i18n/messages.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import { QueuedNotes } from '../cards/notes/QueuedNotes.tsx';
import { ReplyField } from '../cards/thread/ReplyField.tsx';
import { ThreadMessage } from '../cards/thread/ThreadMessage.tsx';
import { CrewLines } from '../crewmate/CrewLines.tsx';
import { CrewmateBox, CrewStatus } from '../crewmate/CrewmateBox.tsx';
import { type CrewTask, crewStateOf, doingWords } from '../crewmate/crewState.ts';
import { useCrewmate } from '../crewmate/useCrewmate.ts';
import { Button, ChevronGlyph, CloseGlyph, IconButton } from '../design/index.ts';
import { pageQueue } from '../state/browserSlice.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import '../crewmate/CrewmateTab.css';

/**
 * One shared empty list for the selectors below. A new [] from each call would be a different
 * value every time, and the store would take it for a change.
 */
const NONE: readonly never[] = [];

export interface CrewColumnProps {
  readonly task: CrewTask;
  /** The card that the view was opened from, whose thread takes the captain's words. */
  readonly cardId: string | undefined;
  readonly isShown: boolean;
}

/** The crewmate beside its page. Folded, it says what the crewmate does now. */
export function CrewColumn({ task, cardId, isShown }: CrewColumnProps) {
  const { id } = task;
  // Undefined when no card in the store has this id. That decides below between the card's thread
  // and the crewmate's own lines.
  const card = useShellStore(({ cards }) => cards.find((one) => one.id === cardId));
  // The card counts only on the first render: with one the column starts open, without one folded.
  // A card that comes or goes later does not fold or unfold it.
  const [isOpen, setOpen] = useState(card !== undefined);
  const scroller = useRef<HTMLDivElement>(null);
  const crewmate = useCrewmate(id, isShown);
  const sent = useShellStore(({ crewmateSent }) => crewmateSent[id] ?? NONE);
  const messages = useShellStore(({ threads }) => threads[cardId ?? ''] ?? NONE);
  const state = crewStateOf(task, crewmate.lines);
  const isClosed = isClosedTask(task);
  // This return must stay below the hooks above, since React needs the same hooks in the same
  // order whether the column is folded or open.
  if (!isOpen) {
    return (
      <div className="task-browser-cue" data-crew-column="folded">
        <PageNotes taskId={id} />
        <button
          type="button"
          className="card-thread-cue"
          aria-label={cardViewShowThread({ count: messages.length })}
          data-key-command="cards.thread"
          data-crew-unfold
          onClick={() => setOpen(true)}
        >
          <span className="card-thread-cue-text" dir="auto">
            {doingWords(crewmate.lines, crewmate.live) || lastSaid(crewmate.lines) || recordTabCrewmate()}
          </span>
          <ChevronGlyph size={12} />
        </button>
      </div>
    );
  }
  // The unfold button exists only after the folded form is drawn, so the focus waits for the next
  // frame. Removing the pressed close button drops the focus to the body, and only then is it
  // moved. If something else has taken it meanwhile, it stays there.
  const close = () => {
    setOpen(false);
    requestAnimationFrame(() => {
      const focused = document.activeElement;
      if (focused === document.body || focused === null)
        document.querySelector<HTMLElement>('[data-stage-entry="shown"] [data-crew-unfold]')?.focus();
    });
  };
  return (
    <div className="task-browser-column" data-crew-column="open">
      <IconButton size="sm" label={cardViewCloseThread()} data-key-command="cards.thread" onClick={close}>
        <CloseGlyph size={14} />
      </IconButton>
      <PageNotes taskId={id} />
      {card ? (
        <>
          <div className="card-thread-list task-browser-thread">
            {messages.map((message) => (
              <ThreadMessage key={message.id} message={message} card={card} onTarget={() => {}} />
            ))}
          </div>
          <ReplyField cardId={card.id} />
        </>
      ) : (
        <div className="crewmate-tab">
          <CrewLines scroller={scroller} taskId={id} crewmate={crewmate} sent={sent} isClosed={isClosed} />
          {!isClosed && (
            <footer className="crewmate-foot">
              {state && <CrewStatus taskId={id} state={state} />}
              <CrewmateBox taskId={id} onSend={() => scroller.current?.scrollTo({ top: 0 })} />
            </footer>
          )}
        </div>
      )}
    </div>
  );
}

/** The notes on the page, until they are sent. */
function PageNotes({ taskId }: { readonly taskId: string }) {
  // PagePointing queues its marks under the same key, which is how they come to be listed here.
  const queue = pageQueue(taskId);
  const notes = useShellStore(({ replyNotes }) => replyNotes[queue] ?? NONE);
  const [pending, setPending] = useState(false);
  const [failure, setFailure] = useState<string>();
  // Below the hooks, so that an empty queue can draw nothing without changing their order.
  if (notes.length === 0) return null;
  const send = async () => {
    setPending(true);
    // The result is the text of a failure or undefined, so a sending that succeeds also clears the
    // message of an earlier one.
    setFailure(await shellStore.getState().sendPageNotes(taskId));
    setPending(false);
  };
  return (
    <div className="task-browser-notes" data-page-notes={notes.length}>
      <QueuedNotes cardId={queue} notes={notes} />
      <Button size="sm" variant="primary" pending={pending} onClick={() => void send()}>
        {taskBrowserSendNotes()} · {taskBrowserNotes({ count: notes.length })}
      </Button>
      {failure && (
        <p className="card-error" role="alert" dir="auto">
          {failure}
        </p>
      )}
    </div>
  );
}

/**
 * Finds the newest line of kind 'said'. Without one the text is empty, and the || in the folded
 * cue goes on to the general label. The kind is tested again because findLast may return undefined
 * and does not narrow the type of the line.
 */
function lastSaid(lines: Parameters<typeof doingWords>[0]): string {
  const said = lines.findLast(({ kind }) => kind === 'said');
  return said?.kind === 'said' ? said.text : '';
}
