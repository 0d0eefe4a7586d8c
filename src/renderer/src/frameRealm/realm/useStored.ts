import { useCallback, useEffect, useState } from 'react';
import type { PanelStore } from '../../../../shared/panels/contract.ts';
import type { StoreValue } from '../../../../shared/panels/panelStore.ts';

/** A value of the panel's store while it is drawn, how to change it, and whether it was read. A change shows at once. */
export function useStored<Value extends StoreValue>(
  store: PanelStore,
  key: string,
): readonly [value: Value | undefined, change: (value: Value) => void, isRead: boolean] {
  const [held, setHeld] = useState<{ readonly value: StoreValue | undefined }>();
  useEffect(() => {
    let isGone = false;
    const read = () =>
      store.get(key).then(
        (value) => isGone || setHeld({ value }),
        (error) => console.error(`"${key}" can't be read:`, error),
      );
    const end = store.subscribe(key, read);
    void read();
    return () => {
      isGone = true;
      end();
    };
  }, [store, key]);
  const change = useCallback(
    (value: Value) => {
      setHeld({ value });
      store.set(key, value).catch((error) => console.error(`"${key}" isn't kept:`, error));
    },
    [store, key],
  );
  // The panel alone writes its store, so it knows what it put there.
  return [held?.value as Value | undefined, change, held !== undefined];
}
