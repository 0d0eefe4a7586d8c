import { READER_CARD } from '../../shared/cards/ids.ts';
import { escapeCardText } from '../../shared/cards/text.ts';
import { hookAttribute, hookClass } from '../../shared/codeNames.ts';
import { englishOf, type Said, said, saidMark } from '../../shared/i18n/said.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { ClickOwner } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { HeldCall } from './heldCalls.ts';

/** The question by which an ask's row is answered. */
export function allowFieldOf(askId: string): string {
  return `ask-${askId}`;
}

const APPROVALS = { once: 'outsideOnce', deny: 'outsideNotNow' } as const;
const BUILD_ROW_CHOICES = {
  start: 'outsideBuildNow',
  later: 'outsideBuildLater',
  deny: 'outsideBuildNone',
} as const;
export type AskChoice = keyof typeof APPROVALS | keyof typeof BUILD_ROW_CHOICES;

export function isChoiceFor({ kind }: HeldCall, choice: string | undefined): choice is AskChoice {
  return choice !== undefined && Object.hasOwn(kind === 'build' ? BUILD_ROW_CHOICES : APPROVALS, choice);
}

export interface ApprovalPresses {
  readonly send: ClickOwner;
  readonly nothingNow: ClickOwner;
}

/** Asks the captain for each call that a reader of strangers' words wants to make. None has a choice made for it. */
export function readerApprovalCard(
  task: Pick<TaskRecord, 'id' | 'title'>,
  asks: readonly HeldCall[],
  { send, nothingNow }: ApprovalPresses,
): HostCard {
  return {
    id: READER_CARD + task.id,
    taskId: task.id,
    answeredBy: 'crewmate',
    title: titleOf(asks),
    meta: englishOf(said('outsideCardMeta')),
    body: saidMark(said('outsideCardWords', { title: task.title }), 'p') + asks.map(row).join(''),
    actions: [
      { id: 'send', label: said('outsideSendChoices'), default: true, press: send },
      { id: 'nothing-now', label: said('outsideNothingNow'), declines: true, press: nothingNow },
    ],
  };
}

function titleOf(asks: readonly HeldCall[]): Said {
  const [kind, ...otherKinds] = new Set(asks.map((ask) => ask.kind));
  const [place = '', ...otherPlaces] = new Set(asks.map((ask) => ask.place));
  if (otherKinds.length > 0) return said('outsideAllowSeveral');
  if (kind === 'web') return said('outsideOpenPages');
  if (kind === 'build') return said('outsideBuildRows');
  return otherPlaces.length > 0 ? said('outsideAllowSeveral') : said('outsideAllowWrites', { place });
}

function row(ask: HeldCall): string {
  const name = allowFieldOf(ask.id);
  const choices = Object.entries(ask.kind === 'build' ? BUILD_ROW_CHOICES : APPROVALS).map(
    ([value, label]) =>
      `<label><input type="radio" name="${name}" value="${value}"> ${saidMark(said(label))}</label>`,
  );
  return `<hr>${what(ask)}<fieldset><legend>${saidMark(said('outsideChoose'))}</legend>${choices.join('')}</fieldset>`;
}

/** What a button of a crewmate's card would send, as the app knows it: the card's own words may not say it, or not all. */
export function buttonSends(label: string, ask: HeldCall): string {
  return `<hr>${saidMark(said('outsideButtonSends', { label }), 'p')}${what(ask)}`;
}

function what(ask: HeldCall): string {
  const muted = `<p class="${hookClass('muted')}">${escapeCardText(ask.place)}</p>`;
  if (ask.kind === 'web') return `<p class="${hookClass('mono')}">${escapeCardText(ask.url)}</p>`;
  if (ask.kind === 'build') {
    const link = `<a href="${escapeCardText(ask.issueUrl)}">#${ask.issue}</a>`;
    return `<h3>${escapeCardText(ask.title)}</h3><p>${escapeCardText(ask.goal)}</p><p class="${hookClass('muted')}">${link} · ${escapeCardText(ask.why)}</p>`;
  }
  const file = ask.kind === 'write' ? ask.file : undefined;
  const lines = [ask.call, ...(file === undefined ? [] : [file])];
  const call =
    lines.map((line) => `<p class="${hookClass('mono')}">${escapeCardText(line)}</p>`).join('') + muted;
  return ask.input === undefined ? call : call + inputLines(ask.input);
}

/** What a call would send, each field on a line of its own. */
export function inputLines(input: string): string {
  const marks = `class="${INPUT_CLASS}" ${hookAttribute('call-body')}`;
  const whole = (text: string) => `<pre ${marks}>${escapeCardText(text)}</pre>`;
  let value: unknown;
  try {
    value = JSON.parse(input);
  } catch {
    return whole(input);
  }
  const fields =
    typeof value === 'object' && value !== null && !Array.isArray(value) ? Object.entries(value) : [];
  if (fields.length === 0) return whole(JSON.stringify(value));
  const lines = fields.map(([name, given]) => {
    const text = typeof given === 'string' ? given : JSON.stringify(given);
    return `<dt class="${hookClass('muted')}">${escapeCardText(name)}</dt><dd>${escapeCardText(text)}</dd>`;
  });
  return `<dl ${marks}>${lines.join('')}</dl>`;
}

const INPUT_CLASS = hookClass('ask-input');
