import type { ActionLine } from '../../shared/actions/actionLine.ts';
import { actionRefusal } from '../../shared/actions/actionRefusal.ts';
import { isRecord } from '../../shared/common/isRecord.ts';
import type { InvokeChannel } from '../../shared/ipc.ts';
import { isWindowReadChannel } from '../../shared/records/windowAsk.ts';
import { currentActor } from '../actor.ts';
import type { ViewWindows, WindowChange } from '../windows/viewWindows.ts';
import type { ActionTrail } from './actionTrail.ts';
import { SettingsQueue, saidOfThisChange } from './settingsTurn.ts';

/** What takes long, and no other change waits for: downloads, and batches that are combined anew. */
const BESIDE_THE_QUEUE: ReadonlySet<string> = new Set([
  'amx:repos:batch-answer',
  'amx:repos:setup',
  'amx:update:check',
  'amx:voice:ensure-model',
]);

const PANEL_PLACES = 'amx:settings:panel-places:get' satisfies InvokeChannel;

/** Answers one request with its parsed arguments, in the context of whoever asks. */
export type Answer = (channel: InvokeChannel, args: readonly unknown[]) => unknown;

export interface CatalogDispatchOptions {
  readonly lines: Readonly<Record<string, ActionLine>>;
  readonly answer: Answer;
  readonly trail: ActionTrail;
  readonly windows: ViewWindows;
}

type NamedLine = readonly [name: string, line: ActionLine];

/**
 * Carries out the changes that lines of the action catalog claim, whoever asks: one at a time, and each with its line
 * in Activity. Every other request goes straight to its handler.
 */
export function createCatalogDispatch({ lines, answer, trail, windows }: CatalogDispatchOptions): Answer {
  const claims = claimedChannels(lines);
  const queue = new SettingsQueue();
  return (channel, args) => {
    const claiming = claims.get(channel);
    if (claiming === undefined) return answerInWindow(windows, answer, channel) ?? answer(channel, args);
    refuseSteerwright(claiming, args);
    let before = currentValues(answer);
    const readBefore = async () => {
      before = currentValues(answer);
      // A value that can't be read stops no change; it only leaves the change without its line.
      await Promise.allSettled(claiming.map(([, line]) => before(line.current)));
    };
    const change = async () => {
      const inWindow = await changeInWindow(windows, claiming, channel, args);
      if (inWindow === undefined) await readBefore();
      const result = inWindow === undefined ? await answer(channel, args) : inWindow.result;
      const after = currentValues(answer);
      for (const [name, line] of claiming) {
        try {
          const { from, to } = inWindow
            ? await asCurrent(line.current, inWindow, after)
            : { from: await before(line.current), to: await after(line.current) };
          trail.settle(name, line, { args, result, from, to, said: saidOfThisChange() });
        } catch (error) {
          console.error(`[settings] ${channel} is done, but Activity has no line of it:`, error);
        }
      }
      return result;
    };
    return BESIDE_THE_QUEUE.has(channel) ? change() : queue.run(change, readBefore);
  };
}

function claimedChannels(
  lines: Readonly<Record<string, ActionLine>>,
): ReadonlyMap<InvokeChannel, readonly NamedLine[]> {
  const claims = new Map<InvokeChannel, NamedLine[]>();
  for (const [name, line] of Object.entries(lines)) {
    const channels = new Set([line.change, ...(line.channels ?? [])]);
    for (const channel of channels) {
      if (channel !== undefined) claims.set(channel, [...(claims.get(channel) ?? []), [name, line]]);
    }
  }
  return claims;
}

/** Answers the value of each read as it is now, and asks each only once. */
function currentValues(answer: Answer): (channel: InvokeChannel) => Promise<unknown> {
  const asked = new Map<InvokeChannel, Promise<unknown>>();
  return (channel) => {
    const value = asked.get(channel) ?? Promise.try(() => answer(channel, []));
    asked.set(channel, value);
    return value;
  };
}

/** The steerwright names the line it carries out; without one, every line of the request has to allow it. */
function refuseSteerwright(claiming: readonly NamedLine[], args: readonly unknown[]): void {
  const actor = currentActor();
  if (actor?.kind !== 'steerwright') return;
  const named = claiming.filter(([name]) => name === actor.action);
  for (const [, line] of named.length > 0 ? named : claiming) {
    const refusal = actionRefusal(line, actor) ?? line.refuses?.(args);
    if (refusal !== undefined) throw new Error(refusal);
  }
}

/** The steerwright's change of what a window keeps as its own is made in that window, or not at all. */
async function changeInWindow(
  windows: ViewWindows,
  claiming: readonly NamedLine[],
  channel: InvokeChannel,
  args: readonly unknown[],
): Promise<WindowChange | undefined> {
  const actor = currentActor();
  if (actor?.kind !== 'steerwright' || actor.window === undefined) return undefined;
  const line = claiming.find(([name]) => name === actor.action)?.[1];
  const fields = line?.fields?.filter((field) => !field.includes('='));
  const changed = await windows.change(actor.window.deviceId, channel, args, fields);
  if (changed === undefined) throw notConnected(actor.window);
  return changed;
}

/** What the steerwright reads of a window is what that window keeps, not what this computer's does. */
function answerInWindow(
  windows: ViewWindows,
  answer: Answer,
  channel: InvokeChannel,
): Promise<unknown> | undefined {
  const actor = currentActor();
  const window = actor?.kind === 'steerwright' ? actor.window : undefined;
  const read = channel === PANEL_PLACES ? 'amx:settings:layout:get' : channel;
  if (window === undefined || !isWindowReadChannel(read)) return undefined;
  return windows.read(window.deviceId, read).then(async (value) => {
    if (value === undefined) throw notConnected(window);
    return channel === PANEL_PLACES ? placedBy(await answer(PANEL_PLACES, []), value.result) : value.result;
  });
}

/** A window's value as the line's own read would answer it. */
async function asCurrent(
  current: InvokeChannel,
  { from, to }: WindowChange,
  read: (channel: InvokeChannel) => Promise<unknown>,
): Promise<Pick<WindowChange, 'from' | 'to'>> {
  if (current !== PANEL_PLACES) return { from, to };
  const places = await read(PANEL_PLACES);
  return { from: placedBy(places, from), to: placedBy(places, to) };
}

/** The panels there are belong to the home, and their places to each window. */
function placedBy(places: unknown, layout: unknown): unknown {
  return { ...(isRecord(places) && places), layout };
}

function notConnected({ name }: { readonly name: string }): Error {
  return new Error(`The window on ${name} is not connected now.`);
}
