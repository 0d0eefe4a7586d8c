import { sameValue } from '../../../shared/common/sameValue.ts';
import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import { DEFAULT_LAYOUT, type Layout } from '../../../shared/records/layout.ts';
import type { Slice } from './slice.ts';

/** What a change makes of the layout that it finds. */
export type LayoutChange = (layout: Layout) => Layout;

export interface LayoutSlice {
  /** Where the panels stand and which project is in focus: what is saved, with the changes that are on their way. */
  readonly layout: Layout;

  readonly loadLayout: () => Promise<void>;
  /** Takes the layout that the home pushed after a write, in this window or another. */
  readonly applyLayout: (layout: Layout) => void;
  /** Changes the layout at once, and saves it; false when the home refused, and it is as it was. */
  readonly changeLayout: (change: LayoutChange) => Promise<boolean>;
}

export interface LayoutApi {
  readonly settings: Pick<SteerwrightApi['settings'], 'getLayout' | 'setLayout'>;
}

/** The window's one writer of the layout. */
export const layoutSlice: Slice<LayoutSlice, LayoutApi> = ({ set, get, api }) => {
  /** What the home last said, without changes on their way. */
  let confirmed: Layout | undefined;
  let answers = 0;
  const onTheirWay = new Set<LayoutChange>();
  let writes: Promise<unknown> = Promise.resolve();

  const show = () => {
    const layout = [...onTheirWay].reduce((before, change) => change(before), confirmed ?? DEFAULT_LAYOUT);
    if (!sameValue(layout, get().layout)) set({ layout });
  };
  const confirm = (layout: Layout) => {
    answers += 1;
    confirmed = layout;
    return layout;
  };
  const read = async () => {
    const before = answers;
    const layout = await api.settings.getLayout();
    return before === answers || !confirmed ? confirm(layout) : confirmed;
  };
  /** Each write carries the whole layout: it begins with what is saved, and never with the usual one in its place. */
  const write = (change: LayoutChange) => {
    const saved = writes.then(async () =>
      confirm(await api.settings.setLayout(change(confirmed ?? (await read())))),
    );
    writes = saved.catch(() => {});
    return saved;
  };

  return {
    layout: DEFAULT_LAYOUT,

    async loadLayout() {
      await read().catch(() => {});
      show();
    },
    applyLayout(layout) {
      confirm(layout);
      show();
    },
    async changeLayout(change) {
      onTheirWay.add(change);
      show();
      const isSaved = await write(change).then(
        () => true,
        () => false,
      );
      onTheirWay.delete(change);
      show();
      return isSaved;
    },
  };
};
