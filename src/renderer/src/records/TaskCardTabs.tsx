/*
 * Draws the tab strip of a task's card and moves between its tabs by click or key. The strip keeps
 * no choice of its own: `shown` comes from the caller, and a change goes through the shell store,
 * which also tells whether the task is a program and has a browser. Only the shown tab is in the
 * tab order; the arrow handling reaches the others.
 */
import type { KeyboardEvent } from 'react';
import {
  recordTabActivity,
  recordTabBrowser,
  recordTabCards,
  recordTabCrewmate,
  recordTabInfo,
  recordTabs,
} from '../../../shared/i18n/messages.ts';
import { runsRightToLeft } from '../design/focus/rovingFocus.ts';
import { stepOfKey, stepTo } from '../design/index.ts';
import { available } from '../focus/available.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import type { TaskTab } from '../state/stack/heldSlice.ts';
import './TaskCardTabs.css';

const TABS = {
  info: recordTabInfo,
  cards: recordTabCards,
  activity: recordTabActivity,
  crewmate: recordTabCrewmate,
  browser: recordTabBrowser,
} as const satisfies Record<TaskTab, () => string>;
/**
 * This order is both the drawn order and the one that keys step through.
 */
const ORDER: readonly TaskTab[] = ['info', 'cards', 'activity', 'crewmate', 'browser'];

export interface TaskCardTabsProps {
  readonly taskId: string;
  readonly shown: TaskTab;
}

/** The tabs of a task's card: each takes the place of the one before it on the stack. */
export function TaskCardTabs({ taskId, shown }: TaskCardTabsProps) {
  // A script does the work of a program, and nobody can be spoken to.
  const isProgram = useShellStore(
    ({ board }) => board?.tasks.find(({ id }) => id === taskId)?.program === true,
  );
  const hasBrowser = useShellStore(({ taskBrowsers }) => taskBrowsers[taskId] !== undefined);
  const missing = { crewmate: isProgram, browser: !hasBrowser } as Partial<Record<TaskTab, boolean>>;
  // The shown tab stays even when it counts as missing, so there is a selected tab to focus and to
  // step from. A program without a browser that shows 'info' gets info, cards and activity.
  const tabs = ORDER.filter((tab) => tab === shown || !missing[tab]);
  const show = (tab: TaskTab) => {
    // The store changes first and focus waits for the next frame, when the strip of the newly
    // shown card can be found in the document.
    shellStore.getState().showTaskTab(taskId, tab);
    // Each tab draws the strip anew, and the keyboard stays on it.
    requestAnimationFrame(() => {
      [...document.querySelectorAll(`[data-stage-entry="shown"] [data-card-tab="${tab}"]`)]
        .find(available)
        ?.focus({ preventScroll: true });
    });
  };
  const step = (event: KeyboardEvent<HTMLElement>) => {
    const taken = stepOfKey(event, runsRightToLeft(event.currentTarget));
    const tab = taken && tabs[stepTo(taken, tabs.indexOf(shown), tabs.length)];
    // A key that yields no step, or no tab, keeps its normal effect, since the default is
    // prevented only after this.
    if (!tab) return;
    event.preventDefault();
    show(tab);
  };
  return (
    <div role="tablist" aria-label={recordTabs()} className="card-tabs" onKeyDown={step}>
      {tabs.map((tab) => (
        <button
          key={tab}
          type="button"
          role="tab"
          aria-selected={tab === shown}
          tabIndex={tab === shown ? 0 : -1}
          data-card-tab={tab}
          onClick={() => show(tab)}
        >
          {TABS[tab]()}
        </button>
      ))}
    </div>
  );
}
