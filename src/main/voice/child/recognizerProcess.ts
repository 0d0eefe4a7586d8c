// Hears speech, in a process of its own.

import { createRequire } from 'node:module';
import { z } from 'zod';
import { VOICE_SAMPLE_RATE } from '../../../shared/records/voice.ts';
import type { RecognizerRequest, RecognizerResponse } from '../recognizer.ts';
import { clipParts } from './clipParts.ts';

/** What is used of the speech runtime, which not every system has. */
interface SpeechRuntime {
  readonly OfflineRecognizer: new (
    config: object,
  ) => {
    createStream(): { acceptWaveform(wave: { samples: Float32Array; sampleRate: number }): void };
    decode(stream: object): void;
    getResult(stream: object): { readonly text: string };
  };
}

/**
 * Tells the message that carries the model's files from the requests, which have no such field.
 */
const modelSchema = z.object({
  model: z.object({ encoder: z.string(), decoder: z.string(), tokens: z.string() }),
});
const THREADS = 4;

/**
 * These have to arrive before the first request: load reads them once, and later ones change
 * nothing after the recogniser is built.
 */
let places: z.infer<typeof modelSchema>['model'] | undefined;
let recognizer: InstanceType<SpeechRuntime['OfflineRecognizer']> | undefined;

process.on('message', (message: RecognizerRequest) => {
  const model = modelSchema.safeParse(message).data;
  if (model) {
    places = model.model;
    return;
  }
  const { id, kind } = message;
  // A fault in loading or hearing becomes an answer with the request's id, so only that request
  // fails and the process goes on to the next.
  try {
    const loaded = load();
    answer(
      kind === 'prepare' ? { id, kind: 'ready' } : { id, kind: 'text', text: hear(loaded, message.samples) },
    );
  } catch (error) {
    answer({ id, kind: 'failed', why: String(error) });
  }
});

function answer(response: RecognizerResponse): void {
  process.send?.(response);
}

function load(): NonNullable<typeof recognizer> {
  if (recognizer) return recognizer;
  // The runtime is required on first use, so a system without it gets a failed answer instead of a
  // process that ends at its start. When this or the construction throws, recognizer stays unset
  // and the next request tries again.
  const runtime: SpeechRuntime = createRequire(import.meta.url)('sherpa-onnx-node');
  const { encoder, decoder, tokens } = places ?? {};
  recognizer = new runtime.OfflineRecognizer({
    featConfig: { sampleRate: VOICE_SAMPLE_RATE, featureDim: 80 },
    modelConfig: {
      // Without a language the model finds out which one is spoken.
      whisper: { encoder, decoder, language: '', task: 'transcribe' },
      ...{ tokens, numThreads: THREADS, provider: 'cpu' },
    },
  });
  return recognizer;
}

function hear(loaded: NonNullable<typeof recognizer>, bytes: Uint8Array): string {
  // The bytes may be a window into a larger buffer, so the offset and length have to go along.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  // Each pair of bytes becomes one number from -1 up to just under 1: the bytes 00 40 read as
  // 0x4000, and 16384 / 32768 gives 0.5. An odd last byte is dropped, as the length is rounded
  // down.
  const samples = Float32Array.from(
    { length: bytes.byteLength / 2 },
    (_, index) => view.getInt16(index * 2, true) / 0x8000,
  );
  return clipParts(samples, VOICE_SAMPLE_RATE)
    .map((part) => {
      // Each part gets a fresh stream, and the texts are joined in the order of the clip. Parts
      // without words are left out, so they add no double spaces.
      const stream = loaded.createStream();
      stream.acceptWaveform({ samples: part, sampleRate: VOICE_SAMPLE_RATE });
      loaded.decode(stream);
      return loaded.getResult(stream).text.trim();
    })
    .filter((text) => text !== '')
    .join(' ');
}
