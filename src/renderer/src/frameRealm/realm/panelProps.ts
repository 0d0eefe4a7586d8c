/*
 * Builds a panel's props in two halves: `panelMeans` wraps the bridge in the calls that a panel
 * can make, and `panelLook` turns a pushed view state into the rest. Calls go out as actions,
 * store requests or subscriptions, and most answers are narrowed here before the panel gets them.
 * `PanelLook` decides the split, since `PanelMeans` omits its keys.
 */
import type { PanelProps } from '../../../../shared/panels/contract.ts';
import type { PanelViewState } from '../../../../shared/panels/frameConfig.ts';
import {
  type PanelFrameConfig,
  pointNeedsBoardMessage,
  undeclaredReadMessage,
  undeclaredViewsMessage,
} from '../../../../shared/panels/frameConfig.ts';
import type { PanelActionId, PanelActionInput } from '../../../../shared/panels/panelActions.ts';
import type { StoreValue } from '../../../../shared/panels/panelStore.ts';
import { SQL_VIEWS } from '../../../../shared/sql.ts';
import type { FrameBridge } from '../frameBridge.ts';
import { frameIntegrations } from './frameIntegrations.ts';
import { frameKeep } from './panelCard.ts';

/** What of a panel's props stays the same while its document lives. */
export type PanelMeans = Omit<PanelProps, keyof PanelLook>;
type PanelLook = Pick<
  PanelProps,
  'theme' | 'view' | 'keys' | 'asks' | 'askedBy' | 'focus' | 'collapsed' | 'card'
>;

/** All that a panel reaches, over the bridge of its document. */
export function panelMeans(bridge: FrameBridge, { id, reads, sql }: PanelFrameConfig): PanelMeans {
  // Ties each action's id to its input type. The answer stays unknown, so callers narrow it.
  async function act<Id extends PanelActionId>(action: Id, value: PanelActionInput<Id>) {
    return bridge.action(action, value);
  }
  // Drops the answer but not a failure: a rejection still reaches the panel.
  const done = async (acted: Promise<unknown>): Promise<void> => void (await acted);
  // Takes a function rather than a promise, so that without `tasks.board` nothing is sent. The
  // refusal is a rejection, not a throw, and only exactly `true` counts as success.
  const point = async (acting: () => Promise<unknown>): Promise<boolean> => {
    if (!reads.includes('tasks.board')) throw new Error(pointNeedsBoardMessage());
    return (await acting()) === true;
  };
  // `Object` turns null or undefined into an empty object, so reading a field of the answer
  // doesn't throw.
  const answered = (asked: Promise<unknown>) => asked.then((value) => Object(value));
  return {
    id,
    reads: {
      subscribe(name, args, listener) {
        // Throws at once, in the panel's own call, before the bridge hears of the read.
        if (!reads.includes(name)) throw new Error(undeclaredReadMessage(name));
        // Nobody checks the types of most panels, and a read that takes nothing is often given nothing.
        const given = args ?? {};
        const views = undeclaredViews(given, sql);
        if (name === 'sql' && views.length > 0) throw new Error(undeclaredViewsMessage(views));
        // The catalogue's types say what each read hands over.
        return bridge.subscribe(name, given, Object(listener));
      },
    },
    store: {
      get: async (key) => {
        const value = await bridge.store({ op: 'get', key });
        return isStoreValue(value) ? value : undefined;
      },
      set: (key, value) => done(bridge.store({ op: 'set', key, value })),
      delete: (key) => done(bridge.store({ op: 'delete', key })),
      // The bridge tells of every changed key, so others are filtered out here. The listener gets
      // no value and has to ask `get` for it.
      subscribe: (key, listener) => bridge.on('store', (changed) => changed === key && listener()),
    },
    cards: {
      emit: async (card) => String(await act('cards.emit', card)),
      close: (card) => done(act('cards.close', { id: card })),
      keep: frameKeep(bridge),
    },
    point: {
      openTask: (task) => point(() => act('point.openTask', { task })),
      openRecord: (task) => point(() => act('point.openRecord', { task })),
      focusProject: (project) => point(() => act('point.focusProject', { project })),
      showCard: (card) => point(() => act('point.showCard', { card })),
      aim: (task) => point(() => act('point.aim', { task })),
      // Without an element the empty object keeps the destructuring from throwing, and `beside`
      // carries no box. This one doesn't go through `point`, so it works without `tasks.board`.
      peek: (task, element) => {
        const { top, right, bottom, left } = element?.getBoundingClientRect() ?? {};
        const beside = element && { top, right, bottom, left, width: innerWidth };
        return bridge
          .action('point.peek' satisfies PanelActionId, { task, beside })
          .then((isShown) => isShown === true);
      },
    },
    tasks: {
      run: (taskId, move, review) => answered(act('tasks.run', { taskId, move, ...(review && { review }) })),
      pin: (taskId, pinned) => done(act('tasks.pin', { taskId, pinned })),
    },
    rail: {
      summarize: (text) => done(act('rail.summarize', { text })),
      show: (shown, why) => done(act('rail.show', { shown, ...(why !== undefined && { why }) })),
    },
    settings: {
      open: (section, item) =>
        done(
          act('settings.open', {
            ...(section !== undefined && { section }),
            ...(item !== undefined && { item }),
          }),
        ),
      change: (name, value) => answered(act('settings.change', { name, value })),
    },
    server: {
      call: async (action, input) => {
        const value = await act('server.call', { action, ...(input !== undefined && { input }) });
        // Nothing becomes null here, whereas the store's `get` gives undefined for it.
        return isStoreValue(value) ? value : null;
      },
    },
    integrations: {
      ...frameIntegrations(bridge),
      call: (integration, action, input) =>
        answered(act('integrations.call', { integration, action, ...(input !== undefined && { input }) })),
      show: async (integration) => {
        const value = await act('integrations.show', { integration });
        return isStoreValue(value) ? value : null;
      },
    },
    draft: (words) => done(act('message.draft', { words })),
  };
}

/**
 * The state must exist, since destructuring undefined throws; `bootPanel` awaits the first one
 * before it draws. Defaults replace only undefined, so a null passes through.
 */
export function panelLook(
  theme: PanelProps['theme'],
  { view, keys, asks = {}, askedBy = {}, focus = 0, collapsed = false, card }: PanelViewState,
): PanelLook {
  return { theme, view, keys, asks, askedBy, focus, collapsed, ...(card && { card }) };
}

/** The published views that a query names and the panel didn't declare. */
function undeclaredViews(query: object, declared: readonly string[]): readonly string[] {
  const text = 'sql' in query ? String(query.sql) : '';
  // A name counts wherever it stands in the text, and case matters. With `a` and `b` published and
  // only `a` declared, a query naming both gives `b`.
  return SQL_VIEWS.filter((view) => !declared.includes(view) && text.includes(view));
}

/** Whatever crossed the bridge is plain, so only nothing at all is no value. */
function isStoreValue(value: unknown): value is StoreValue {
  return value !== undefined;
}
