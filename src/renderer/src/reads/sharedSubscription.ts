/**
 * One subscription to `upstream` for everybody who subscribes here, from the first to the last. Each value is decoded once, and
 * frozen: a reader that writes to it fails in its own code, and changes nothing for the others.
 */
export function sharedSubscription<Raw, Value>(
  upstream: (listener: (raw: Raw) => void) => () => void,
  decode: (raw: Raw) => Value,
): (listener: (value: Value) => void) => () => void {
  const listeners = new Set<(value: Value) => void>();
  let held: { readonly value: Value } | undefined;
  let end: (() => void) | undefined;
  return (listener) => {
    const own = (value: Value) => listener(value);
    listeners.add(own);
    if (held) own(held.value);
    if (listeners.size === 1) {
      end = upstream((raw) => {
        const value = frozen(decode(raw));
        held = { value };
        for (const each of [...listeners]) each(value);
      });
    }
    return () => {
      if (!listeners.delete(own) || listeners.size > 0) return;
      held = undefined;
      end?.();
    };
  };
}

/** With all that it holds. What is frozen already was frozen whole. */
function frozen<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  for (const inner of Object.values(value)) frozen(inner);
  return Object.freeze(value);
}
