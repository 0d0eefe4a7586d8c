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

/** What the header of a folded panel says beside its title, and when that was. */
export interface PanelSummary {
  readonly text: string;
  readonly at?: number;
}

/** Held by the source of a panel that has nothing to show now but its summary: it stands folded. */
export const ONLY_SUMMARY = 'only-summary';

/** For a panel that always has something to show. */
export const ALWAYS: PanelSource<true> = createPanelSource<true>(true).source;

/** Holds what the first of them holds, or else the other. */
export function eitherSource<Value>(
  first: PanelSource<Value>,
  other: PanelSource<Value>,
): PanelSource<Value> {
  return {
    get: () => first.get() ?? other.get(),
    subscribe(onChange) {
      const ends = [first.subscribe(onChange), other.subscribe(onChange)];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
