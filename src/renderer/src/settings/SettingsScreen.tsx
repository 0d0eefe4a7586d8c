import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useRef } from 'react';
import { settingsScreenSections, settingsScreenTitle } from '../../../shared/i18n/messages.ts';
import { TYPING_CONTROL_SELECTOR } from '../../../shared/keyboard/typing.ts';
import { useLate } from '../common/late.ts';
import { isComposing, stepOfKey, stepTo } from '../design/index.ts';
import { available, focusTakenElsewhere, modalOpen } from '../focus/available.ts';
import { focusRegion } from '../focus/windowRegions.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { isSettingsSection, SETTINGS_SECTION_IDS, SETTINGS_SECTIONS } from './sections.ts';
import { settingsColumnStyle } from './settingsColumnStyle.ts';
import './SettingsScreen.css';

/** Every lasting choice of the captain's, in place of the home screen: one tab an area. */
export function SettingsScreen() {
  const wanted = useShellStore((state) => state.settingsSection);
  const selected = wanted !== null && isSettingsSection(wanted) ? wanted : 'general';
  const id = useId();
  const panel = useRef<HTMLDivElement>(null);
  const Content = useLate(SETTINGS_SECTIONS[selected].content);
  useFocusOnVisit();
  useLeavingByEscape();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each section is read from its start.
  useLayoutEffect(() => {
    panel.current?.scrollTo(0, 0);
  }, [selected]);
  return (
    <main className="settings">
      <h1 className="settings-title">{settingsScreenTitle()}</h1>
      <div
        className="settings-tabs"
        role="tablist"
        aria-label={settingsScreenSections()}
        aria-orientation="vertical"
        data-window-region="settings-tabs"
        onKeyDown={stepTabs}
      >
        {SETTINGS_SECTION_IDS.map((section) => (
          <button
            key={section}
            type="button"
            role="tab"
            id={`${id}-${section}`}
            className="settings-tab"
            aria-selected={section === selected}
            aria-controls={`${id}-panel`}
            tabIndex={section === selected ? 0 : -1}
            data-settings-tab={section}
            onClick={() => shellStore.getState().openSettings(section)}
          >
            {SETTINGS_SECTIONS[section].label()}
          </button>
        ))}
      </div>
      <div
        ref={panel}
        className="settings-panel"
        role="tabpanel"
        id={`${id}-panel`}
        aria-labelledby={`${id}-${selected}`}
        data-window-region="settings-panel"
      >
        <div key={selected} className="settings-column" style={settingsColumnStyle}>
          {Content && <Content />}
        </div>
      </div>
    </main>
  );
}

/** The focus selects: a step shows the next section at once. */
function stepTabs(event: KeyboardEvent<HTMLElement>): void {
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
  const step = stepOfKey(event, document.documentElement.dir === 'rtl');
  if (!step) return;
  event.preventDefault();
  const place = tabs.findIndex((tab) => tab.matches(':focus'));
  const tab = tabs[stepTo(step, place, tabs.length)];
  tab?.focus();
  tab?.click();
}

/** Whoever opens Settings is at its tabs, and can write when they leave: in the field where they were, or the message. */
function useFocusOnVisit(): void {
  useEffect(() => {
    const before = document.activeElement;
    // Drawn anew in another language, a control may have its focus back already.
    if (!before?.closest('.settings')) focusRegion('settings-tabs');
    return () => {
      // What had the focus shows again only after this.
      requestAnimationFrame(() => {
        const isElsewhere = focusTakenElsewhere() && !document.activeElement?.closest('[data-topbar]');
        if (isElsewhere || shellStore.getState().commandSearchOpen) return;
        if (before?.matches(TYPING_CONTROL_SELECTOR) && available(before)) before.focus();
        else if (!focusRegion('main-message')) focusRegion('first-run');
      });
    };
  }, []);
}

function useLeavingByEscape(): void {
  useEffect(() => {
    const hear = (event: globalThis.KeyboardEvent) => {
      const { commandSearchOpen, recordingKeys, setView } = shellStore.getState();
      const isTaken =
        event.defaultPrevented || isComposing(event) || commandSearchOpen || recordingKeys || modalOpen();
      if (event.key !== 'Escape' || isTaken) return;
      event.preventDefault();
      setView('home');
    };
    addEventListener('keydown', hear);
    return () => removeEventListener('keydown', hear);
  }, []);
}
