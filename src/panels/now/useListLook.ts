/*
 * Holds the look of the list in React state and keeps it in the panel's store under one key. A
 * look from the store passes through readLook, which checks it field by field; if the read fails,
 * FIRST_LOOK is shown instead. A change is worked out from the newest look, shown at once and then
 * written, so a failed write costs only the keeping.
 */
import type { PanelStore } from '@ambrovex/contracts';
import { useCallback, useEffect, useRef, useState } from 'react';
import { FIRST_LOOK, type ListLook } from './drawnGroups.ts';

const KEY = 'list';

/** What the captain chose for the list, kept by the panel; nothing until that was read. */
export function useListLook(
  store: PanelStore,
): readonly [look: ListLook | undefined, change: (to: (look: ListLook) => ListLook) => void] {
  const [look, setLook] = useState<ListLook>();
  // Two changes before the next render build on each other through this ref, as look still holds
  // the value of the last render.
  const now = useRef(look);
  const show = useCallback((next: ListLook) => {
    now.current = next;
    setLook(next);
  }, []);
  useEffect(() => {
    store.get(KEY).then(
      (kept) => show(readLook(kept)),
      (error) => {
        console.error("What was kept of the list can't be read:", error);
        show(FIRST_LOOK);
      },
    );
  }, [store, show]);
  const change = useCallback(
    (to: (look: ListLook) => ListLook) => {
      const next = to(now.current ?? FIRST_LOOK);
      show(next);
      store
        .set(KEY, { ...next, open: { ...next.open }, folded: [...next.folded] })
        .catch((error) => console.error("The look of the list isn't kept:", error));
    },
    [store, show],
  );
  return [look, change];
}

/** Takes what still fits of something that an earlier version may have kept. */
function readLook(kept: unknown): ListLook {
  // Object() turns null or undefined into an empty object, so an empty store gives the defaults.
  // For example, { open: { a: true, b: 'yes' }, folded: ['x', 3] } becomes open { a: true },
  // folded ['x'] and byTag false.
  const { open, folded, byTag }: Partial<Record<keyof ListLook, unknown>> = Object(kept);
  return {
    open: Object.fromEntries(
      Object.entries<unknown>(Object(open)).flatMap(([group, each]) =>
        typeof each === 'boolean' ? [[group, each]] : [],
      ),
    ),
    folded: Array.isArray(folded) ? folded.filter((id) => typeof id === 'string') : [],
    byTag: byTag === true,
  };
}
