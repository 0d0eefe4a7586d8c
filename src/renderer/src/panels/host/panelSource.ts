/** The cell that a panel's content is read from. One that holds nothing has nothing to show. */
export interface PanelSource<Value = unknown> {
  readonly subscribe: (onChange: () => void) => () => void;
  readonly get: () => Value | null;
}

export function createPanelSource<Value>(initial: Value | null = null): {
  readonly source: PanelSource<Value>;
  /** Tells every listener, unless the source holds that very value already. */
  readonly set: (value: Value | null) => void;
} {
  const listeners = new Set<() => void>();
  let held = initial;
  return {
    source: {
      subscribe(onChange) {
        const own = () => onChange();
        listeners.add(own);
        return () => listeners.delete(own);
      },
      get: () => held,
    },
    set(value) {
      if (Object.is(value, held)) return;
      held = value;
      for (const listener of [...listeners]) listener();
    },
  };
}

/** For a panel that always has something to show. */
export const ALWAYS: PanelSource<true> = createPanelSource<true>(true).source;
