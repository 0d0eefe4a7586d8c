import { AsyncLocalStorage } from 'node:async_hooks';
import type { ActionActor, CaptainActor } from '../shared/actions/actor.ts';
import { listsChange } from '../shared/contract/contractChanges.ts';
import type { Through } from '../shared/records/through.ts';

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
  /** Hands the window one frame of a page to show; what it answers settles once the window can take the next. */
  show(frame: unknown): void | Promise<void>;
  /** Adds a listener called when the window goes. */
  onGone(listener: () => void): void;
}

interface Asking {
  readonly actor: CoreActor;
  readonly viewer: BrowserViewer | undefined;
}

/** What runs in a request's context; what the request set off and left running goes on without one. */
interface AskingScope {
  asking: Asking | undefined;
}

const scopes = new AsyncLocalStorage<AskingScope>();

/**
 * Runs a request's work so that everything it calls, also after its awaits, can ask who asked, until the work is done.
 * What goes on afterwards no longer knows it.
 */
export function asActor<Result>(actor: CoreActor, work: () => Result, viewer?: BrowserViewer): Result {
  return asAsked({ actor, viewer }, work);
}

export function currentActor(): CoreActor | undefined {
  return scopes.getStore()?.asking?.actor;
}

export function currentViewer(): BrowserViewer | undefined {
  return scopes.getStore()?.asking?.viewer;
}

function asAsked<Result>(asking: Asking, work: () => Result): Result {
  const scope: AskingScope = { asking };
  const end = () => {
    scope.asking = undefined;
  };
  const result = scopes.run(scope, work);
  if (result instanceof Promise) result.then(end, end);
  else end();
  return result;
}

export function askedFromAView(): boolean {
  const actor = currentActor();
  return actor?.kind === 'captain' && actor.view !== undefined;
}

/** The mark of what the captain says and chooses in a terminal; nothing for what comes from a window. */
export function askedThrough(): Through | undefined {
  const actor = currentActor();
  return actor?.kind === 'captain' ? actor.through : undefined;
}

/** Whether the view that asks listed a named change of the contract in its hello. */
export function askingViewHas(change: string): boolean {
  const actor = currentActor();
  return actor?.kind === 'captain' && listsChange(actor.viewChanges, change);
}
