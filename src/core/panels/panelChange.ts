import type { ActionLine } from '../../shared/actions/actionLine.ts';
import type { CaptainActor } from '../../shared/actions/actor.ts';
import { ACTIONS } from '../../shared/actions/catalog.ts';
import type { PanelChangeAnswer } from '../../shared/channels/panels.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { type CoreInvokeChannel, isCoreInvokeChannel } from '../../shared/ipc.ts';
import { isPanelChange, NEVER_A_PANELS_TO_SEND } from '../../shared/panels/panelChanges.ts';
import { currentActor } from '../actor.ts';
import { wholePath } from '../common/wholePath.ts';

/** What a panel asks to have changed: a line of the action catalog by its name, with that line's value. */
export interface AskedPanelChange {
  readonly extensionId: string;
  readonly name: string;
  readonly value?: unknown;
}

export interface PanelChangeHost {
  /** The changes that the panel's manifest names; nothing for a panel that isn't there. */
  readonly changesOf: (extensionId: string) => readonly string[] | undefined;
  /** Asks the core as a window does. */
  readonly ask: (
    channel: CoreInvokeChannel,
    args: readonly unknown[],
    actor: CaptainActor,
  ) => Promise<unknown>;
}

/** Makes a change that the captain pressed in a panel, as Settings would make it: checked, applied and told in the same way. */
export async function panelChange(
  { extensionId, name, value = {} }: AskedPanelChange,
  { changesOf, ask }: PanelChangeHost,
): Promise<PanelChangeAnswer> {
  const granted = changesOf(extensionId) ?? [];
  if (!isPanelChange(name)) return refused(`no panel may change "${name}"`);
  if (!granted.includes(name)) {
    return refused(`this panel changes "${name}", which its manifest.json doesn't list under "changes"`);
  }
  const never = NEVER_A_PANELS_TO_SEND[name]?.find((field) => Object.hasOwn(Object(value), field));
  if (never !== undefined) return refused(`"${never}" of "${name}" is the captain's own to change`);

  const line: ActionLine = ACTIONS[name];
  const { change, current, toRequest } = line;
  const parsed = line.value.safeParse(value);
  if (!parsed.success) return refused(`${name}: ${parsed.error.issues[0]?.message}`);
  if (change === undefined || !isCoreInvokeChannel(change) || !isCoreInvokeChannel(current)) {
    return refused(`"${name}" can't be changed here`);
  }
  const asking = currentActor();
  const actor: CaptainActor = {
    ...(asking?.kind === 'captain' ? asking : { kind: 'captain' }),
    panel: extensionId,
  };
  try {
    const args = toRequest?.(parsed.data, await ask(current, [], actor), wholePath) ?? [];
    await ask(change, args, actor);
    return { ok: true };
  } catch (error) {
    return refused(errorWords(error));
  }
}

function refused(text: string): PanelChangeAnswer {
  return { ok: false, text };
}
