import { TAKE_BACK_WINDOW_MS } from '../../../../shared/records/conversation.ts';
import { changesOff, isView } from '../home/place.ts';
import type { ShellState } from '../shellStore.ts';

/** The captain's newest message while it can still be taken back, within a minute of sending it. */
export function revertible(
  { lastTurn }: Pick<ShellState, 'lastTurn'>,
  now: number,
): { readonly askId: string; readonly until: number } | undefined {
  const { askId, sentAt, takenBack } = lastTurn ?? {};
  if (askId === undefined || sentAt === undefined || takenBack) return undefined;
  const until = sentAt + TAKE_BACK_WINDOW_MS;
  return now <= until ? { askId, until } : undefined;
}

/** The same for the control beside the message, which a window that may change nothing doesn't show. */
export function revertControlFor(
  state: Pick<ShellState, 'lastTurn' | 'thisMac'>,
  now: number,
): ReturnType<typeof revertible> {
  const { thisMac } = state;
  if (changesOff(thisMac) || (isView(thisMac) && thisMac.readOnly !== null)) return undefined;
  return revertible(state, now);
}
