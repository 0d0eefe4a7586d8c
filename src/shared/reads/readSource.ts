import type { ReadGrant } from './namedRead.ts';

export const READ_ERROR_CODES = ['read_unknown', 'bad_args', 'read_failed'] as const;
export type ReadErrorCode = (typeof READ_ERROR_CODES)[number];

export interface ReadError {
  readonly code: ReadErrorCode;
  readonly message: string;
}

/** Whoever holds a read. A value is shared by all of them, so nobody writes to it. */
export interface ReadListener<Value = unknown> {
  onValue(value: Value): void;
  /** The read goes on, and the first value after a failure always comes. */
  onError(error: ReadError): void;
}

/** Where named reads are held. */
export interface ReadSource {
  /** Answers what ends it. Throws a `ReadSubscriptionError` before anything is read. */
  subscribe(name: string, args: unknown, listener: ReadListener, grant?: ReadGrant): () => void;
}

export class ReadSubscriptionError extends Error {
  override readonly name = 'ReadSubscriptionError';
  readonly code: ReadErrorCode;

  constructor(code: ReadErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
