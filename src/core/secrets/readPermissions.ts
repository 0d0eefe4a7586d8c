import { randomUUID } from 'node:crypto';
import type { SecretReadPermission } from '../../shared/records/secretsView.ts';

/** How many identical reads one confirmation lets through, and for how long. */
export const SHORT_READ_USES = 10;
export const SHORT_READ_SECONDS = 300;

interface Permission extends SecretReadPermission {
  readonly operation: string;
}

/** A place among the reads that were allowed together. */
export interface AllowedRead {
  /** Whether the permission still stood, so that the value may be opened now. */
  isStanding(): boolean;
}

/** Short runs of one and the same reading request, which the captain allowed with one confirmation. */
export class ReadPermissions {
  readonly #now: () => number;
  #open: readonly Permission[] = [];
  /** Raised as access ends, so that a confirmation given before opens nothing any more. */
  #epoch = 0;
  readonly #endedOnes = new Set<string>();
  /** Raised as all access ends, also for reads that took the last place of their permission. */
  #endedAll = 0;

  constructor(now: () => number) {
    this.#now = now;
  }

  get epoch(): number {
    return this.#epoch;
  }

  list(): readonly SecretReadPermission[] {
    return this.#standing().map(({ operation: _, ...permission }) => permission);
  }

  /** Opened by the read that was confirmed, which is the first of them. */
  open(read: Pick<Permission, 'operation' | 'label' | 'destination' | 'secrets'>): void {
    const expires = this.#now() + SHORT_READ_SECONDS * 1000;
    const others = this.#standing().filter(({ operation }) => operation !== read.operation);
    this.#open = [...others, { ...read, id: randomUUID(), expires, remaining: SHORT_READ_USES - 1 }];
  }

  /** Takes one of the reads that are left for this very operation. */
  take(operation: string): AllowedRead | undefined {
    const found = this.#standing().find((permission) => permission.operation === operation);
    if (!found) return;
    const { id, expires } = found;
    const endedAll = this.#endedAll;
    this.#open = this.#open.flatMap((permission) => {
      if (permission.id !== id) return permission;
      return permission.remaining > 1 ? { ...permission, remaining: permission.remaining - 1 } : [];
    });
    const isEnded = () => this.#endedOnes.has(id) || this.#endedAll !== endedAll;
    return { isStanding: () => !isEnded() && this.#now() < expires };
  }

  /** Ends one, or all of them. */
  end(id?: string): readonly SecretReadPermission[] {
    const ended = this.#open.filter((permission) => id === undefined || permission.id === id);
    for (const permission of ended) this.#endedOnes.add(permission.id);
    this.#open = this.#open.filter((permission) => !ended.includes(permission));
    this.#epoch += 1;
    if (id === undefined) this.#endedAll += 1;
    return ended;
  }

  #standing(): readonly Permission[] {
    const now = this.#now();
    this.#open = this.#open.filter(({ expires }) => now < expires);
    return this.#open;
  }
}
