import { useCallback, useEffect, useRef, useState } from 'react';
import type { StackEntry } from '../../app/stack/stack.ts';

/** An entry that takes this long to draw is shown as far as it is. */
const REVEAL_WAIT_MS = 700;

/** How an entry comes and goes. */
export type StageMove = 'arrive' | 'page-next' | 'page-previous' | 'close';

export interface StageEntry {
  readonly entry: StackEntry;
  /** "next" is drawn ahead, out of sight. */
  readonly role: 'shown' | 'next' | 'leaving';
  readonly move: StageMove;
}

export interface StageWants {
  readonly target: StackEntry | undefined;
  /** What would come up if the shown entry went. */
  readonly successor: StackEntry | undefined;
  readonly stack: readonly StackEntry[];
}

export interface StageEntries {
  /** In an order that never changes for those that stay: a frame that is moved in the page starts anew. */
  readonly entries: readonly StageEntry[];
  /** An entry is as it will look. */
  readonly onReady: (id: string) => void;
  /** An entry has moved out. */
  readonly onGone: (id: string) => void;
}

interface Shown {
  readonly id: string | undefined;
  readonly move: StageMove;
  readonly leaving: readonly string[];
}

/**
 * Which entries the stage draws. The one that the stack shows comes up once it is drawn, so that nobody looks at an
 * empty card; until then the one before it stands.
 */
export function useStageEntries({ target, successor, stack }: StageWants): StageEntries {
  const [ready, setReady] = useState<ReadonlySet<string>>(new Set());
  const [shown, setShown] = useState<Shown>({ id: undefined, move: 'arrive', leaving: [] });
  const known = useRef(new Map<string, StackEntry>());
  const lastStack = useRef<readonly StackEntry[]>([]);

  const reveal = useCallback((id: string | undefined, stackNow: readonly StackEntry[]) => {
    setShown((before) => {
      if (before.id === id) return before;
      const move = moveOf(before.id, id, stackNow, lastStack.current);
      const leaving = before.leaving.filter((one) => one !== id);
      return { id, move, leaving: before.id === undefined ? leaving : [...leaving, before.id] };
    });
  }, []);

  const targetId = target?.id;
  const isWaiting = targetId !== shown.id;
  const mayShow = targetId === undefined || ready.has(targetId);
  useEffect(() => {
    if (!isWaiting) {
      lastStack.current = stack;
      return;
    }
    if (mayShow) return reveal(targetId, stack);
    const timer = setTimeout(() => reveal(targetId, stack), REVEAL_WAIT_MS);
    return () => clearTimeout(timer);
  }, [isWaiting, mayShow, targetId, stack, reveal]);

  for (const entry of [...stack, ...(target ? [target] : [])]) known.current.set(entry.id, entry);
  const wanted = new Set(
    [...shown.leaving, shown.id, targetId, successor?.id].filter((id) => id !== undefined),
  );
  for (const id of [...known.current.keys()]) {
    if (!wanted.has(id)) known.current.delete(id);
  }
  const order = useRef<readonly string[]>([]);
  order.current = [
    ...order.current.filter((id) => wanted.has(id)),
    ...[...wanted].filter((id) => !order.current.includes(id)),
  ];

  return {
    entries: order.current.flatMap((id) => {
      const entry = known.current.get(id);
      if (!entry) return [];
      const role = id === shown.id ? 'shown' : shown.leaving.includes(id) ? 'leaving' : 'next';
      return [{ entry, role, move: shown.move }];
    }),
    onReady: useCallback(
      (id) => setReady((before) => (before.has(id) ? before : new Set([...before, id]))),
      [],
    ),
    onGone: useCallback((id) => {
      setReady((before) => new Set([...before].filter((one) => one !== id)));
      setShown((before) => ({ ...before, leaving: before.leaving.filter((one) => one !== id) }));
    }, []),
  };
}

/** Going round the stack's end is a step like any other. */
function moveOf(
  from: string | undefined,
  to: string | undefined,
  stack: readonly StackEntry[],
  before: readonly StackEntry[],
): StageMove {
  if (from === undefined) return 'arrive';
  const placeOf = (id: string | undefined, of: readonly StackEntry[]) =>
    of.findIndex((entry) => entry.id === id);
  const left = placeOf(from, stack);
  if (left < 0 || to === undefined) return 'close';
  if (placeOf(to, before) < 0 && placeOf(to, stack) < 0) return 'close';
  const right = placeOf(to, stack);
  const isNext = right === (left + 1) % stack.length;
  const isPrevious = right === (left - 1 + stack.length) % stack.length;
  if (isNext && isPrevious) return right > left ? 'page-next' : 'page-previous';
  return isNext || (!isPrevious && right > left) ? 'page-next' : 'page-previous';
}
