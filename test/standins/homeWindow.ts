import { panelFilesFrom } from '../../src/main/frames/panelFilesFrom.ts';
import { CORE_INVOKE_CHANNELS } from '../../src/shared/ipc.ts';
import { CALM, PageStage } from './page.ts';
import type { HomeAnswers } from './standInHome.ts';
import type { TalkingHome } from './talkingHome.ts';

const FIELD = 'document.querySelector("[data-message-field=main-message]")';

/** A window before a home that really runs, with what its own program answers besides. */
export async function openWindow(
  t: { readonly after: (end: () => unknown) => void },
  home: Pick<TalkingHome, 'core'>,
  program: HomeAnswers = {},
) {
  const answers: HomeAnswers = {
    ...Object.fromEntries(
      CORE_INVOKE_CHANNELS.map((channel) => [
        channel,
        (...args: readonly unknown[]) => Reflect.apply(home.core.dispatch, undefined, [channel, args]),
      ]),
    ),
    'amx:app:fence': () => ({ ok: true }),
    ...program,
  };
  const stage = new PageStage(
    CALM,
    answers,
    panelFilesFrom((request) => home.core.dispatch('amx:plugins:files', [request])),
  );
  t.after(() => stage.close());
  // What the home pushes while the page opens, such as the welcome card, reaches it as well.
  const opening = stage.open('window');
  home.core.events.subscribe(
    (channel, payload) => void opening.then(({ window }) => window.push(channel, payload)),
  );
  const { window, person, until } = await opening;
  /** Types where the keyboard is. */
  const type = async (words: string) => {
    await person.read(`document.execCommand('insertText', false, ${JSON.stringify(words)})`);
    await person.press('Enter');
  };
  return {
    window,
    person,
    until,
    type,
    say: async (words: string) => {
      await until(`${FIELD} && !${FIELD}.disabled`);
      await person.read(`${FIELD}.focus()`);
      await type(words);
    },
    /** Clicks the button of these words as soon as it takes a click: a card's waits until its body can be read. */
    press: (words: string, place = '') =>
      until(`(() => {
        const button = [...document.querySelectorAll('${place} button')].find((each) => each.checkVisibility() &&
          !each.disabled && each.ariaDisabled !== 'true' && each.textContent.includes(${JSON.stringify(words)}));
        button?.click();
        return button;
      })()`),
  };
}
