/*
 * Keeps the three pinned model files in one folder and downloads those that aren't there.
 * ensureModel leads to #fetchAll, which takes the files in turn; #fetchFile adds to a partial
 * file, hashes it and only then gives it its final name. That name is what state() and places() go
 * by, so nothing is hashed again later. Partial files outlive a broken connection and a restart,
 * which is how a later call can go on.
 */
import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream, existsSync, statSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { makeOwnerOnlyFolder } from '../../core/common/ownerOnlyFile.ts';
import { singleFlight } from '../../core/common/singleFlight.ts';
import type { HostVoice, VoiceDownloadProgress } from '../../core/host.ts';
import { voiceModelDamaged, voiceModelUnfetched } from '../../shared/i18n/messages.ts';
import type { SpeechModelFile, SpeechModelPins, SpeechModelState } from '../../shared/records/voice.ts';

/** A file is under its own name only once all of it was checked. */
const PARTIAL = '.partial';

/** Fetches the speech model once. A download that was cut off goes on, and nothing counts that isn't what was pinned. */
export class VoiceModelService implements HostVoice {
  readonly #folder: string;
  readonly #pins: SpeechModelPins;
  readonly #fetch: typeof fetch;
  readonly #once = singleFlight((_: 'model') => this.#fetchAll());
  #report: (progress: VoiceDownloadProgress) => void = () => {};

  constructor(folder: string, pins: SpeechModelPins, fetchFile: typeof fetch = fetch) {
    this.#folder = folder;
    this.#pins = pins;
    this.#fetch = fetchFile;
  }

  state(): SpeechModelState {
    const bytes = this.#files.reduce((sum, file) => sum + file.bytes, 0);
    // The bytes are the pinned total of all three files, whatever is already on disk.
    return { model: this.#files.every((file) => this.#isThere(file)) ? 'ready' : 'missing', bytes };
  }

  /** Where the recogniser finds the model. */
  places(): Readonly<Record<'encoder' | 'decoder' | 'tokens', string>> {
    const { encoder, decoder, tokens } = this.#pins;
    return {
      encoder: this.#placeOf(encoder),
      decoder: this.#placeOf(decoder),
      tokens: this.#placeOf(tokens),
    };
  }

  ensureModel(report: (progress: VoiceDownloadProgress) => void): Promise<void> {
    // Replaces the former listener even while a download runs, since #report is looked up at each
    // chunk.
    this.#report = report;
    return this.#once('model');
  }

  get #files(): readonly SpeechModelFile[] {
    const { encoder, decoder, tokens } = this.#pins;
    return [encoder, decoder, tokens];
  }

  #placeOf({ path }: SpeechModelFile): string {
    // Revision r1 and path onnx/encoder.onnx give r1-onnx-encoder.onnx. A new revision therefore
    // finds none of the old files and fetches its own.
    return join(this.#folder, `${this.#pins.revision}-${path.replaceAll('/', '-')}`);
  }

  #isThere(file: SpeechModelFile): boolean {
    return existsSync(this.#placeOf(file));
  }

  async #fetchAll(): Promise<void> {
    makeOwnerOnlyFolder(this.#folder);
    // The first failure ends the loop, but files already finished stay and are skipped next time.
    for (const file of this.#files) if (!this.#isThere(file)) await this.#fetchFile(file);
  }

  async #fetchFile(file: SpeechModelFile): Promise<void> {
    const place = this.#placeOf(file);
    const partial = place + PARTIAL;
    const { repo, revision } = this.#pins;
    // What is on disk decides where to go on: 300 of 1000 bytes ask for bytes=300-, which is the
    // first one lacking. A partial file of full length skips the request and goes straight to the
    // hash.
    let received = statSync(partial, { throwIfNoEntry: false })?.size ?? 0;
    if (received < file.bytes) {
      const headers = received > 0 ? { range: `bytes=${received}-` } : undefined;
      const answer = await this.#fetch(`${repo}/resolve/${revision}/${file.path}`, {
        ...(headers && { headers }),
      });
      if (!answer.ok || answer.body === null) {
        throw new Error(voiceModelUnfetched({ status: String(answer.status) }));
      }
      // A server that knows no ranges sends everything anew.
      const goesOn = answer.status === 206;
      // The count must fit the file: it goes on from 300 when appending, and from 0 when the 'w'
      // flag below empties the file.
      if (!goesOn) received = 0;
      const counted = new TransformStream<Uint8Array, Uint8Array>({
        transform: (chunk, controller) => {
          received += chunk.length;
          // More than was pinned can't be it, and could fill the disk.
          if (received > file.bytes) throw new Error(voiceModelDamaged());
          // Counts this file alone, so progress begins anew with each file.
          this.#report({ received, total: file.bytes });
          controller.enqueue(chunk);
        },
      });
      const sink = createWriteStream(partial, { flags: goesOn ? 'a' : 'w', mode: 0o600 });
      // A connection that breaks rejects here and leaves the partial file for the next call.
      await pipeline(Readable.fromWeb(answer.body.pipeThrough(counted)), sink);
    }
    // Read back from disk as a whole, because its beginning may stem from an earlier call.
    const digest = createHash('sha256');
    await pipeline(createReadStream(partial), digest);
    if (digest.digest('hex') !== file.sha256) {
      // If it stayed at full length, each later call would skip the download and fail on the same
      // bytes.
      await rm(partial, { force: true });
      throw new Error(voiceModelDamaged());
    }
    await rename(partial, place);
  }
}
