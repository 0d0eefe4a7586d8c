import type { CustodySlot, FreshAuthentication, SecretCustody } from '../../src/core/host.ts';

/** The system's own store, which a test can lock, lose and make answer late. */
export class SecretStore implements SecretCustody {
  readonly items = new Map<CustodySlot, Uint8Array>();
  writes = 0;
  isLocked = false;
  isAway = false;
  /** The next write is stored, and its answer lost. */
  losesAnswer = false;

  async read(slot: CustodySlot) {
    if (this.isAway) return { kind: 'unavailable' } as const;
    if (this.isLocked) return { kind: 'locked' } as const;
    const bytes = this.items.get(slot);
    return bytes
      ? ({ kind: 'value', bytes: Uint8Array.from(bytes) } as const)
      : ({ kind: 'absent' } as const);
  }

  async write(slot: CustodySlot, bytes: Uint8Array) {
    if (this.isAway) return 'unavailable';
    if (this.isLocked) return 'locked';
    this.writes += 1;
    this.items.set(slot, Uint8Array.from(bytes));
    if (!this.losesAnswer) return 'stored';
    this.losesAnswer = false;
    throw new Error('The write outcome is unknown.');
  }

  async remove(slot: CustodySlot) {
    return this.items.delete(slot) ? 'removed' : 'absent';
  }

  async unlock() {
    this.isLocked = false;
    return true;
  }
}

/** The person at the computer's own dialog. */
export class AskedPerson implements FreshAuthentication {
  readonly asked: string[] = [];
  /** What they answer, in turn; yes once nothing is left. */
  readonly answers: boolean[] = [];
  meanwhile: () => void | Promise<void> = () => {};

  async missing(): Promise<string | undefined> {
    return undefined;
  }

  async confirm(_: unknown, reason: string) {
    this.asked.push(reason);
    await this.meanwhile();
    return this.answers.shift() ?? true;
  }
}
