import type { KeyboardEvent } from 'react';
import { runsRightToLeft, stepOfKey, stepTo } from './rovingFocus.ts';

/** Moves the keyboard round a row of tabs by the arrows, Home and End, and answers the tab that it comes to. */
export function stepTabs(event: KeyboardEvent<HTMLElement>): HTMLElement | undefined {
  const step = stepOfKey(event, runsRightToLeft(event.currentTarget));
  if (!step) return undefined;
  event.preventDefault();
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
  const place = tabs.findIndex((tab) => tab.matches(':focus'));
  const tab = tabs[stepTo(step, place, tabs.length)];
  tab?.focus();
  return tab;
}
