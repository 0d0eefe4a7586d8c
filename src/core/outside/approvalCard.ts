import { INTEGRATION_CARD, READER_CARD } from '../../shared/cards/ids.ts';
import { escapeCardText } from '../../shared/cards/text.ts';
import { hookAttribute, hookClass } from '../../shared/codeNames.ts';
import { englishOf, type PlainMessageName, type Said, said, saidMark } from '../../shared/i18n/said.ts';
import { fencedAnswer, fencedSpans } from '../../shared/outsideWords.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { CardClick, ClickOwner } from '../cards/cardClick.ts';
import type { HostCard, HostCardAction } from '../cards/hostCard.ts';
import type { IntegrationApprovalChoice, IntegrationAsk } from '../integrations/integrationAsk.ts';
import type { HeldCall } from './heldCalls.ts';

/** The question by which an ask's row is answered. */
export function allowFieldOf(askId: string): string {
  return `ask-${askId}`;
}

const APPROVALS = { once: 'outsideOnce', deny: 'outsideNotNow' } as const;
const INTEGRATION_CHOICES = { once: 'outsideOnce', always: 'outsideAlways', deny: 'outsideNotNow' } as const;
const BUILD_ROW_CHOICES = {
  start: 'outsideBuildNow',
  later: 'outsideBuildLater',
  deny: 'outsideBuildNone',
} as const;
export type AskChoice = keyof typeof APPROVALS | IntegrationApprovalChoice | keyof typeof BUILD_ROW_CHOICES;

export function isChoiceFor(
  { kind }: Pick<HeldCall, 'kind'>,
  choice: string | undefined,
): choice is AskChoice {
  return choice !== undefined && Object.hasOwn(choicesOf(kind), choice);
}

function choicesOf(kind: HeldCall['kind']): Readonly<Partial<Record<AskChoice, PlainMessageName>>> {
  if (kind === 'build') return BUILD_ROW_CHOICES;
  return kind === 'integration' ? INTEGRATION_CHOICES : APPROVALS;
}

type Asked = Pick<HeldCall, 'id' | 'kind'>;

/** The choices that the captain made in the rows of a card. */
export function chosenOn({ sent }: CardClick, asks: readonly Asked[]): ReadonlyMap<string, AskChoice> {
  const choices = new Map<string, AskChoice>();
  for (const ask of asks) {
    const [choice] = sent.answers.find(({ name }) => name === allowFieldOf(ask.id))?.values ?? [];
    if (isChoiceFor(ask, choice)) choices.set(ask.id, choice);
  }
  return choices;
}

/** A choice as the integrations take it. */
export function integrationChoiceOf(choice: AskChoice | undefined): IntegrationApprovalChoice {
  return choice === 'always' || choice === 'once' ? choice : 'deny';
}

/** The asks that had a row on the card when it was pressed: a newer one was not declined. */
export function shownOn<Ask extends Pick<HeldCall, 'id'>>(
  { card }: CardClick,
  asks: readonly Ask[],
): readonly Ask[] {
  return asks.filter(({ id }) => card.body.includes(allowFieldOf(id)));
}

/** Choices are for the app alone, and what the captain wrote with them is for whoever asked. */
export function carriesWords({ sent: { answers, notes, images, files } }: CardClick): boolean {
  const isWritten = answers.some(({ written = '' }) => written !== '');
  return isWritten || [notes, images, files].some(({ length }) => length > 0);
}

export interface ApprovalPresses {
  readonly send: ClickOwner;
  readonly nothingNow: ClickOwner;
}

/** Asks the captain for each call that a reader of strangers' words wants to make. None has a choice made for it. */
export function readerApprovalCard(
  task: Pick<TaskRecord, 'id' | 'title'>,
  asks: readonly HeldCall[],
  presses: ApprovalPresses,
): HostCard {
  return {
    id: READER_CARD + task.id,
    taskId: task.id,
    answeredBy: 'crewmate',
    title: titleOf(asks),
    meta: englishOf(said('outsideCardMeta')),
    body:
      saidMark(said('outsideCardWords', { title: task.title }), 'p') +
      asks.map((ask) => row(ask, what(ask, 'outsideWhyCrewmate'), runsOnceOnly(ask))).join(''),
    actions: rowPresses(presses),
  };
}

/** Whoever wants an integration called, as their card names them. */
export type IntegrationAsker =
  | { readonly kind: 'task'; readonly task: Pick<TaskRecord, 'id' | 'title'> }
  | { readonly kind: 'steerwright' }
  | { readonly kind: 'panel'; readonly title: string };

export interface IntegrationPresses extends ApprovalPresses {
  /** One call alone has a button for each choice. */
  readonly choose: (askId: string, choice: IntegrationApprovalChoice) => ClickOwner;
}

/** Asks the captain for the integrations' calls of one asker. */
export function integrationApprovalCard(
  id: string,
  asker: IntegrationAsker,
  asks: readonly IntegrationAsk[],
  presses: IntegrationPresses,
): HostCard {
  const [ask, ...others] = asks;
  const isOne = ask !== undefined && others.length === 0;
  const why = asker.kind === 'steerwright' ? 'outsideWhySteerwright' : 'outsideWhyCrewmate';
  return {
    id,
    ...(asker.kind === 'task' && { taskId: asker.task.id, answeredBy: 'crewmate' }),
    title: isOne
      ? said('outsideAllowCall', { call: ask.action, place: ask.place })
      : said('outsideAllowCalls'),
    meta: englishOf(said('outsideCardMeta')),
    body:
      saidMark(askerWords(asker), 'p') +
      (isOne
        ? integrationWhat(ask, why)
        : asks.map((one) => row({ ...one, kind: 'integration' }, namedCall(one, why))).join('')),
    actions: isOne ? choicePresses(ask, presses) : rowPresses(presses),
  };
}

export function integrationCardId(asker: string): string {
  return INTEGRATION_CARD + asker;
}

function askerWords(asker: IntegrationAsker): Said {
  if (asker.kind === 'steerwright') return said('outsideSteerwrightAsks');
  return asker.kind === 'task'
    ? said('outsideTaskAsks', { title: asker.task.title })
    : said('outsidePanelAsks', { title: asker.title });
}

/** The ids hold the ask's own, so that a press on a card that has changed since chooses nothing of another call. */
function choicePresses({ id }: IntegrationAsk, { choose }: IntegrationPresses): readonly HostCardAction[] {
  return [
    { id: `once-${id}`, label: said('outsideOnce'), default: true, press: choose(id, 'once') },
    { id: `always-${id}`, label: said('outsideAlways'), press: choose(id, 'always') },
    { id: `deny-${id}`, label: said('outsideNotNow'), declines: true, press: choose(id, 'deny') },
  ];
}

function rowPresses({ send, nothingNow }: ApprovalPresses): readonly HostCardAction[] {
  return [
    { id: 'send', label: said('outsideSendChoices'), default: true, press: send },
    { id: 'nothing-now', label: said('outsideNothingNow'), declines: true, press: nothingNow },
  ];
}

function titleOf(asks: readonly HeldCall[]): Said {
  const [kind, ...otherKinds] = new Set(asks.map((ask) => ask.kind));
  const [place = '', ...otherPlaces] = new Set(asks.map((ask) => ask.place));
  if (otherKinds.length > 0) return said('outsideAllowSeveral');
  if (kind === 'web') return said('outsideOpenPages');
  if (kind === 'build') return said('outsideBuildRows');
  if (kind === 'integration') return said('outsideAllowCalls');
  return otherPlaces.length > 0 ? said('outsideAllowSeveral') : said('outsideAllowWrites', { place });
}

/** Whatever the captain always allows, such a call of a reader of strangers' words asks again. */
function runsOnceOnly(ask: HeldCall): boolean {
  return ask.kind === 'integration' && (ask.effect !== 'reads' || ask.claimed === true);
}

function row({ id, kind }: Pick<HeldCall, 'id' | 'kind'>, call: string, isOnceOnly = false): string {
  const name = allowFieldOf(id);
  const choices = Object.entries(choicesOf(kind))
    .filter(([value]) => !(isOnceOnly && value === 'always'))
    .map(
      ([value, label]) =>
        `<label><input type="radio" name="${name}" value="${value}"> ${saidMark(said(label))}</label>`,
    );
  return `<hr>${call}<fieldset><legend>${saidMark(said('outsideChoose'))}</legend>${choices.join('')}</fieldset>`;
}

/** What a button of a crewmate's card would send, as the app knows it: the card's own words may not say it, or not all. */
export function buttonSends(label: string, ask: HeldCall): string {
  return `<hr>${saidMark(said('outsideButtonSends', { label }), 'p')}${what(ask, 'outsideWhyCrewmate')}`;
}

function what(ask: HeldCall, why: PlainMessageName): string {
  if (ask.kind === 'integration') return namedCall(ask, why);
  const place = muted(escapeCardText(ask.place));
  if (ask.kind === 'web') return mono(ask.url);
  if (ask.kind === 'build') {
    const link = `<a href="${escapeCardText(ask.issueUrl)}">#${ask.issue}</a>`;
    return `<h3>${escapeCardText(ask.title)}</h3><p>${escapeCardText(ask.goal)}</p>${muted(`${link} · ${escapeCardText(ask.why)}`)}`;
  }
  const file = ask.kind === 'write' ? ask.file : undefined;
  const call = [ask.call, ...(file === undefined ? [] : [file])].map(mono).join('') + place;
  return ask.input === undefined ? call : call + inputLines(ask.input);
}

function namedCall(ask: IntegrationAsk, why: PlainMessageName): string {
  return mono(ask.action) + muted(escapeCardText(ask.place)) + integrationWhat(ask, why);
}

/** What a call does and sends, beside a title that names it. */
function integrationWhat(ask: IntegrationAsk, why: PlainMessageName): string {
  const { id, at, panel, kept, place, effect, claimed, reason, confirming, input, page } = ask;
  const does =
    effect === 'changes'
      ? said('outsideChanges')
      : claimed
        ? said('outsideReadsClaimed', { place })
        : said('outsideReads');
  return [
    page === undefined
      ? ''
      : `<p><a href="${escapeCardText(page)}">${saidMark(said('outsideSeeAbout'))}</a></p>`,
    saidMark(does, 'p'),
    reason === undefined
      ? ''
      : `${saidMark(said(why), 'p')}<blockquote>${escapeCardText(reason)}</blockquote>`,
    confirming === undefined
      ? ''
      : `${saidMark(said('outsideConfirms', { place }), 'p')}<blockquote>${besideMarks(confirming.question, escapeCardText)}</blockquote>`,
    panel === undefined || kept === undefined
      ? inputLines(input)
      : besideMarks(fencedAnswer(kept.label, `${id.slice(-12)}0000`, at, input), inputLines),
  ].join('');
}

/** Words from outside as a person reads them. Their marks stand hidden beside them, so that the app finds them again. */
function besideMarks(text: string, drawn: (words: string) => string): string {
  const [span] = fencedSpans(text);
  if (!span?.closed) return drawn(text);
  const opening = text.slice(span.start, text.indexOf('\n', span.start));
  const closing = text.slice(text.lastIndexOf('\n', span.end) + 1, span.end);
  return `<!--\n${opening}\n-->${drawn(span.words)}<!--\n${closing}\n-->`;
}

function mono(text: string): string {
  return `<p class="${hookClass('mono')}">${escapeCardText(text)}</p>`;
}

function muted(markup: string): string {
  return `<p class="${hookClass('muted')}">${markup}</p>`;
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
