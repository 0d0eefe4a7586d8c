import { ForgeError, ForgeWriteError } from './failures.ts';
import type { ForgeChange } from './forge.ts';
import { writing } from './writeOutcome.ts';

type Numbered = { readonly number?: number | undefined; readonly branch?: string };

export interface ChangeNames {
  readonly place: string;
  /** What the host calls a change request, such as "pull request". */
  readonly request: string;
  /** What stands before its number. */
  readonly sign: string;
}

/** What every provider makes alike of its host's answers about change requests. */
export class ChangeAnswers {
  readonly #names: ChangeNames;

  constructor(names: ChangeNames) {
    this.#names = names;
  }

  label({ number, branch = '' }: Numbered): string {
    return number === undefined ? branch : this.#names.sign + number;
  }

  numberOf({ number }: Numbered): number {
    if (number !== undefined) return number;
    throw new ForgeError('refused', `The branch has no ${this.#names.request}`, { beforeSend: true });
  }

  /** Refuses an answer that is about another change than the one asked about. */
  requireAbout(change: Numbered, answered: number): void {
    if (answered !== change.number) throw this.unreadable(change);
  }

  unreadable(change: Numbered): ForgeError {
    return new ForgeError('transient', `${this.#names.place} gave no answer about ${this.label(change)}`);
  }

  /** Refuses to write over a change that isn't open, or isn't as it was last read; its title may count or not. */
  requireAsRead(change: ForgeChange, now: ForgeChange, isOpen: boolean, withTitle = true): void {
    const isAsRead = now.headSha === change.headSha && now.body === change.body;
    if (isOpen && isAsRead && (!withTitle || now.title === change.title)) return;
    const words = `${this.label(change)} changed on ${this.#names.place} since it was read, so its description stays`;
    throw new ForgeWriteError('failed', 'refused', words);
  }

  /** Changes a change request, and has the host's answer say that it is changed. */
  changing<Told>(
    change: Numbered,
    send: () => Promise<Told>,
    isDone: (told: Told) => boolean = () => true,
  ): Promise<void> {
    return this.writing(async () => {
      if (!isDone(await send())) throw this.unreadable(change);
    });
  }

  /** Sends a write other than a merge, whose failure says whether it may have taken effect. */
  writing<Answer>(send: () => Promise<Answer>): Promise<Answer> {
    return writing(`${this.#names.place}'s answer could not be read.`, send);
  }
}
