import { excerpt } from '../common/cutText.ts';
import { isRecord } from '../common/isRecord.ts';
import { type Said, type SaidFill, said, saidLine, saidSchema } from '../i18n/said.ts';
import { type FeedRun, STEERWRIGHT_OWNER, type ZwEvent, type ZwEventOf } from '../records/event.ts';
import type { FeedLine, FeedTone } from '../records/feedLine.ts';
import { deviceSignedOutLine } from './deviceLines.ts';
import { plainProblemFact } from './plainProblem.ts';
import { reportSummary } from './report.ts';

/** The most characters of what somebody said that a line shows. */
const PREVIEW_LIMIT = 200;

/** A line as an event writes it. It names its task by id; the key is looked up where the line is read. */
export type WrittenFeedLine = Omit<FeedLine, 'taskKey'> & { readonly taskId?: string };

/** The words of a line: the app's own as a fact, or an author's as they were written. */
type Words = Said | string;

/**
 * The Activity line that an event writes, or for the next step of a run rewrites; nothing for most events. Its words
 * are what the author wrote, never made over: a name that begins in lower case stays so.
 */
export function feedLineFrom(event: ZwEvent, now: number = Date.now()): WrittenFeedLine | undefined {
  const line = (words: Words | undefined, kind: FeedTone = 'info', taskId?: string, at = now) =>
    words === undefined || words === ''
      ? undefined
      : {
          kind,
          ...(typeof words === 'string' ? { text: words } : saidLine(words)),
          at,
          ...(taskId !== undefined && { taskId }),
        };
  switch (event.type) {
    case 'user_turn':
      return line(captainWords(event.text), 'info', undefined, event.sentAt);
    case 'steerwright_reply':
      return event.problem
        ? line(said('feedSteerwrightProblem', { problem: preview(event.text) }), 'danger')
        : line(said('feedSteerwrightSaid', { text: preview(event.text) }));
    case 'steerwright_note':
      return line(event.text, 'info', event.taskId);
    case 'task_started':
      return line(said('feedStarted', { title: event.title }), 'info', event.taskId);
    case 'task_finished':
      return line(...finished(event), event.taskId);
    case 'task_report':
      return line(reported(event.text), 'ok', event.taskId);
    case 'turn_failed':
      // The steerwright's reply line says what went wrong with its own turn.
      return event.taskId === STEERWRIGHT_OWNER
        ? undefined
        : line(said('feedFailed', { problem: plainProblemFact(event.error) }), 'danger', event.taskId);
    case 'task_event':
      return event.feed ? line(...taskEvent(event), event.taskId, event.at) : undefined;
    case 'personalized':
      return event.run?.withdrawn ? undefined : line(personalized(event));
    case 'device_setup':
    case 'device_update':
      return event.run?.withdrawn ? undefined : line(event.text);
    case 'device_joined':
      return line(said(event.again ? 'deviceWordsJoinedAgain' : 'deviceWordsJoined', { name: event.name }));
    case 'device_left':
      return line(said('feedComputerLeft', { name: event.name }));
    case 'device_signed_out':
      return { ...deviceSignedOutLine(event), at: now };
    case 'repo_setup':
      return line(projectSetup(event));
    default:
      return undefined;
  }
}

/** The run of lines that an event belongs to: its one line is rewritten as the run goes on. */
export function feedRunOf(event: ZwEvent): { readonly id: string; readonly withdrawn: boolean } | undefined {
  if (event.type !== 'personalized' && event.type !== 'device_setup' && event.type !== 'device_update') {
    return undefined;
  }
  const run: FeedRun | undefined = event.run;
  return run && { id: run.id, withdrawn: run.withdrawn === true };
}

/** Whether Activity holds something else after an event: a line more, another wording, or a line less. */
export function changesFeed(event: ZwEvent): boolean {
  return feedRunOf(event)?.withdrawn === true || feedLineFrom(event) !== undefined;
}

function captainWords(text: string): Said {
  const words = preview(text);
  return words === '' ? said('feedCaptainImage') : said('feedCaptainSaid', { preview: words });
}

function reported(report: string): Said {
  const summary = reportSummary(report);
  return summary === '' ? said('feedReportedBare') : said('feedReported', { summary });
}

function finished({ status, title }: ZwEventOf<'task_finished'>): [Said, FeedTone] {
  switch (status) {
    case 'failed':
      return [said('feedFailed', { problem: title }), 'danger'];
    case 'cancelled':
    case 'dropped':
      return [said('feedDropped', { sentence: title }), 'info'];
    default:
      return [said('feedFinished', { title }), 'ok'];
  }
}

/** A change of a setting says who made it; without an actor it stands for itself. */
function personalized({ text, actor, panel, run }: ZwEventOf<'personalized'>): Words {
  if (actor === 'captain') return said('feedCaptainSet', { who: byWhom(actor, panel), text });
  if (actor === 'steerwright') return said('feedSteerwrightSet', { text });
  return run ? text : said('feedPersonalized', { text });
}

function projectSetup({ kind, name, actor, panel }: ZwEventOf<'repo_setup'>): Said | undefined {
  const fills = { who: byWhom(actor, panel), name };
  switch (kind) {
    case 'adopt':
      return said('feedProjectLinked', fills);
    case 'clone':
      return said('feedProjectCloned', fills);
    case 'init':
      return said('feedProjectCreated', fills);
    case 'remove':
      return said('feedProjectRemoved', fills);
    default:
      return undefined;
  }
}

/** Who did it, to stand before what was done; a line from before actors were kept names nobody. */
function byWhom(actor: 'captain' | 'steerwright' | undefined, panel: string | undefined): SaidFill {
  if (actor === undefined) return '';
  if (actor === 'steerwright') return said('feedBySteerwright');
  return panel === undefined ? said('feedByCaptain') : said('feedByCaptainInPanel', { panel });
}

/** A line of a task's timeline that goes to Activity too: in its own saved words, else by what it records. */
function taskEvent({ kind, text, data }: ZwEventOf<'task_event'>): [Words | undefined, FeedTone] {
  const facts = isRecord(data) ? data : {};
  const own = saidSchema.safeParse(facts.said);
  if (own.success) return [own.data, facts.problem === undefined ? 'info' : 'warn'];
  switch (kind) {
    case 'ci':
      return checks(facts.ci);
    case 'pr_opened':
      return [opened(facts) ?? text, 'info'];
    case 'merged':
      return [text || said('feedMerged'), 'ok'];
    case 'report':
      return [reported(text ?? ''), 'ok'];
    default:
      return [text, facts.problem === undefined ? 'info' : 'warn'];
  }
}

function checks(state: unknown): [Said, FeedTone] {
  switch (state) {
    case 'green':
      return [said('feedChecksPassed'), 'ok'];
    case 'red':
      return [said('feedChecksFailed'), 'danger'];
    case 'pending':
      return [said('feedChecksRunning'), 'info'];
    case 'merged':
      return [said('feedMerged'), 'info'];
    default:
      return [said('feedChecksUpdated'), 'info'];
  }
}

function opened({ prNumber, changeLabel }: Readonly<Record<string, unknown>>): Said | undefined {
  if (typeof prNumber === 'number') return said('feedPullOpened', { change: `#${prNumber}` });
  return typeof changeLabel === 'string' ? said('feedBranchPushed', { branch: changeLabel }) : undefined;
}

function preview(text: string): string {
  return excerpt(text.replace(/\s+/g, ' ').trim(), PREVIEW_LIMIT);
}
