import { type CardAction, mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { AfterMergeStep, Card } from '../../../shared/cards/card.ts';
import { escapeCardText } from '../../../shared/cards/text.ts';
import { keptLabel } from '../../../shared/cards/words.ts';
import { cardFactCare, cardFactWords, factChecks, factReview } from '../../../shared/i18n/messages.ts';
import { type PlainMessageName, said, saidLine, saidMark } from '../../../shared/i18n/said.ts';
import { isRedCheck } from '../../../shared/records/changeChecks.ts';
import { standingOverride } from '../../../shared/records/holdOverride.ts';
import type { ValidationPermission } from '../../../shared/records/liveValidation.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import { taskFactsOf } from '../../../shared/taskWords/taskFacts.ts';
import { passedPhrases, passesOf } from '../../../shared/words/overrides.ts';
import { RIGOR_WORDS } from '../../../shared/words/taskPolicies.ts';
import { heldMergeOf } from '../../cards/heldMerge.ts';
import { checkVerdicts } from '../checks/checkVerdicts.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { gapDetails } from './gapDetails.ts';
import { SettleFacts } from './settleFacts.ts';

type Host = Pick<SettleServiceHost, 'now' | 'tasks'>;

/**
 * A crewmate's merge card as the captain sees it: with the words of its merge that fit how the checks stand, the follow-ups
 * that came up during the work, and the facts to know before a click. It is worked out at each look and never saved.
 */
export function withChange(host: Host, card: Card): Card {
  const task = host.tasks.get(card.taskId ?? '');
  if (task === undefined || card.author !== 'crewmate') return card;
  if (card.actions.length === 0 && heldMergeOf(card)) {
    return { ...card, noteDone: saidLine(said('cardLeavePutAside')) };
  }
  if (!card.actions.some(mergeEffectOf)) return card;
  const words = mergeWords(host, task, card);
  const merge = {
    ...keptLabel(said(words)),
    // It stays the way on, and doesn't invite to it.
    ...(words === 'cardMergeAnyway' && { variant: 'secondary' as const }),
  };
  const actions = card.actions.map((action) => (isFinishingMerge(action) ? { ...action, ...merge } : action));
  const drawn = verdicts(host, task, card) + gaps(task, card) + followUps(host, task);
  const body = card.body + drawn + settleFacts(host, task, card);
  return { ...card, actions, body, afterMerge: afterMerge(host, task, card) };
}

/** The merge of the task's own change, after which the task ends. */
export function isFinishingMerge(action: CardAction): boolean {
  const effect = mergeEffectOf(action);
  return effect?.after === 'close' && effect.review === undefined;
}

/** What a click does now. Only failures of the very version that the card shows can be passed by it. */
function mergeWords({ tasks }: Host, task: TaskRecord, { headSha: shown }: Card): PlainMessageName {
  const { value: delivery } = tasks.policiesOf(task).delivery;
  if (delivery === 'local-only') return 'cardMergeInto';
  const { ci, checks, headSha } = task.delivery ?? {};
  const isRead = checks !== undefined && checks.headSha === headSha;
  const isShown = shown === undefined || shown === headSha;
  if (isRead && ci === 'red') return isShown ? 'cardMergeAnyway' : 'cardMergeAfterFixes';
  if (delivery === 'queue-pr') return 'cardMergeBatch';
  return isRead && isShown && ci === 'green' ? 'cardMergePull' : 'cardMergeWhenPassed';
}

/** Whose fault each failed check of the version that the card shows is. */
function verdicts({ now }: Host, { delivery }: TaskRecord, { headSha = delivery?.headSha }: Card): string {
  return headSha === delivery?.headSha ? checkVerdicts(delivery, now()) : '';
}

/** What could not be shown in the running product at this version. */
function gaps({ delivery }: TaskRecord, { headSha = delivery?.headSha }: Card): string {
  const permissions = delivery?.liveValidation?.permissions ?? [];
  const isHere = ({ request }: ValidationPermission) => request.kind === 'gap' && request.head === headSha;
  return permissions.filter(isHere).map(gapDetails).join('');
}

/** What the merge sets going: a click agrees to it. */
function afterMerge(
  { tasks }: Host,
  { delivery }: TaskRecord,
  { presentationRevision }: Card,
): AfterMergeStep[] {
  const story = delivery?.presentation?.revisions.find(({ revision }) => revision === presentationRevision);
  return tasks.delivery.afterMergeShown(story?.afterMerge ?? []).map(({ title, goal, uses, waitsFor }) => ({
    title: uses ? `${title} · ${uses}` : title,
    goal,
    waitsFor: [...waitsFor],
  }));
}

function followUps({ tasks }: Host, { id }: TaskRecord): string {
  const open = tasks.graph.discoveredFrom(id).filter((task) => !isClosedTask(task));
  if (open.length === 0) return '';
  const rows = open.map(({ key, title }) => `<li>${escapeCardText(`${key} ${title}`)}</li>`).join('');
  return `${saidMark(said('cardFiledMeanwhile'), 'h3')}<ul>${rows}</ul>`;
}

export function settleFacts({ tasks }: Host, task: TaskRecord, { headSha }: Card): string {
  const facts = new SettleFacts();
  const { delivery = null } = task;
  const { checks, review } = taskFactsOf(
    { status: task.status, model: null, delivery },
    {
      modelName: (model) => model,
      keyOf: (taskId) => tasks.get(taskId)?.key,
    },
  );
  if (checks) {
    const failed = delivery?.checks?.items.filter(isRedCheck).map(({ name }) => name) ?? [];
    const rest = checks.dot === 'failed' ? failed.join(', ') : undefined;
    facts.push({ name: 'checks', dot: checks.dot, label: factChecks(), value: checks.words, rest });
  }
  if (review) facts.push({ name: 'review', dot: review.dot, label: factReview(), value: review.words });
  const care = tasks.policiesOf(task).rigor.value;
  if (care !== 'standard') {
    facts.push({ name: 'care', dot: 'idle', label: cardFactCare(), value: RIGOR_WORDS[care]() });
  }
  const override = standingOverride(delivery, headSha ?? delivery?.headSha);
  const passed = override ? passedPhrases(override.holds) : [];
  if (override && passed.length > 0) {
    const rest = `Your words pass ${passesOf(override)}: "${override.words}"`;
    facts.push({ name: 'override', dot: 'warn', label: cardFactWords(), value: passed.join(' · '), rest });
  }
  return facts.markup();
}
