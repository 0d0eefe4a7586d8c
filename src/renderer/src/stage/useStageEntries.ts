import { useCallback, useEffect, useRef, useState } from 'react';
import type { StackEntry } from '../state/stack/stack.ts';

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

  const targetId = target?.id;
  const mayShow = targetId === undefined || ready.has(targetId);
  useEffect(() => {
    if (targetId === shown.id) return;
    const reveal = () =>
      setShown(({ id, leaving }) => ({
        id: targetId,
        move: moveOf(id, targetId, stack),
        leaving: [...leaving, ...(id === undefined ? [] : [id])].filter((one) => one !== targetId),
      }));
    if (mayShow) return reveal();
    const timer = setTimeout(reveal, REVEAL_WAIT_MS);
    return () => clearTimeout(timer);
  }, [targetId, shown.id, mayShow, stack]);

  const drawn = useDrawn([...shown.leaving, shown.id, targetId, successor?.id], stack);
  const ids = drawn.map(({ id }) => id).join('\n');
  useEffect(() => {
    // What is drawn anew later has to become ready anew.
    setReady((before) => new Set(ids.split('\n')).intersection(before));
  }, [ids]);

  return {
    entries: drawn.map((entry) => ({
      entry,
      role: entry.id === shown.id ? 'shown' : shown.leaving.includes(entry.id) ? 'leaving' : 'next',
      move: shown.move,
    })),
    onReady: useCallback(
      (id) => setReady((before) => (before.has(id) ? before : new Set([...before, id]))),
      [],
    ),
    onGone: useCallback(
      (id) => setShown((before) => ({ ...before, leaving: before.leaving.filter((one) => one !== id) })),
      [],
    ),
  };
}

/** The entries with these ids as they last stood on the stack, those that stay always in the same order. */
function useDrawn(ids: readonly (string | undefined)[], stack: readonly StackEntry[]): readonly StackEntry[] {
  const last = useRef<readonly StackEntry[]>([]);
  const newest = (id: string) => [...stack, ...last.current].find((entry) => entry.id === id);
  const known = last.current.map(({ id }) => id);
  const order = [...known.filter((id) => ids.includes(id)), ...ids.filter((id) => id && !known.includes(id))];
  last.current = [...new Set(order)].flatMap((id) => (id && newest(id)) || []);
  return last.current;
}

/** Going round the stack's end is a step like any other. */
function moveOf(from: string | undefined, to: string | undefined, stack: readonly StackEntry[]): StageMove {
  if (from === undefined) return 'arrive';
  const [left, right] = [from, to].map((id) => stack.findIndex((entry) => entry.id === id));
  if (left === undefined || right === undefined || left < 0 || right < 0) return 'close';
  const isNext = right === (left + 1) % stack.length;
  const isPrevious = right === (left - 1 + stack.length) % stack.length;
  return isNext === isPrevious
    ? right > left
      ? 'page-next'
      : 'page-previous'
    : isNext
      ? 'page-next'
      : 'page-previous';
}
