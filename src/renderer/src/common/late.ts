import { useEffect, useReducer } from 'react';

/** A part of the window that is loaded when it is first wanted. */
export interface Late<Part> {
  /** Absent until it is loaded. */
  readonly part: Part | undefined;
  readonly load: () => Promise<void>;
}

export function late<Part>(load: () => Promise<Part>): Late<Part> {
  let part: Part | undefined;
  return {
    get part() {
      return part;
    },
    async load() {
      part = await load();
    },
  };
}

/** The part, once it is there. One that can't be loaded stays away, and its error surfaces on its own. */
export function useLate<Part>(wanted: Late<Part>, isWanted = true): Part | undefined {
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const { part } = wanted;
  const isMissing = isWanted && !part;
  useEffect(() => {
    if (isMissing) void wanted.load().then(drawAgain);
  }, [wanted, isMissing]);
  return part;
}
