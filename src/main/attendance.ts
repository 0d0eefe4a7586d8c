/** What a system tells of whoever sits at it. */
export interface PresenceWatch {
  readonly locked: boolean;
  /** Since when nobody has touched this computer. */
  idleMs(): number;
  /** Hears each lock and unlock of the screen. */
  onLock(listener: () => void): () => void;
}

export interface AttendanceOptions {
  /** Absent where the system tells nothing: then only a window in front says that someone is here. */
  readonly presence?: PresenceWatch | undefined;
  readonly now: () => number;
  /** Hears each change of the reading. */
  readonly tell: (here: boolean) => void;
}

const UNTOUCHED_MS = 60_000;

/** Whether someone is at this computer. Nobody is until a window of the app comes to the front. */
export class Attendance {
  readonly #options: AttendanceOptions;
  readonly #endWatch: (() => void) | undefined;
  #front = false;
  #frontSince = 0;
  /** The captain acted elsewhere, and no window has come to the front since. */
  #elsewhere = false;
  #here = false;

  constructor(options: AttendanceOptions) {
    this.#options = options;
    this.#endWatch = options.presence?.onLock(() => this.#read());
  }

  get here(): boolean {
    return this.#here;
  }

  windowFront(front: boolean): void {
    this.#front = front;
    if (front) {
      this.#frontSince = this.#options.now();
      this.#elsewhere = false;
    }
    this.#read();
  }

  /** The captain acted on the phone: nobody is here, unless this computer was touched just before. */
  captainOnPhone(): void {
    const { presence, now } = this.#options;
    const idle = presence ? presence.idleMs() : now() - this.#frontSince;
    if (idle >= UNTOUCHED_MS) this.#elsewhere = true;
    this.#read();
  }

  dispose(): void {
    this.#endWatch?.();
  }

  #read(): void {
    const here = this.#front && !this.#elsewhere && this.#options.presence?.locked !== true;
    if (here === this.#here) return;
    this.#here = here;
    this.#options.tell(here);
  }
}
