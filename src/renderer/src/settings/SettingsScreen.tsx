/*
 * Draws Settings as a column of tabs and the panel of the selected one, mixing the app's own
 * sections with those that plugins bring. The shell store holds the wanted section: a click on a
 * tab writes it there, and the next draw works out from it which tab is selected and what the
 * panel shows. The screen also tells the store which tabs it offers, moves the focus when it comes
 * and goes, and leaves for the home view on Escape.
 */
import { useEffect, useId, useLayoutEffect, useRef, useSyncExternalStore } from 'react';
import { settingsScreenSections, settingsScreenTitle } from '../../../shared/i18n/messages.ts';
import { TYPING_CONTROL_SELECTOR } from '../../../shared/keyboard/typing.ts';
import { useLate } from '../common/late.ts';
import { isComposing, stepTabs } from '../design/index.ts';
import { available, focusTakenElsewhere, modalOpen } from '../focus/available.ts';
import { focusRegion } from '../focus/windowRegions.ts';
import { pluginHost } from '../panels/host/pluginHost.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { FrameSection } from './plugins/FrameSection.tsx';
import { useOfferedSections } from './plugins/useOfferedSections.ts';
import { isSettingsSection, ownSections, SETTINGS_SECTIONS } from './sections.ts';
import { settingsColumnStyle } from './settingsColumnStyle.ts';
import './SettingsScreen.css';

/** Every lasting choice of the captain's, in place of the home screen: one tab an area. */
export function SettingsScreen() {
  const wanted = useShellStore((state) => state.settingsSection);
  // React compares what list answers from one call to the next, so it has to give the same value
  // until the sections change, or the screen would draw without end.
  const brought = useOfferedSections(
    useSyncExternalStore(pluginHost.subscribe, pluginHost.settingsSections.list),
  );
  const section = brought.find((one) => one.id === wanted);
  const thisMac = useShellStore((state) => state.thisMac);
  const keepsSecrets = useShellStore((state) => state.keepsSecrets);
  const sections = ownSections({ thisMac, keepsSecrets });
  // A wanted section counts only if this window has it. With nothing wanted, or with one that is
  // no longer offered, the general section stands in.
  const own = wanted !== null && isSettingsSection(wanted) && sections.includes(wanted) ? wanted : 'general';
  const selected = section?.id ?? own;
  const id = useId();
  const panel = useRef<HTMLDivElement>(null);
  // Asked for on each draw, also when a plugin's section is shown, because a hook can't be called
  // conditionally. The panel stays empty while there is no content yet.
  const Content = useLate(SETTINGS_SECTIONS[own].content);
  const tabs = [
    ...sections.map((each) => ({ id: each, label: SETTINGS_SECTIONS[each].label() })),
    ...brought,
  ];
  // The list of tabs is a new array on each draw, so the ids are joined into one string that the
  // effect can compare by value. An id must not contain a line break, or it would be split in two.
  const offered = tabs.map((tab) => tab.id).join('\n');
  useEffect(() => shellStore.getState().offerSettings(offered.split('\n')), [offered]);
  useFocusOnVisit();
  useLeavingByEscape();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each section is read from its start.
  useLayoutEffect(() => {
    // The panel element stays while its column is replaced, and would otherwise keep the scroll
    // position of the section before. A layout effect does this before the new section is painted.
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
        onKeyDown={(event) => stepTabs(event)?.click()}
      >
        {tabs.map((tab) => (
          <button
            key={tab.id}
            type="button"
            role="tab"
            id={`${id}-${tab.id}`}
            className="settings-tab"
            aria-selected={tab.id === selected}
            aria-controls={`${id}-panel`}
            tabIndex={tab.id === selected ? 0 : -1}
            data-settings-tab={tab.id}
            onClick={() => shellStore.getState().openSettings(tab.id)}
          >
            {tab.label}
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
          {section ? <FrameSection section={section} /> : Content && <Content />}
        </div>
      </div>
    </main>
  );
}

/** Whoever opens Settings is at its tabs, and can write when they leave: in the field where they were, or the message. */
function useFocusOnVisit(): void {
  useEffect(() => {
    // Read once at mount, before the focus moves to the tabs; the cleanup needs it to find the way
    // back.
    const before = document.activeElement;
    // Drawn anew in another language, a control may have its focus back already.
    if (!before?.closest('.settings')) focusRegion('settings-tabs');
    return () => {
      // What had the focus shows again only after this.
      requestAnimationFrame(() => {
        // Focus in the top bar doesn't count as taken, so leaving by a control there still brings
        // the person back to writing.
        const isElsewhere = focusTakenElsewhere() && !document.activeElement?.closest('[data-topbar]');
        // Read when the frame comes and not at the cleanup, so a search opened in between keeps
        // the focus.
        if (isElsewhere || shellStore.getState().commandSearchOpen) return;
        // Only a control for typing gets the focus back; after a button, for example, it goes to
        // the message, or to the first-run region where there is no message to take it.
        if (before?.matches(TYPING_CONTROL_SELECTOR) && available(before)) before.focus();
        else if (!focusRegion('main-message')) focusRegion('first-run');
      });
    };
  }, []);
}

function useLeavingByEscape(): void {
  // The listener is added once and reads the store at each key press, so it needs no dependencies
  // to see the current state.
  useEffect(() => {
    const hear = (event: globalThis.KeyboardEvent) => {
      const { commandSearchOpen, recordingKeys, setView } = shellStore.getState();
      // Escape may belong to something further in: a handler that already used it, an input
      // method, the command search, the recording of keys or an open modal. Without these checks
      // one press would close that and leave Settings too.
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
