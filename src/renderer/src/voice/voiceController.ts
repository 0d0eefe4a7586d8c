import { createStore } from 'zustand/vanilla';
import { errorWords } from '../../../shared/common/errorWords.ts';
import type { Dictation } from '../../../shared/records/dictation.ts';
import type { SpeechModelState } from '../../../shared/records/voice.ts';
import { type Capture, startCapture } from './capture.ts';
import { clipText, isAudioSilent, isLikelyHallucination, MIN_CLIP_SECONDS } from './clip.ts';
import { dictationKey } from './dictationKey.ts';
import { type MicLine, readMicAccess, settledMicLine } from './micAccess.ts';
import { fieldForVoice, type VoiceField } from './voiceField.ts';

export interface VoiceState {
  /** The microphone opens first; then the captain is heard with the key held, or until it is pressed again. */
  readonly listening: 'no' | 'opening' | 'held' | 'free';
  /** How many clips are being turned into words. */
  readonly transcribing: number;
  readonly micLine: MicLine | undefined;
  /** The captain spoke where there is no model yet, which is offered or on its way. */
  readonly model: 'offered' | 'fetching' | undefined;
  readonly problem: string | undefined;
}

interface Hearing {
  isFree: boolean;
  readonly field: VoiceField;
  readonly capture: Promise<Capture | undefined>;
}

const AT_REST: VoiceState = {
  listening: 'no',
  transcribing: 0,
  micLine: undefined,
  model: undefined,
  problem: undefined,
};

/** The window's one way from the microphone into a field. */
export class VoiceController {
  readonly state = createStore<VoiceState>(() => AT_REST);
  #dictation: Dictation | undefined;
  #model: SpeechModelState = { model: 'none', bytes: 0 };
  #hearing: Hearing | undefined;
  /** Words come into their fields in the order in which they were spoken. */
  #inserted: Promise<void> = Promise.resolve();

  /** What a download would fetch. */
  get modelBytes(): number {
    return this.#model.bytes;
  }

  get key(): string | null {
    const { enabled, key } = this.#dictation ?? {};
    return enabled && key && this.#model.model !== 'none' ? key : null;
  }

  start(): void {
    const follow = (dictation: Dictation) => {
      const before = this.key;
      this.#dictation = dictation;
      // The key that would end it does so no more.
      if (this.key !== before) void this.#cancel();
    };
    ambrovex.settings.getDictation().then(follow, () => {});
    ambrovex.settings.onDictation(follow);
    void this.#readModel();
    ambrovex.voice.onKey(
      dictationKey(() => this.key, {
        begin: () => this.#begin(),
        goOn: () => this.#goOn(),
        finish: () => void this.finish(),
        cancel: () => void this.#cancel(),
        hears: () => this.#hearing !== undefined,
      }),
    );
  }

  /** Lets the microphone go and has the words put where the captain began to speak. */
  async finish(): Promise<void> {
    const hearing = this.#take();
    if (hearing === undefined) {
      if (this.#model.model === 'missing') this.#show({ model: 'offered' });
      return;
    }
    const clip = await (await hearing.capture)?.stop();
    if (clip === undefined || isAudioSilent(clip)) return;
    this.#show({ transcribing: this.state.getState().transcribing + 1 });
    const words = ambrovex.voice.transcribe(clipText(clip)).then(
      ({ text }) => text.trim(),
      (error) => {
        this.#show({ problem: errorWords(error) });
        return '';
      },
    );
    const before = this.#inserted;
    this.#inserted = before.then(async () => {
      const text = await words;
      if (!isLikelyHallucination(text)) hearing.field.insert(text);
      this.#show({ transcribing: this.state.getState().transcribing - 1 });
    });
  }

  async fetchModel(): Promise<void> {
    this.#show({ model: 'fetching', problem: undefined });
    try {
      await ambrovex.voice.fetchModel();
      await this.#readModel();
      this.#show({ model: undefined });
    } catch (error) {
      this.#show({ model: 'offered', problem: errorWords(error) });
    }
  }

  /** Takes away what stands under the message. */
  dismiss(): void {
    this.#show({ model: undefined, micLine: undefined, problem: undefined });
  }

  #begin(): void {
    if (this.#model.model !== 'ready') return;
    this.#show({ listening: 'opening', problem: undefined });
    const hearing = { isFree: false, field: fieldForVoice(), capture: this.#capture() };
    this.#hearing = hearing;
    void hearing.capture.then((capture) => {
      if (capture && this.#hearing === hearing) this.#show({ listening: hearing.isFree ? 'free' : 'held' });
    });
    // The model loads while somebody speaks, and not for a shortcut. What keeps it from that is told with the clip.
    const prepare = () => {
      if (this.#hearing === hearing) ambrovex.voice.prepare().catch(() => {});
    };
    setTimeout(prepare, MIN_CLIP_SECONDS * 1_000);
  }

  #goOn(): void {
    if (this.#hearing) {
      this.#hearing.isFree = true;
      if (this.state.getState().listening === 'held') this.#show({ listening: 'free' });
    }
    if (this.#model.model === 'missing') this.#show({ model: 'offered' });
  }

  async #cancel(): Promise<void> {
    await (await this.#take()?.capture)?.stop();
  }

  #take(): Hearing | undefined {
    const hearing = this.#hearing;
    this.#hearing = undefined;
    this.#show({ listening: 'no' });
    return hearing;
  }

  async #capture(): Promise<Capture | undefined> {
    try {
      const line = settledMicLine(await readMicAccess());
      if (line !== undefined) {
        this.#refuse(line);
        return undefined;
      }
      return await startCapture(() => void this.finish());
    } catch {
      this.#refuse('off');
      return undefined;
    }
  }

  #refuse(micLine: MicLine): void {
    // Somebody who only touched the key asked for nothing.
    if (this.#hearing === undefined) return;
    this.#hearing = undefined;
    this.#show({ micLine, listening: 'no' });
  }

  async #readModel(): Promise<void> {
    this.#model = await ambrovex.voice.state().catch(() => this.#model);
  }

  #show(change: Partial<VoiceState>): void {
    this.state.setState(change);
  }
}

export const voiceController = new VoiceController();
