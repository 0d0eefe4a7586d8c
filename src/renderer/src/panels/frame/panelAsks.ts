import { createPanelSource } from '../host/panelSource.ts';

/** How the captain asked: with a key, or by a press or a choice with the pointer. */
export type AskedVia = 'key' | 'click';

export interface PanelAsk {
  /** The name of a header button or a command of the panel's. */
  readonly name: string;
  readonly via: AskedVia;
}

const bodies = new Map<string, Set<(ask: PanelAsk) => void>>();
const unheard = createPanelSource<ReadonlyMap<string, readonly PanelAsk[]>>(new Map());
/** When each panel was asked last. */
const askedAt = new Map<string, number>();
/** So long what a panel does answers an ask: the page of one that was folded has to load first. */
const ASK_HOLDS_MS = 10_000;
const focused = new Map<string, Set<() => void>>();

/** Asks a panel for something by the name that it gave it. What no body hears yet is kept for the next one. */
export function pushPanelAsk(panelId: string, name: string, via: AskedVia): void {
  askedAt.set(panelId, performance.now());
  const listeners = bodies.get(panelId);
  if (!listeners) keepUnheard(panelId, [...unheardBy(panelId), { name, via }]);
  else for (const listener of [...listeners]) listener({ name, via });
}

/** Which panels were asked for something while they had no body to hear it. */
export const unheardAsks = {
  wait: (panelId: string): boolean => unheardBy(panelId).length > 0,
  subscribe: unheard.source.subscribe,
};

/** Whether a panel has just been asked for something: its one answer counts as pressed in the panel itself. */
export function takePanelAsk(panelId: string): boolean {
  const at = askedAt.get(panelId);
  askedAt.delete(panelId);
  return at !== undefined && performance.now() - at < ASK_HOLDS_MS;
}

export function onPanelAsk(panelId: string, listener: (ask: PanelAsk) => void): () => void {
  const end = added(bodies, panelId, listener);
  queueMicrotask(() => {
    if (!bodies.get(panelId)?.has(listener)) return;
    const kept = unheardBy(panelId);
    keepUnheard(panelId, []);
    for (const ask of kept) listener(ask);
  });
  return end;
}

/** The captain's keyboard comes to a panel. Nobody hears of it later. */
export function pushPanelFocus(panelId: string): void {
  for (const listener of [...(focused.get(panelId) ?? [])]) listener();
}

export function onPanelFocus(panelId: string, listener: () => void): () => void {
  return added(focused, panelId, listener);
}

export function forgetPanelAsks(panelId: string): void {
  keepUnheard(panelId, []);
}

function unheardBy(panelId: string): readonly PanelAsk[] {
  return unheard.source.get()?.get(panelId) ?? [];
}

function keepUnheard(panelId: string, asks: readonly PanelAsk[]): void {
  if (asks.length === 0 && unheardBy(panelId).length === 0) return;
  const kept = new Map(unheard.source.get());
  if (asks.length === 0) kept.delete(panelId);
  else kept.set(panelId, asks);
  unheard.set(kept);
}

function added<Listener>(all: Map<string, Set<Listener>>, panelId: string, listener: Listener): () => void {
  const listeners = all.get(panelId) ?? new Set();
  all.set(panelId, listeners.add(listener));
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0 && all.get(panelId) === listeners) all.delete(panelId);
  };
}
