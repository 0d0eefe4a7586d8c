/*
 * Shows a warning button while a panel's status holds something wrong, and a popover with one
 * section for each trouble. The status comes from outside and decides which sections there are;
 * each section keeps for itself whether its press is pending, done or failed. A press calls
 * `ambrovex.plugins` and changes no status here, so a section goes away only when a new status
 * arrives without it.
 */
import { type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { formatTime } from '../../../../shared/i18n/formats.ts';
import {
  panelBackgroundUpdate,
  panelFailingAsk,
  panelFailingAsked,
  panelFailingHeading,
  panelFailingLooking,
  panelFailingSince,
  panelIntegrationAskAgain,
  panelMarkAsking,
  panelMarkDeclined,
  panelMarkDetails,
  panelMarkPaused,
  panelMarkStopped,
  panelMarkUpdateAsked,
  panelRetry,
} from '../../../../shared/i18n/messages.ts';
import type { PanelFailingRead, PanelRead, PanelStatus } from '../../../../shared/panels/snapshot.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, IconButton } from '../../design/index.ts';
import './PanelStatusMark.css';

const WHEN = { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const;

export interface PanelStatusMarkProps {
  readonly id: string;
  readonly title: string;
  readonly status: PanelStatus;
}

/** A mark beside a panel's title for as long as something is wrong with its background work; a press tells what. */
export function PanelStatusMark({ id, title, status }: PanelStatusMarkProps) {
  const details = useRef<HTMLDivElement>(null);
  const place = useId();
  const { stopped, paused, failing, integrationAsks = [] } = status;
  useEffect(() => {
    // A press in a frame is none of this page's.
    const close = () => details.current?.hidePopover();
    // Focus that moves into a frame blurs this window, which is the sign of a press there that the
    // popover's own closing doesn't get. It closes as well when the whole window loses the focus.
    addEventListener('blur', close);
    return () => removeEventListener('blur', close);
  }, []);
  // Comes after the hooks, and an empty list of asks counts as nothing wrong.
  if (!stopped && !paused && !failing && integrationAsks.length === 0) return null;
  // Named by the panel, so that each popover finds its own button among several marks. The
  // button's `data-panel-mark` names only the first trouble in the order stopped, paused, failing,
  // asking: a panel both paused and failing is marked 'paused', yet its popover has both sections.
  const anchor = `--panel-mark-${id}`;
  return (
    <span>
      <IconButton
        label={panelMarkDetails({ title })}
        size="sm"
        popoverTarget={place}
        style={{ anchorName: anchor }}
        data-panel-mark={stopped ? 'stopped' : paused ? 'paused' : failing ? 'failing' : 'asking'}
      >
        <svg width="14" height="14" viewBox="0 0 24 24" aria-hidden="true">
          <path d="M12 4 21 20H3ZM12 10v4.5M12 17.4v.1" />
        </svg>
      </IconButton>
      <div
        ref={details}
        id={place}
        popover="auto"
        role="dialog"
        aria-label={panelMarkDetails({ title })}
        className="panel-details"
        style={{ positionAnchor: anchor }}
      >
        <h3>{panelMarkDetails({ title })}</h3>
        {stopped && (
          <Section words={panelMarkStopped()} label={panelRetry()} press={() => ambrovex.plugins.retry(id)} />
        )}
        {paused && (
          <Section
            words={panelMarkPaused()}
            label={panelBackgroundUpdate()}
            done={panelMarkUpdateAsked()}
            isDone={paused.asked}
            press={() => ambrovex.plugins.askAbout(id, 'update')}
          />
        )}
        {failing && (
          <Section
            words={panelFailingHeading()}
            label={panelFailingAsk()}
            pressed={panelFailingAsked()}
            done={panelFailingLooking()}
            press={() => ambrovex.plugins.askAbout(id, 'failing')}
          >
            <ul>
              {failing.map((each) => (
                <li key={readName(each.read)}>{sinceWords(each)}</li>
              ))}
            </ul>
          </Section>
        )}
        {integrationAsks.map(({ integration, place, action, state }) => (
          <Section
            key={`${integration}/${action}`}
            words={state === 'asking' ? panelMarkAsking({ place }) : panelMarkDeclined({ place })}
            label={panelIntegrationAskAgain()}
            press={() => ambrovex.plugins.askAgain(id, integration, action)}
          />
        ))}
      </div>
    </span>
  );
}

interface SectionProps {
  readonly words: string;
  /** Of its button, and what that says once it was pressed, where one press is enough. */
  readonly label: string;
  /**
   * Falls back to `label`, so the button keeps its words if this is left out.
   */
  readonly pressed?: string;
  readonly press: () => Promise<unknown>;
  /** What holds once it was pressed. */
  readonly done?: string;
  /**
   * Holds from the status already, as with an update asked for earlier, so the button is off
   * without a press here.
   */
  readonly isDone?: boolean;
  readonly children?: ReactNode;
}

/** One thing that is wrong. Its button is off while its press is on the way. */
function Section({ words, label, pressed = label, press, done, isDone = false, children }: SectionProps) {
  const [isPending, setPending] = useState(false);
  const [isAsked, setAsked] = useState(false);
  const [failure, setFailure] = useState<string>();
  // Without `done` a section is never over: Retry can be pressed again once its call has ended.
  // With it, one press that succeeds turns the button off for as long as the section stays
  // mounted.
  const isOver = done !== undefined && (isDone || isAsked);
  const run = async () => {
    setPending(true);
    // Takes the last failure away before the new try, so an old alert doesn't stand beside a
    // pending press.
    setFailure(undefined);
    try {
      await press();
      // Reached only if the press went through; after a failure the button comes back for another
      // try.
      setAsked(true);
    } catch (error) {
      setFailure(failureWords(error));
    }
    // Runs after success and failure alike, since the catch lets nothing through.
    setPending(false);
  };
  return (
    <section>
      <p>{words}</p>
      {children}
      {isOver && <p role="status">{done}</p>}
      {failure !== undefined && <p role="alert">{failure}</p>}
      <Button variant="secondary" size="sm" disabled={isPending || isOver} onClick={run}>
        {isOver ? pressed : label}
      </Button>
    </section>
  );
}

function sinceWords({ read, since, tries }: PanelFailingRead): string {
  const time = formatTime(since, WHEN);
  return panelFailingSince({ read: readName(read), time, count: tries });
}

/** As the panel's maker named it. */
function readName(read: PanelRead): string {
  // A call to `list` at the place `Mail` reads as "Mail · list"; background work goes by its task
  // alone.
  switch (read.kind) {
    case 'background':
      return read.task;
    case 'call':
      return `${read.place} · ${read.action}`;
    case 'event':
      return `${read.place} · ${read.event}`;
  }
}
