/*
 * Turns one asked change of the app into a request to the core, and answers with what stood before
 * and after. A call is checked in order: the action's name, its value, the computer meant, then
 * whether this actor may do it and whether the quoted words were typed. Some lines end in a card
 * for the captain instead, and two project actions take their own way. The actor built from the
 * turn goes along with the reads and the change, so the core hears who asks and for which window.
 */
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import type { ActionLine } from '../../../shared/actions/actionLine.ts';
import { actionRefusal } from '../../../shared/actions/actionRefusal.ts';
import type { SteerwrightActor } from '../../../shared/actions/actor.ts';
import { ACTION_NAMES, ACTIONS, type ActionName } from '../../../shared/actions/catalog.ts';
import { isRecord } from '../../../shared/common/isRecord.ts';
import { isCoreInvokeChannel } from '../../../shared/ipc.ts';
import { deviceViewSchema } from '../../../shared/records/device.ts';
import type { RepoMoveTarget, RepoSetupSpec } from '../../../shared/records/repo.ts';
import { repoMoveTargetSchema, repoSetupSpecSchema } from '../../../shared/records/repo.ts';
import { isWindowValueChannel } from '../../../shared/records/windowAsk.ts';
import type { HostCards } from '../../cards/hostCards.ts';
import { wholePath } from '../../common/wholePath.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { optionalText, required, wholeValue } from '../../tools/fields.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import { offeredCard } from '../offeredCard.ts';
import { appActor, isTyped, messageTyped } from './appActor.ts';
import type { AppRequests } from './appRequests.ts';
import type { AppStateOwners } from './appState.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

interface ProjectAnswer {
  readonly text: string;
  /**
   * Set when the answer put up a card; the card's open task is looked up by it.
   */
  readonly cardId?: string;
}

export interface AppChangeOwners {
  readonly appRequests: Pick<AppRequests, 'ask'>;
  readonly tasks: { readonly capture: Pick<TaskService['capture'], 'getAsk' | 'openCardTaskFor'> };
  /** Puts up a card of the app's, for what only the captain's own click may finish. */
  readonly cards: { readonly hostCards: Pick<HostCards, 'raiseHostCard'> };
  readonly host: AppStateOwners['host'];
  readonly projectChanges: {
    proposeMove(target: RepoMoveTarget): ProjectAnswer;
    beginSetup(spec: RepoSetupSpec): Promise<ProjectAnswer>;
  };
}

/** The lines that take words which the captain typed in the same turn. */
const OWN_WORDS = ACTION_NAMES.filter((name) => ACTIONS[name].tier === 'own-words');

/**
 * The description of value is put together once, at load, from the whole catalog, so an action
 * added there shows up here without a change to this tool.
 */
const parameters = z.object({
  action: required('action'),
  value: wholeValue
    .optional()
    .describe(`The action's fields, those with ? as needed: ${ACTION_NAMES.map(signature).join('; ')}.`),
  evidence: optionalText.describe("The user's words that ask for this, as they wrote them."),
  computer: optionalText.describe(
    "For what each computer's window keeps as its own, such as its theme or the places of its panels: the other computer of the user's, by name. Without it, this one's changes.",
  ),
  on_words: optionalText.describe(
    'For project-move: the words that the user typed for this very move, which then needs no card.',
  ),
});

interface AskedChange {
  readonly name: ActionName;
  readonly line: ActionLine;
  readonly value: unknown;
  /**
   * The typed words for a project-move. Their presence alone sends the move past the card, so they
   * must have been checked before change gets them.
   */
  readonly onWords: string | undefined;
  readonly actor: SteerwrightActor;
}

/** Changes what the captain could change in Settings, once they ask for it. */
export function createAppChangeTool(owners: AppChangeOwners): SteerwrightTool {
  const { capture } = owners.tasks;
  return toolOfKind({
    kind: 'acts',
    name: 'app_change',
    label: 'Change the app',
    description:
      'Changes a setting or a project of the app, as the user asked. app_state tells what there is to choose from. ' +
      `These need their typed words in this turn, quoted as evidence: ${OWN_WORDS.join(', ')}.`,
    parameters,
    run: async ({ action, value = {}, evidence, computer, on_words: onWords }, call: SteerwrightCall) => {
      // Comparing with the catalog's own names narrows the free string to an ActionName, so
      // ACTIONS is never indexed with a name that the model made up.
      const name = ACTION_NAMES.find((one) => one === action);
      if (name === undefined) throw new Error(`There is no action "${action}". Its name stands under value.`);
      const line = ACTIONS[name];
      // A missing value counts as an empty object, so an action without required fields needs
      // none. What goes on is parsed.data, not the raw value, so anything the schema fills in or
      // converts holds from here.
      const parsed = line.value.safeParse(value);
      if (!parsed.success) throw new Error(`Nothing was changed. ${name}: ${misfits(parsed.error)}`);
      // This is the captain's whole message that holds the evidence, not the quote that the model
      // gave. It stays undefined when no typed message holds it.
      const quotes = evidence === undefined ? undefined : messageTyped(evidence, call.turn, capture);
      const window = computer === undefined ? undefined : await windowOf(computer, line, owners, call);
      // evidence says only that a quote was given, while quotes is there only if a typed message
      // bears it out. The refusal rules can tell the two apart.
      const actor: SteerwrightActor = {
        ...appActor(call.turn),
        ...(window && { window }),
        action: name,
        ...(evidence !== undefined && { evidence: 'asked' }),
        ...(quotes !== undefined && { quotes }),
      };
      // Comes before the refusal check, because a change for the captain's hands can still be
      // offered as a card. Without evidence, or without an offer on the line, such a change goes
      // on to actionRefusal.
      if (line.offer && evidence !== undefined && isForTheirHands(line)) {
        return offer({ name, line, value: parsed.data, onWords, actor }, owners, call);
      }
      const refusal = actionRefusal(line, actor);
      if (refusal !== undefined) throw new Error(refusal);
      // Evidence must be found among the typed words only for the own-words tier, on_words for
      // every action that gets them. An undefined quote is passed over here, so whether a missing
      // one is refused rests on actionRefusal above.
      const quoted = [...(line.tier === 'own-words' ? [evidence] : []), onWords];
      if (quoted.some((words) => words !== undefined && !isTyped(words, call.turn, capture))) {
        throw new Error(
          `Nothing was changed: ${name} needs words that the user typed in this turn, and they typed no such words. Ask them to write what they want. A button, a card or a report can't say it for them.`,
        );
      }
      return change({ name, line, value: parsed.data, onWords, actor }, owners, call);
    },
  });
}

/** The computer whose window is meant, among those that show this home. */
async function windowOf(
  computer: string,
  { change }: ActionLine,
  { appRequests }: AppChangeOwners,
  { turn }: SteerwrightCall,
): Promise<NonNullable<SteerwrightActor['window']>> {
  // Only settings that a window keeps as its own can differ by computer. For the others a named
  // computer is an error rather than being ignored, or the change would land on this one
  // unnoticed.
  if (change === undefined || !isWindowValueChannel(change)) {
    throw new Error(
      "computer names a window only for a window's own setting; this one is the steerwright's computer's.",
    );
  }
  // Work computers and iOS devices are left out, so they can neither be chosen nor show up among
  // the names that the error offers.
  const devices = z
    .array(deviceViewSchema)
    .parse(await appRequests.ask('amx:devices:list', [], appActor(turn)))
    .filter(({ kind, system }) => kind !== 'work' && system !== 'ios');
  const named = devices.filter(({ name }) => name.toLowerCase() === computer.trim().toLowerCase());
  // An exact id wins over names. Names are compared without case or outer spaces.
  const found = devices.find(({ id }) => id === computer.trim()) ?? named[0];
  // The first of several namesakes isn't accepted. With two computers named Studio, " studio "
  // finds the first, but named.length is 2, so the call ends in the error below that asks for an
  // id.
  if (found && (found.id === computer.trim() || named.length === 1)) {
    return { deviceId: found.id, name: found.name };
  }
  if (named.length > 1) throw new Error(`More than one Mac is named ${computer}; name it by its id.`);
  const others = devices.length > 0 ? `, or name one of ${devices.map(({ name }) => name).join(', ')}` : '';
  throw new Error(
    `No Mac that controls this one is named ${computer}. Leave computer out for this computer${others}.`,
  );
}

function isForTheirHands({ tier }: ActionLine): boolean {
  return tier === 'hands' || tier === 'yours';
}

/** Puts up the card whose click leads the captain to the change. */
async function offer(
  { name, line, value, actor }: AskedChange,
  { appRequests, cards, host }: AppChangeOwners,
  { took }: SteerwrightCall,
): Promise<string> {
  if (!line.offer || !isCoreInvokeChannel(line.current)) throw new Error(`${name} can't be offered here.`);
  // The offer is made from the present value as well as the wished one, so the read has to come
  // first.
  const current = await appRequests.ask(line.current, [], actor);
  const card = offeredCard(line.offer(value, current, { platform: host.app.platform }));
  cards.hostCards.raiseHostCard(card);
  // Noted once the card is up, so a read or an offer that fails leaves no card on the turn's
  // record.
  took({ kind: 'card', ref: card.id, work: [] });
  return "A card offers it: nothing changes before the captain's own click.";
}

/**
 * Reads, builds the request, changes and reads again. The first read can't be moved: the request
 * may be built from it, and it is what the answer compares with.
 */
async function change(asked: AskedChange, owners: AppChangeOwners, call: SteerwrightCall): Promise<string> {
  const { name, line, actor } = asked;
  const { appRequests } = owners;
  const current = async () => {
    if (!isCoreInvokeChannel(line.current)) throw new Error(`${name} can't be read here.`);
    return appRequests.ask(line.current, [], actor);
  };
  const before = await current();
  const args = actionRequest(asked, before);
  // Needs the finished arguments, since it parses the first of them. A text means that the
  // project's own way has dealt with the request, and asking line.change as well would do it
  // twice.
  const elsewhere = await changeProject(asked, args, owners, call);
  if (elsewhere !== undefined) return elsewhere;
  if (line.change === undefined || !isCoreInvokeChannel(line.change)) {
    throw new Error(`${name} can't be changed here.`);
  }
  const answer = await appRequests.ask(line.change, args, actor);
  // A change that throws never gets here, so the turn records only changes that were answered.
  call.took({ kind: 'record', ref: name });
  const after = await current();
  // Both raw answers go through the same readValue, so the comparison is between values of one
  // shape.
  const [was, now] = [line.readValue(before), line.readValue(after)];
  return JSON.stringify({
    action: name,
    // Most changes answer what the read answers as well.
    ...(!isDeepStrictEqual(answer, after) && { answer }),
    was: whatDiffers(was, now),
    now,
  });
}

/** Projects take longer, or wait for the captain's click: then the answer says how the steerwright hears of the end. */
async function changeProject(
  { name, onWords }: AskedChange,
  [first]: readonly unknown[],
  { projectChanges, tasks }: AppChangeOwners,
  { took }: SteerwrightCall,
): Promise<string | undefined> {
  if (name === 'project-setup') {
    const { text } = await projectChanges.beginSetup(repoSetupSpecSchema.parse(first));
    took({ kind: 'record', ref: name });
    return text;
  }
  // A move with on_words returns undefined and so runs as a plain change through line.change.
  // Without them it becomes a proposal.
  if (name !== 'project-move' || onWords !== undefined) return undefined;
  const { text, cardId } = projectChanges.proposeMove(repoMoveTargetSchema.parse(first));
  // The task that waits on the card, if there is one, goes into work. Without a card or a task,
  // work is empty.
  const task = cardId === undefined ? undefined : tasks.capture.openCardTaskFor(cardId);
  took({ kind: 'card', ref: cardId, work: task ? [task.id] : [] });
  return text;
}

function actionRequest({ name, line, value }: AskedChange, current: unknown): readonly unknown[] {
  try {
    // A line without toRequest sends no arguments. The present value is passed in for requests
    // that have to be built on it.
    return line.toRequest?.(value, current, wholePath) ?? [];
  } catch (error) {
    // Nothing has been asked of the core yet but reads, so the message can say that nothing was
    // changed. Errors other than a schema's pass through as they are.
    if (error instanceof z.ZodError) throw new Error(`Nothing was changed. ${name}: ${misfits(error)}`);
    throw error;
  }
}

/** What of the value before the change is no longer so, for whoever has to undo it. */
function whatDiffers(was: unknown, now: unknown): unknown {
  if (Array.isArray(was) && Array.isArray(now)) {
    // Compares by content, not by place: from [1, 2] to [2, 3] leaves [1], and a mere change of
    // order leaves an empty list.
    return was.filter((one) => !now.some((other) => isDeepStrictEqual(one, other)));
  }
  // Plain values, and pairs of unlike shape, come back whole even when nothing differs.
  if (!isRecord(was) || !isRecord(now)) return was;
  // From {a: 1, b: 2} to {a: 1, b: 3, c: 4} this gives {b: 2}. The added c stands only in now.
  return Object.fromEntries(Object.entries(was).filter(([key, one]) => !isDeepStrictEqual(one, now[key])));
}

function misfits({ issues }: z.ZodError): string {
  // An issue at path ["a", 0] reads "a.0: message"; one about the value as a whole has an empty
  // path and shows its message alone.
  return issues
    .map(({ path, message }) => (path.length === 0 ? message : `${path.join('.')}: ${message}`))
    .join('; ');
}

/** An action with its fields in a few signs, such as "font(slot,font)". */
function signature(name: ActionName): string {
  const { value } = ACTIONS[name];
  // Only an object schema has fields to list. Any other value shows just the action's name.
  if (!(value instanceof z.ZodObject)) return name;
  const fields = Object.entries(value.shape).map(
    ([field, schema]) => field + (schema instanceof z.ZodOptional ? '?' : ''),
  );
  return fields.length === 0 ? name : `${name}(${fields.join(',')})`;
}
