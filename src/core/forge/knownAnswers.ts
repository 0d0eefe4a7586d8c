import { digestOf } from '../common/digest.ts';

/** All known answers together hold at most this many characters; the one that was longest unasked goes first. */
const MAX_LENGTH = 16 * 1024 * 1024;
/** A longer answer isn't kept. */
const MAX_ANSWER_LENGTH = 512 * 1024;

export interface KnownAnswer {
  /** The host's mark of this very answer. */
  readonly etag: string;
  readonly text: string;
}

/**
 * Answers that a host marked. Asked whether one still holds, a host that says yes sends nothing, and GitHub counts no
 * request: so the same reading, made every minute, costs nothing while nothing changes.
 */
export class KnownAnswers {
  readonly #answers = new Map<string, KnownAnswer>();
  #length = 0;

  /** Each sign-in has answers of its own. */
  static keyOf(address: URL, headers: Readonly<Record<string, string>>): string {
    return digestOf([address.href, headers]);
  }

  get(key: string): KnownAnswer | undefined {
    const answer = this.#answers.get(key);
    if (answer !== undefined) {
      this.#answers.delete(key);
      this.#answers.set(key, answer);
    }
    return answer;
  }

  keep(key: string, answer: KnownAnswer): void {
    this.#forget(key);
    if (answer.text.length > MAX_ANSWER_LENGTH) return;
    this.#answers.set(key, answer);
    this.#length += answer.text.length;
    for (const oldest of this.#answers.keys()) {
      if (this.#length <= MAX_LENGTH) return;
      this.#forget(oldest);
    }
  }

  #forget(key: string): void {
    this.#length -= this.#answers.get(key)?.text.length ?? 0;
    this.#answers.delete(key);
  }
}
