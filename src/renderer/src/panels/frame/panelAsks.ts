/** How the captain asked: with a key, or by a press or a choice with the pointer. */
export type AskedVia = 'key' | 'click';

export interface PanelAsk {
  /** The name of a header button or a command of the panel's. */
  readonly name: string;
  readonly via: AskedVia;
}

const bodies = new Map<string, Set<(ask: PanelAsk) => void>>();
const unheard = new Map<string, readonly PanelAsk[]>();
/** When each panel was asked last. */
const askedAt = new Map<string, number>();
/** So long what a panel does answers an ask: the page of one that was folded has to load first. */
const ASK_HOLDS_MS = 10_000;
const focused = new Map<string, Set<() => void>>();

/** Asks a panel for something by the name that it gave it. What no body hears yet is kept for the next one. */
export function pushPanelAsk(panelId: string, name: string, via: AskedVia): void {
  askedAt.set(panelId, performance.now());
  const listeners = bodies.get(panelId);
  if (!listeners) unheard.set(panelId, [...(unheard.get(panelId) ?? []), { name, via }]);
  else for (const listener of [...listeners]) listener({ name, via });
}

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
    const kept = unheard.get(panelId) ?? [];
    unheard.delete(panelId);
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
  unheard.delete(panelId);
}

function added<Listener>(all: Map<string, Set<Listener>>, panelId: string, listener: Listener): () => void {
  const listeners = all.get(panelId) ?? new Set();
  all.set(panelId, listeners.add(listener));
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0 && all.get(panelId) === listeners) all.delete(panelId);
  };
}
