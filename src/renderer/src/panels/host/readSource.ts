import type { ReadArgs, ReadName, ReadResult } from '../../../../shared/reads/readCatalog.ts';
import { appReadExecutor } from '../../reads/appReadExecutor.ts';
import { sharedSubscription } from '../../reads/sharedSubscription.ts';
import { createPanelSource, type PanelSource } from './panelSource.ts';

/** What the window itself reads of a panel's content, for as long as somebody listens. It holds nothing before it was read. */
export function readSource<Name extends ReadName, Value>(
  name: Name,
  args: ReadArgs<Name>,
  contentOf: (result: ReadResult<Name>) => Value | null,
): PanelSource<Value> {
  const { source, set } = createPanelSource<Value>();
  const follow = sharedSubscription<unknown, void>(
    (listener) => appReadExecutor().subscribe(name, args, { onValue: listener, onError: () => {} }),
    // The catalogue declares what comes under that name.
    (result) => set(contentOf(Object(result))),
  );
  return {
    get: source.get,
    subscribe(onChange) {
      const ends = [source.subscribe(onChange), follow(() => {})];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
