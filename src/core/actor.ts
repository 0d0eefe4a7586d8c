import { AsyncLocalStorage } from 'node:async_hooks';
import type { ActionActor, CaptainActor } from '../shared/actions/actor.ts';

export type { ActionActor, CaptainActor, SteerwrightActor } from '../shared/actions/actor.ts';

/** A computer that runs work for this home. */
export interface DeviceActor {
  readonly kind: 'device';
  readonly deviceId: string;
}

export type CoreActor = ActionActor | DeviceActor;

export const CAPTAIN: CaptainActor = { kind: 'captain' };

/**
 * This computer's own window as the core sees it, given only with that window's requests, and the same object with
 * each of them.
 */
export interface BrowserViewer {
  /** Hands the window one frame of a page to show. */
  show(frame: unknown): void;
  /** Adds a listener called when the window goes. */
  onGone(listener: () => void): void;
}

interface Asking {
  readonly actor: CoreActor;
  readonly viewer: BrowserViewer | undefined;
}

const asking = new AsyncLocalStorage<Asking>();

/**
 * Runs a request's work so that everything it calls, also after its awaits, can ask who asked. Work put on
 * a queue runs in the context of whoever queued it only when it is bound with `keepingActor`.
 */
export function asActor<Result>(actor: CoreActor, work: () => Result, viewer?: BrowserViewer): Result {
  return asking.run({ actor, viewer }, work);
}

export function currentActor(): CoreActor | undefined {
  return asking.getStore()?.actor;
}

export function currentViewer(): BrowserViewer | undefined {
  return asking.getStore()?.viewer;
}

/** The function bound to the actor of now, for work that a queue or a later event runs. */
export function keepingActor<Args extends readonly unknown[], Result>(
  work: (...args: Args) => Result,
): (...args: Args) => Result {
  const now = asking.getStore();
  return now === undefined ? work : (...args) => asking.run(now, () => work(...args));
}

export function askedFromAView(): boolean {
  const actor = currentActor();
  return actor?.kind === 'captain' && actor.view !== undefined;
}

/** Whether the view that asks listed a named change of the contract in its hello. */
export function askingViewHas(change: string): boolean {
  const actor = currentActor();
  return actor?.kind === 'captain' && (actor.viewChanges?.includes(change) ?? false);
}
