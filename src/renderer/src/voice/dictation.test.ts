/*
 * Checks that two dictations land in the message in spoken order, even though the first is still
 * being transcribed when the second begins. The stage answers the voice channels itself, and the
 * test presses and releases the key by pushing events to the window.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../test/standins/page.ts';

/** The browser's own stand-in for a microphone, which beeps. */
const MICROPHONE = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'];

let clips = 0;
/**
 * Holds back the first clip's text until the second clip has arrived.
 */
const first = Promise.withResolvers<{ text: string }>();
const stage = new PageStage([...CALM, ...MICROPHONE], {
  'amx:cards:list': () => [],
  'amx:settings:dictation:get': () => ({ enabled: true, key: 'ControlRight' }),
  'amx:voice:state': () => ({ model: 'ready', bytes: 0 }),
  'amx:voice:mic-access': () => ({ access: 'granted' }),
  'amx:voice:prepare': () => ({ ok: true }),
  'amx:voice:transcribe': (clip) => {
    assert(clip.length > 1_000);
    clips += 1;
    if (clips === 1) return first.promise;
    // Both answers become ready at nearly the same time, the first only now.
    first.resolve({ text: 'Merge the menu' });
    return { text: 'and then rest' };
  },
});
after(() => stage.close());

test('what the captain says stands in the message in the order in which they said it', async () => {
  const { window, until } = await stage.open('window');
  const message = `document.querySelector('[data-message-field=main-message]')`;
  await until(message);
  const line = (state: string) => until(`document.querySelector('[data-voice-line=${state}]')`);
  // Until it beeps there is nothing to turn into words.
  const isHeard = `document.querySelector('.voice-level > span')?.style.scale > '0.3'`;
  for (const spoken of [1, 2]) {
    window.push('amx:voice:key', { code: 'ControlRight', down: true });
    await line('listening');
    await until(isHeard);
    // Holds the key for 450 ms more, past the 0.4 seconds below which a clip is no dictation.
    await until(`new Promise((resolve) => setTimeout(resolve, 450, true))`);
    window.push('amx:voice:key', { code: 'ControlRight', down: false });
    if (spoken === 1) await line('transcribing');
  }
  await until(`${message}.value === 'Merge the menu and then rest'`);
});
