import { z } from 'zod';
import { parseUrl } from '../../shared/common/parseUrl.ts';
import { forgeCheckStateSchema } from '../../shared/forge/forgeKinds.ts';
import {
  taskBranch,
  taskChecksFailedOn,
  taskChecksFailedOnRound,
  taskChecksPassedOn,
  taskChecksRunOn,
  taskFromPanel,
  taskMergedOutside,
  taskOpenedPullRequest,
  taskPullRequest,
  taskPushedBranch,
  taskStarted,
  taskStartedOnModel,
  taskStopFailed,
  taskToldCrewmate,
} from '../../shared/i18n/messages.ts';
import { withoutFences } from '../../shared/outsideWords.ts';
import { CLOSE_REASONS } from '../../shared/records/task.ts';
import type { TaskActivityRow } from '../../shared/records/taskActivity.ts';
import type { TaskEvent } from '../../shared/records/taskEvent.ts';
import { closedWords, stoppedWords } from '../../shared/taskWords/endedWords.ts';
import { type ChecksOutcome, checksOutcome, checksSentence } from '../../shared/words/checks.ts';
import { reportHeadline } from '../../shared/words/report.ts';
import { ownWords } from './transcript/sentLines.ts';

/** How a record names what its lines hold as ids. */
export interface RecordLabels {
  /** The name of a model that is saved as its provider, a slash and its id. */
  readonly model: (model: string) => string;
}

/** What a line says of a change's checks. */
export interface ChecksTold {
  readonly outcome: ChecksOutcome | 'merged';
  /** The change and its version, as far as they are known. */
  readonly of: string;
  /** The try to repair them in which they were read. */
  readonly round: number;
}

const text = z.string().optional().catch(undefined);
const number = z.number().optional().catch(undefined);

/** The facts that sentences are made of. One that can't be read is as good as not there. */
const factsSchema = z
  .looseObject({
    assignee: text,
    model: text,
    panel: text,
    changeLabel: text,
    prNumber: number,
    prUrl: text,
    ci: text,
    ciRounds: number,
    checks: z
      .looseObject({
        headSha: text,
        items: z.array(z.looseObject({ name: z.string(), state: forgeCheckStateSchema })),
      })
      .optional()
      .catch(undefined),
    summary: text,
    status: text,
    reason: z.enum(CLOSE_REASONS).optional().catch(undefined),
    effect: text,
  })
  .catch({});
type Facts = z.infer<typeof factsSchema>;

/** The older readings that still mean what they said. Whatever else was written then, the checks had not passed. */
const OLDER_READINGS: Readonly<Record<string, ChecksTold['outcome']>> = {
  red: 'failed',
  green: 'passed',
  pending: 'running',
  merged: 'merged',
};

/** How the change that an event opened is named in other sentences. */
export function changeNamed(opened: TaskEvent | undefined): string | undefined {
  const { prNumber, changeLabel } = factsOf(opened);
  if (prNumber !== undefined) return taskPullRequest({ number: String(prNumber) });
  return changeLabel === undefined ? undefined : taskBranch({ branch: changeLabel });
}

/** What an event says of the checks of the change that was opened before it; nothing where it says none. */
export function checksTold(event: TaskEvent, change: string | undefined): ChecksTold | undefined {
  if (event.kind !== 'ci') return undefined;
  const { checks, ci = '', ciRounds } = factsOf(event);
  const isKnown = checks !== undefined || Object.hasOwn(OLDER_READINGS, ci);
  return {
    outcome: checks ? checksOutcome(checks) : (OLDER_READINGS[ci] ?? 'failed'),
    of: [change, checks?.headSha].join(' '),
    round: isKnown ? (ciRounds ?? 0) : 0,
  };
}

/** A row's sentence, made of the event's facts where they tell more than its words do. */
export function rowWords(event: TaskEvent, change: string | undefined, labels: RecordLabels): string {
  const facts = factsOf(event);
  switch (event.kind) {
    case 'dispatched':
      return startWords(facts, labels) ?? event.text;
    case 'pr_opened':
      return openedWords(event, facts);
    case 'ci':
      return checksWords(event, facts, change);
    case 'status':
      return closeWords(event, facts) ?? event.text;
    case 'interrupted':
      return stopWords(event, facts) ?? event.text;
    case 'report':
      return reportHeadline(withoutFences(event.text), facts.summary);
    case 'steered':
      return toldByCaptain(event) ? taskToldCrewmate({ words: ownWords(event) }) : event.text;
    case 'note':
      return facts.panel === undefined ? event.text : taskFromPanel({ text: event.text, panel: facts.panel });
    default:
      return event.text;
  }
}

/** Whether the captain typed it to the crewmate, in its tab or under one of its cards. */
export function toldByCaptain(steer: TaskEvent): boolean {
  return steer.actor === 'captain' && ownWords(steer) !== steer.text;
}

/** Where a row leads to the page of the pull request that it names. Only a secure web page is ever linked. */
export function changeLink(event: TaskEvent, words: string): TaskActivityRow['change'] {
  const { prNumber, prUrl = '' } = factsOf(event);
  if (prNumber === undefined || parseUrl(prUrl)?.protocol !== 'https:') return undefined;
  const name = taskPullRequest({ number: String(prNumber) });
  const from = words.indexOf(name);
  return from === -1 ? undefined : { url: prUrl, from, to: from + name.length };
}

function startWords({ assignee: crewmate, model }: Facts, labels: RecordLabels): string | undefined {
  if (crewmate === undefined) return undefined;
  return model === undefined
    ? taskStarted({ crewmate })
    : taskStartedOnModel({ crewmate, model: labels.model(model) });
}

/** A close that said nothing of its own is told by its reason. */
function closeWords({ text: said }: TaskEvent, { status, reason }: Facts): string | undefined {
  return reason !== undefined && said === `${status} - ${reason}` ? closedWords(reason) : undefined;
}

function stopWords({ text: said, actor }: TaskEvent, { effect }: Facts): string | undefined {
  if (effect === 'abort-failed') return taskStopFailed();
  return said === 'interrupted' ? stoppedWords(actor) : undefined;
}

function openedWords(event: TaskEvent, { prNumber }: Facts): string {
  const change = changeNamed(event);
  if (change === undefined) return event.text;
  return prNumber === undefined ? taskPushedBranch({ change }) : taskOpenedPullRequest({ change });
}

function checksWords(event: TaskEvent, { checks }: Facts, change: string | undefined): string {
  if (checks) return checksSentence(checks);
  const told = checksTold(event, change);
  if (change === undefined || told === undefined) return event.text;
  switch (told.outcome) {
    case 'merged':
      return taskMergedOutside({ change });
    case 'passed':
      return taskChecksPassedOn({ change });
    case 'running':
      return taskChecksRunOn({ change });
    default:
      return told.round === 0
        ? taskChecksFailedOn({ change })
        : taskChecksFailedOnRound({ change, round: String(told.round) });
  }
}

function factsOf(event: TaskEvent | undefined): Facts {
  return factsSchema.parse(event?.data ?? {});
}
