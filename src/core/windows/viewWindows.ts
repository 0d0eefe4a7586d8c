import type { InvokeChannel } from '../../shared/ipc.ts';

/** A change that a window made in a setting it keeps as its own. */
export interface WindowChange {
  readonly result: unknown;
  /** What the setting's read answered in that window just before the change, and after it. */
  readonly from: unknown;
  readonly to: unknown;
}

/** The windows that other computers, and this one, show this home in. */
export interface ViewWindows {
  /**
   * Has a window of that computer make a change in its own look, layout or keys. The window checks each field that the
   * request sets against the value that was read for it. Nothing when no window answers in time.
   */
  change(
    deviceId: string,
    channel: InvokeChannel,
    args: readonly unknown[],
  ): Promise<WindowChange | undefined>;
}

/** For a home that no window can be reached from. */
export const NO_VIEW_WINDOWS: ViewWindows = { change: async () => undefined };
