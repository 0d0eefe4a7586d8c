import type { Pushed, Words } from '../record/sessionRecord.ts';

/** A prompt's turn from its call on, or one that the client began by itself. */
export class Turn {
  readonly kind: 'prompt' | 'continuation';
  readonly settled = Promise.withResolvers<void>();
  /** Aborts when the turn is given up before its words were sent. */
  readonly calledOff = new AbortController();
  /** How the client's part in it ended; a turn that parts from its client goes on with another one. */
  round = Promise.withResolvers<'settled' | 'parted'>();
  /** Only a turn that waits holds nothing; one that is sent is in the client's hands. */
  phase: 'attaching' | 'waiting' | 'sent' | 'over' = 'attaching';
  /** What the client was handed. */
  messages: Pushed[] = [];
  /** Steers that wait: no client is there yet, or a safe stop holds them back. */
  heldSteers: Words[] = [];
  /** It is to end for an update, once no call runs. */
  isStopping = false;
  /** The client was told to end it; one that only parts from its client goes on behind that. */
  cut: { readonly at: number; readonly reason?: string | undefined; readonly parts?: boolean } | undefined;
  /** Settles with the client's answer to the last interrupt. */
  interrupted: Promise<void> = Promise.resolve();
  /** The client's answer, whose close is told once the client is idle or goes on. */
  outcome: { readonly text?: string | undefined } | undefined;
  /** The model has said something in it, or called a tool. */
  isAnswered = false;
  /** The entry of what it said last. */
  lastSaid: string | undefined;
  /** When the client last said anything. */
  heardAt = 0;

  constructor(kind: Turn['kind']) {
    this.kind = kind;
  }

  /** Answers how the client's part in it will end, which it can do before all words are handed over. */
  beginRound(): Promise<'settled' | 'parted'> {
    this.round = Promise.withResolvers();
    this.round.promise.catch(() => {});
    return this.round.promise;
  }

  /** The client took in what it was last prompted with, or began the turn by itself. */
  get isTaken(): boolean {
    return (
      this.kind === 'continuation' || this.messages.findLast(({ kind }) => kind === 'prompt')?.acked === true
    );
  }

  get unreadSteers(): readonly Pushed[] {
    return this.messages.filter(({ kind, acked }) => kind === 'steer' && !acked);
  }
}
