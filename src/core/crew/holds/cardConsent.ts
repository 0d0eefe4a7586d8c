import type { CardAnswer } from '../../../shared/cards/answers.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { givenFields } from '../../../shared/common/givenFields.ts';
import { cardChangedMeanwhile, cardQuestionMoved, cardTickFirst } from '../../../shared/i18n/messages.ts';
import type { LiveValidation, ValidationCheck } from '../../../shared/records/liveValidation.ts';
import type { CaptainAllowance } from '../../../shared/records/taskDelivery.ts';
import { choiceWords } from '../../../shared/words/allowances.ts';
import type { CardClick } from '../../cards/cardClick.ts';
import { CardChoiceUnavailableError } from '../../cards/press.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { checklistApprovesNothing, decideValidation } from '../../tasks/validation/decideValidation.ts';
import { recordValidation } from '../../tasks/validation/recordValidation.ts';
import { cardChoiceQuestions } from '../../tools/cardQuestions.ts';
import { questionMovedWake } from '../../wakes/settling.ts';
import type { TypedWake } from '../../wakes/wake.ts';

export interface ConsentHost {
  readonly tasks: Pick<TaskService, 'delivery' | 'get' | 'graph'>;
  /** The steerwright hears of it. */
  readonly notify: (wake: TypedWake, taskId: string) => void;
  readonly now: () => number;
}

/**
 * Keeps what the captain's own choice on a crewmate's card allows beyond the card, as the card that they were shown says it:
 * a yes that lasts, and checks of the change's live validation. Called within the write of the choice; a throw refuses it.
 */
export function keepConsent(host: ConsentHost, click: CardClick): void {
  const { tasks } = host;
  const { card, action, by, pressedOffer } = click;
  const { id, taskId, title, allows, validationDecision, offerId } = card;
  if (by !== 'captain' || taskId === undefined) return;
  const approved = approvedBy(host, taskId, click);
  const checks = validationDecision?.action === action.id ? (approved?.checks ?? []) : [];
  const covers = allows?.action === action.id ? allows.covers : checks.map(coveredBy).join('; ');
  const isSeen = pressedOffer === undefined || pressedOffer === offerId;
  if (!isSeen && (approved || covers !== '')) throw new CardChoiceUnavailableError(cardChangedMeanwhile());
  if (covers !== '') {
    tasks.delivery.recordAllowance(taskId, { words: choiceWords(action.label, title), covers, card: id });
  }
  if (approved === undefined) return;
  const yes = tasks.get(taskId)?.delivery?.captainAllowances?.findLast((one) => one.card === id);
  const liveValidation = yes && checks.length > 0 ? restingOn(approved.record, checks, yes) : approved.record;
  tasks.delivery.recordCheckFacts(taskId, { liveValidation });
}

interface Approved {
  readonly record: LiveValidation;
  readonly checks: readonly ValidationCheck[];
}

/** The proof of the change with what the choice approves of it, and the checks among that; nothing where it approves none. */
function approvedBy(
  { tasks, notify, now }: ConsentHost,
  taskId: string,
  { card, action, sent }: CardClick,
): Approved | undefined {
  const task = tasks.graph.mustResolve(taskId);
  const { liveValidation: before, headSha: head = '' } = task.delivery ?? {};
  if (!before) return undefined;
  const { id, offerId: offer, validationDecision: asks } = card;
  const request = asks?.action === action.id ? asks.request : undefined;
  const list = checklistOn(card, before, sent.answers);
  const click = { card: id, offer, action: action.id, ticked: list?.ticked };
  const record = attempt(() => {
    const shown = boundToOffer(before, card, list?.rows);
    const asked =
      request === undefined
        ? shown
        : recordValidation(
            shown,
            { kind: 'decision', request, card: id, action: action.id },
            { head, offer, now: now() },
          );
    if (checklistApprovesNothing(asked, click)) throw new CardChoiceUnavailableError(cardTickFirst());
    return decideValidation(asked, { ...click, label: action.label, head, at: now() });
  });
  if (record instanceof CardChoiceUnavailableError) throw record;
  if (record instanceof Error) {
    // Behind the write that this refuses.
    queueMicrotask(() => notify(questionMovedWake(task, card, action.label), taskId));
    throw new CardChoiceUnavailableError(cardQuestionMoved(), { cause: record });
  }
  const approved = record.permissions.filter(
    ({ state }, at) => state === 'approved' && before.permissions[at]?.state === 'requested',
  );
  if (approved.length === 0) return undefined;
  return { record, checks: approved.flatMap(({ request: of }) => (of.kind === 'effect' ? of.check : [])) };
}

/** The approval of these checks ends with the yes that was given to them. */
function restingOn(
  record: LiveValidation,
  checks: readonly ValidationCheck[],
  { card, at, revision }: CaptainAllowance,
): LiveValidation {
  const allowanceSnapshot = givenFields({ at, revision });
  const permissions = record.permissions.map((permission) => {
    const { request } = permission;
    if (request.kind !== 'effect' || !checks.includes(request.check)) return permission;
    return { ...permission, request: { ...request, ...givenFields({ allowance: card }) }, allowanceSnapshot };
  });
  return { ...record, permissions };
}

/**
 * What was asked on the card while it was still being written belongs to what the captain was then shown, and so does what
 * the card lists itself, however often it was revised since.
 */
function boundToOffer(
  record: LiveValidation,
  { id, offerId, lifecycleId }: Card,
  rows: readonly string[] = [],
): LiveValidation {
  const permissions = record.permissions.map((permission) => {
    const { decision, request } = permission;
    if (decision?.card !== id || offerId === undefined) return permission;
    const { opening, behind } = decision.awaited ?? {};
    const isAwaited = opening !== undefined && opening === lifecycleId && behind !== offerId;
    if (!isAwaited && !rows.includes(request.id)) return permission;
    return { ...permission, decision: { ...decision, offer: offerId } };
  });
  return { ...record, permissions };
}

interface Checklist {
  /** The values of its rows. */
  readonly rows: readonly string[];
  readonly ticked: readonly string[];
}

/** The requests that the card's body lists; nothing where it lists none. */
function checklistOn(
  card: Card,
  { permissions }: LiveValidation,
  answers: readonly CardAnswer[],
): Checklist | undefined {
  const requests = new Set(permissions.map(({ request }) => request.id));
  const lists = cardChoiceQuestions(card).filter(({ values }) => values.some((value) => requests.has(value)));
  if (lists.length === 0) return undefined;
  const names = new Set(lists.map(({ name }) => name));
  return {
    rows: lists.flatMap(({ values }) => values),
    ticked: answers.flatMap(({ name, values }) => (names.has(name) ? values : [])),
  };
}

function coveredBy({ words, resources, cost, account }: ValidationCheck): string {
  return [words, resources, cost, account].filter(Boolean).join(', ');
}

/** The outcome, or the refusal as a value. */
function attempt<Outcome>(decide: () => Outcome): Outcome | Error {
  try {
    return decide();
  } catch (error) {
    return error instanceof Error ? error : new Error(String(error));
  }
}
