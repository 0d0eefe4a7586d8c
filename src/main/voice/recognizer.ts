import { voiceFailed } from '../../shared/i18n/messages.ts';

/** A recogniser with nothing to do lets its model go after so long. */
export const RECOGNIZER_IDLE_MS = 180_000;

/** Each request has an id, and its response names it. */
export type RecognizerRequest =
  | { readonly id: number; readonly kind: 'prepare' }
  /** Samples of 16 bits, the low byte first. */
  | { readonly id: number; readonly kind: 'transcribe'; readonly samples: Uint8Array };
export type RecognizerResponse =
  | { readonly id: number; readonly kind: 'ready' }
  | { readonly id: number; readonly kind: 'text'; readonly text: string }
  | { readonly id: number; readonly kind: 'failed'; readonly why: string };

export interface RecognizerConnection {
  post(request: RecognizerRequest): void;
  /** Ends it and frees everything that it holds. */
  stop(): void;
}

export interface RecognizerEvents {
  readonly message: (response: RecognizerResponse) => void;
  readonly failed: () => void;
}

export type StartRecognizer = (events: RecognizerEvents) => RecognizerConnection;

interface Pending {
  readonly resolve: (text: string) => void;
  readonly reject: (error: Error) => void;
}

/** The program's one recogniser: it starts with the first request, and ends once nobody has spoken for a while. */
export class Recognizer {
  readonly #start: StartRecognizer;
  readonly #pending = new Map<number, Pending>();
  #connection: RecognizerConnection | undefined;
  #idle: NodeJS.Timeout | undefined;
  #asked = 0;

  constructor(start: StartRecognizer) {
    this.#start = start;
  }

  /** Loads the model while somebody still speaks. */
  async prepare(): Promise<void> {
    await this.#ask((id) => ({ id, kind: 'prepare' }));
  }

  transcribe(samples: Uint8Array): Promise<string> {
    return this.#ask((id) => ({ id, kind: 'transcribe', samples }));
  }

  stop(): void {
    clearTimeout(this.#idle);
    const connection = this.#connection;
    this.#connection = undefined;
    connection?.stop();
    const pending = [...this.#pending.values()];
    this.#pending.clear();
    for (const { reject } of pending) reject(new Error(voiceFailed()));
  }

  #ask(requestOf: (id: number) => RecognizerRequest): Promise<string> {
    clearTimeout(this.#idle);
    this.#asked += 1;
    const id = this.#asked;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { resolve, reject });
      this.#connected().post(requestOf(id));
    });
  }

  #connected(): RecognizerConnection {
    if (this.#connection) return this.#connection;
    const connection: RecognizerConnection = this.#start({
      message: (response) => this.#hear(response),
      failed: () => {
        if (this.#connection === connection) this.stop();
      },
    });
    this.#connection = connection;
    return connection;
  }

  #hear(response: RecognizerResponse): void {
    const asked = this.#pending.get(response.id);
    this.#pending.delete(response.id);
    if (response.kind === 'failed') {
      console.error('[voice]', response.why);
      asked?.reject(new Error(voiceFailed()));
    } else asked?.resolve(response.kind === 'text' ? response.text : '');
    if (this.#pending.size > 0) return;
    clearTimeout(this.#idle);
    this.#idle = setTimeout(() => this.stop(), RECOGNIZER_IDLE_MS).unref();
  }
}
