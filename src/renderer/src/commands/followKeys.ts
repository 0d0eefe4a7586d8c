/*
 * Carries key presses from the page to the program, and commands from the program back to the
 * store. A press that `hear` picks out isn't run here: it goes out through `offer`, and what is to
 * run comes in through `onCommand`, where it is noted in the store before `runCommand` takes it.
 * The store is also told of the next keys, and its `recordingKeys` decides how the window is
 * marked. One abort signal and a list of endings undo all of this together.
 */
import { pressMatches } from '../../../shared/keyboard/chords.ts';
import { COMMAND_IDS } from '../../../shared/keyboard/commands.ts';
import type { Bindings } from '../../../shared/keyboard/keymap.ts';
import { boundCommand } from '../../../shared/keyboard/resolvePress.ts';
import { TYPING_CONTROL_SELECTOR } from '../../../shared/keyboard/typing.ts';
import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import { ignored } from '../common/ignored.ts';
import { typeAhead } from '../composer/typeAhead.ts';
import { keyPress } from '../design/index.ts';
import { heldPress } from '../keys/heldPress.ts';
import { markWindowKeys } from '../keys/markWindowKeys.ts';
import type { ShellStore } from '../state/shellStore.ts';
import { commandRefusal } from './commandRefusal.ts';
import { readWindowFacts } from './readWindowFacts.ts';
import { runCommand } from './runCommand.ts';

const TO_MESSAGE = 'focus.main-message';

export interface WindowKeysApi {
  readonly keyboard: Pick<SteerwrightApi['keyboard'], 'offer' | 'onCommand' | 'onNextKeys'>;
}

/**
 * Runs the commands whose keys the program heard, until the returned function is called. A key that works only where
 * nobody types reaches the page: it is offered back, and the program decides.
 */
export function followShellCommands(store: ShellStore, api: WindowKeysApi): () => void {
  const page = new AbortController();
  const hear = (event: KeyboardEvent) => {
    // A press that another handler or `dropRepeats` has already prevented goes no further, and
    // neither does one made in a field.
    if (event.defaultPrevented || isTyping(document.activeElement)) return;
    const press = keyPress(event);
    if (press.repeat || !worksNotTyping(press, store.getState().bindings)) return;
    event.preventDefault();
    api.keyboard.offer(press, null).catch(ignored);
    // Doesn't wait for the answer to the offer, so what is typed right after the key can be dealt
    // with before the focus has moved.
    if (leadsToMessage(press, store)) typeAhead(store);
  };
  const dropRepeats = (event: KeyboardEvent) => {
    if (heldPress(event)) event.preventDefault();
  };
  // Capturing on the window puts this ahead of the page's own handlers, while `hear` bubbles and
  // comes after them.
  addEventListener('keydown', dropRepeats, { capture: true, signal: page.signal });
  addEventListener('keydown', hear, { signal: page.signal });
  const mark = ({ recordingKeys }: { readonly recordingKeys: boolean }) =>
    markWindowKeys(recordingKeys ? 'recording' : 'commands');
  // The store's subscription ends before the mark is cleared, so no later change of state can put
  // a mark back.
  const ends = [
    api.keyboard.onCommand(({ command }) => {
      store.getState().noteKeyPressed(command);
      runCommand(command, store);
    }),
    api.keyboard.onNextKeys(({ keys }) => store.getState().applyNextKeys(keys)),
    store.subscribe(mark),
    () => page.abort(),
    () => markWindowKeys(null),
  ];
  mark(store.getState());
  return () => {
    for (const end of ends) end();
  };
}

/** Whether the program will answer a press by putting the focus in the main message. */
function leadsToMessage(press: ReturnType<typeof keyPress>, store: ShellStore): boolean {
  const state = store.getState();
  // Both must hold: the key is bound to the command outside fields, and nothing refuses it on the
  // page as it is now.
  return (
    boundCommand(press, { notTyping: true }, state.bindings) === TO_MESSAGE &&
    commandRefusal(TO_MESSAGE, state, readWindowFacts()) === undefined
  );
}

function isTyping(focused: Element | null): boolean {
  return (
    focused?.matches(TYPING_CONTROL_SELECTOR) || (focused instanceof HTMLElement && focused.isContentEditable)
  );
}

function worksNotTyping(press: ReturnType<typeof keyPress>, bindings: Bindings): boolean {
  return COMMAND_IDS.some((id) =>
    bindings[id].some((binding) => binding.when === 'not-typing' && pressMatches(press, binding)),
  );
}
