/*
 * Joins the speech model on disk, the recognizer and the keyboard of a window to the page that
 * dictates. Without pins createVoice gives nothing; the state request then answers 'none', while
 * fetching, preparing and transcribing fail with a message. followVoiceKeys needs none of this and
 * only pushes key events to the page.
 */
import { dataPath } from '../../core/common/dataFolder.ts';
import { coreNoSpeechModel } from '../../shared/i18n/messages.ts';
import type { SpeechModelPins, VoiceKey } from '../../shared/records/voice.ts';
import { hostHandlers, OK } from '../ipc/hostHandlers.ts';
import type { WebWindow } from '../webview/webview.ts';
import { Recognizer } from './recognizer.ts';
import { startRecognizer } from './startRecognizer.ts';
import { VoiceModelService } from './voiceModelService.ts';

/** What hears the captain on this computer; nothing in a build without a speech model. */
export interface Voice {
  readonly model: VoiceModelService;
  readonly recognizer: Pick<Recognizer, 'prepare' | 'stop' | 'transcribe'>;
}

export function createVoice(userDataDir: string, pins: SpeechModelPins | undefined): Voice | undefined {
  if (pins === undefined) return undefined;
  const model = new VoiceModelService(dataPath(userDataDir, 'speech-model'), pins);
  // The places are worked out from the pins alone, so this needs no downloaded model yet.
  return { model, recognizer: new Recognizer(startRecognizer(() => model.places())) };
}

/** What a window's page asks to have speech heard. */
export function voiceHandlers(voice: Voice | undefined) {
  const offered = () => {
    if (voice === undefined) throw new Error(coreNoSpeechModel());
    return voice;
  };
  return hostHandlers({
    'amx:voice:state': () => voice?.model.state() ?? { model: 'none', bytes: 0 },
    'amx:voice:fetch-model': async () => {
      await offered().model.ensureModel(() => {});
      return OK;
    },
    'amx:voice:prepare': async () => {
      await offered().recognizer.prepare();
      return OK;
    },
    'amx:voice:transcribe': async (_, clip) => ({
      text: await offered().recognizer.transcribe(Buffer.from(clip, 'base64')),
    }),
  });
}

const MODIFIER = /^(?:Alt|Control|Meta|Shift)(?:Left|Right)$/;

/** Tells the window's page what dictation goes by, wherever in the window the keyboard is: modifiers, and no other key. */
export function followVoiceKeys(window: WebWindow): void {
  // Codes of the modifiers that are down, left and right apart: with ControlLeft and ControlRight
  // held, letting go of one leaves the other.
  const held = new Set<string>();
  const tell = (key: VoiceKey) => window.push('amx:voice:key', key);
  window.on('key', ({ press: { code, repeat } }) => {
    if (MODIFIER.test(code)) {
      // Added on a repeat too, so a modifier still held after a blur counts again, though the page
      // isn't told twice.
      held.add(code);
      if (!repeat) tell({ code, down: true });
    } else if (held.size > 0) tell({ code: null, down: true });
  });
  window.on('release', ({ code }) => {
    held.delete(code);
    tell({ code, down: false });
  });
  window.on('blur', () => {
    // The release may go to another window, so the page hears the same null as for a foreign key
    // before the set is emptied.
    if (held.size > 0) tell({ code: null, down: true });
    held.clear();
  });
}
