/*
 * Decides whether a slot for a first panel of one's own is offered, and draws that slot into a
 * host element on the rail. The hook gathers four facts, from the shell store, the settings and
 * the heard snapshot, and leaves the verdict to showsCreatePanelSlot. Pressing the slot starts a
 * draft message; its close button hides it through the rail store under CREATE_PANEL_ID, the same
 * key that the hook reads in the layout.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import {
  panelCreateAsk,
  panelCreateHide,
  panelCreateTitle,
  panelCreateWhat,
} from '../../../../shared/i18n/messages.ts';
import { showsCreatePanelSlot } from '../../../../shared/panels/createPanelSlot.ts';
import { CREATE_PANEL_ID } from '../../../../shared/panels/panelId.ts';
import type { PersonalSnapshot } from '../../../../shared/panels/snapshot.ts';
import { CloseGlyph, IconButton } from '../../design/index.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { personalPanels } from '../personal/personalSnapshot.ts';
import { railStore } from './railStore.ts';

/** Whether the captain is offered to have a first panel of their own made. */
export function useCreatePanelSlot(): boolean {
  const thirdCrewmateDoneAt = useShellStore((state) => state.firstRun?.thirdCrewmateDoneAt ?? null);
  const hidden = useShellStore((state) => state.layout.hiddenPanels[CREATE_PANEL_ID] === true);
  // The settings are asked only once the third crewmate is done and the slot isn't hidden, as no
  // other case needs them.
  const panelsOn = usePanelsOn(thirdCrewmateDoneAt !== null && !hidden);
  const heard = useSyncExternalStore(personalPanels.subscribe, personalPanels.get);
  // Undefined means that no snapshot was heard yet, which differs from false, a snapshot without
  // such a panel.
  const ownPanel = heard ? hasOwnPanel(heard.snapshot) : undefined;
  return showsCreatePanelSlot({ thirdCrewmateDoneAt, hidden, panelsOn, ownPanel });
}

/** Whether the captain's own panels may run; asked for only while it matters. */
function usePanelsOn(matters: boolean): boolean {
  const [isOn, setOn] = useState<boolean>();
  useEffect(() => {
    if (!matters) return;
    const { settings } = ambrovex;
    // Listening starts before the question is asked, so a change made between the two isn't lost.
    const end = settings.onShellPreferences(({ panels }) => setOn(panels.enabled));
    settings.getPanels().then(
      // What was pushed meanwhile is newer.
      ({ enabled }) => setOn((pushed) => pushed ?? enabled),
      (error) => console.warn('[panels] the switch of own panels is not known:', error),
    );
    return end;
  }, [matters]);
  // While the switch is unknown, or couldn't be read, it counts as off.
  return isOn === true;
}

function hasOwnPanel({ extensions, drafts }: PersonalSnapshot): boolean {
  return [...extensions, ...drafts].some(({ source }) => source === 'yours');
}

/** Offers a first panel of the captain's own: a press begins the message that asks for it. */
export function CreatePanelSlot({ host }: { readonly host: HTMLElement }) {
  const begin = () => {
    const { beginDraft, focusMainMessage } = shellStore.getState();
    beginDraft(`${panelCreateAsk()} `);
    focusMainMessage();
  };
  return createPortal(
    <>
      <button type="button" onClick={begin}>
        <strong>{panelCreateTitle()}</strong>
        <span>{panelCreateWhat()}</span>
      </button>
      <IconButton label={panelCreateHide()} size="sm" onClick={() => railStore.hide(CREATE_PANEL_ID)}>
        <CloseGlyph size={14} />
      </IconButton>
    </>,
    host,
  );
}
