import {
  bodyHeadings,
  COMPLETION_CARD_HEADINGS,
  languageCompletionHeadings,
  TIERED_STORY_HEADINGS,
} from '../../shared/cardMarkup/headings.ts';
import { tradeoffProblem } from '../../shared/cardMarkup/tradeoff.ts';
import { mergeEffectOf, settleEffectOf } from '../../shared/cards/actions.ts';
import { ANYTHING_ELSE_ANSWER } from '../../shared/cards/answers.ts';
import { hasHook, hookAttribute, hookValue } from '../../shared/codeNames.ts';
import { attributeOf, contentOf, elementsIn, type HtmlNode, parseHtml } from '../../shared/common/html.ts';
import { appPartProblem } from '../../shared/plugins/appParts.ts';
import { dataBlocksIn, mapPartProblem } from './cardData.ts';
import { figureTextProblem } from './cardFigures.ts';
import type { EmittedCardInput } from './crewmateToolDelegate.ts';

/*
 * What an agent's card must hold to before anybody sees it. Each check answers the first refusal that it finds, in words
 * that name the way out, or nothing. What a card says is its author's alone.
 */

export const ESCAPED_BODY_REFUSAL =
  "the body's markup arrived escaped, so the captain would read its tags: send it again with real tags, such as <p>.";

export const ANYTHING_ELSE_TAKEN_WORDS = `"${ANYTHING_ELSE_ANSWER}" is the name of the card's own field, whose words ride every click under it: give your control another name.`;

type LintedCard = Pick<EmittedCardInput, 'body' | 'actions' | 'presentationRevision'>;

/** What the steerwright's home knows of tasks. Where it can't tell, the ids are trusted. */
export interface CardLintContext {
  /** By id or key. */
  readonly taskExists?: (reference: string) => boolean;
  readonly taskClosed?: (taskId: string) => boolean;
}

/**
 * With `tieredStory`, the card shows a saved story that the app has checked. One that only names the story has no body
 * yet to be held to an outline.
 */
export function lintCrewmateCard(
  card: LintedCard,
  { tieredStory = false }: { readonly tieredStory?: boolean } = {},
): string | undefined {
  const body = parseHtml(card.body);
  const namesStory = card.presentationRevision !== undefined && card.body === '';
  return (
    escapedProblem(body) ??
    figureTextProblem(body) ??
    shapeProblem(card, body) ??
    (card.actions.some(mergeEffectOf) && !namesStory ? completionProblem(body, tieredStory) : undefined)
  );
}

export function lintSteerwrightCard(
  card: LintedCard & Pick<EmittedCardInput, 'taskId' | 'relatedTaskIds'>,
  { taskExists = () => true, taskClosed = () => false }: CardLintContext = {},
): string | undefined {
  const { taskId, relatedTaskIds = [], actions } = card;
  if (taskId === undefined && actions.some((action) => settleEffectOf(action) ?? mergeEffectOf(action))) {
    return 'a card whose action settles work must pass task_id, the task that it settles.';
  }
  const reviewed = actions.find((action) => mergeEffectOf(action)?.review !== undefined);
  if (reviewed) {
    return `the action "${reviewed.id}" merges a change that a crewmate reviewed, which only that crewmate's own card can: have it show the card.`;
  }
  if (taskId !== undefined && !taskExists(taskId)) {
    return `unknown task_id "${taskId}": read the task's id or key again, or leave task_id out.`;
  }
  const unknown = relatedTaskIds.find((reference) => !taskExists(reference));
  if (unknown !== undefined) return `unknown related task "${unknown}": name tasks by their ids or keys.`;
  if (taskId !== undefined && actions.length > 0 && taskClosed(taskId))
    return closedTaskChoiceRefusal(taskId);
  const body = parseHtml(card.body);
  return shapeProblem(card, body) ?? figureTextProblem(body) ?? ownFileProblem(body);
}

/** Only crewmates have a working copy whose files their cards may show. */
function ownFileProblem(body: readonly HtmlNode[]): string | undefined {
  const [block] = dataBlocksIn(body);
  return (
    block &&
    `your cards keep no files, and a block names "${attributeOf(block, 'src')}": write its JSON into the block itself.`
  );
}

/** Its click would be refused, so the choice is offered where it can be taken. */
export function closedTaskChoiceRefusal(taskId: string): string {
  return `Task ${taskId} is closed, so nothing can be chosen for it. File the next step with create_task, with basis ${taskId}, or show the card without task_id and name its basis ${taskId} in the body.`;
}

function shapeProblem({ actions }: LintedCard, body: readonly HtmlNode[]): string | undefined {
  return (
    escapedProblem(body) ??
    (actions.length === 0 ? undefined : (defaultProblem(actions) ?? ownFieldProblem(body))) ??
    tradeoffProblem(body) ??
    appPartProblem(body) ??
    mapPartProblem(body)
  );
}

/** Tags that stand in words beside real markup show code, and are meant. */
function escapedProblem(body: readonly HtmlNode[]): string | undefined {
  if (elementsIn(body).length > 0) return undefined;
  return /<\/?[a-z][^<>]*>/i.test(body.map(contentOf).join('')) ? ESCAPED_BODY_REFUSAL : undefined;
}

function defaultProblem(actions: LintedCard['actions']): string | undefined {
  const marked = actions.filter((action) => action.default).map(({ id }) => id);
  if (marked.length === 1) return undefined;
  return marked.length === 0
    ? 'a decision marks the step you would take: set default true on exactly one action.'
    : `a decision has exactly one default, and this one marks ${marked.length} (${marked.join(', ')}): keep the step you would take.`;
}

const FIELDS: ReadonlySet<string> = new Set(['input', 'textarea', 'select', 'button', 'output']);
const STAGES_OWN_FIELD = new RegExp(`\\bstage\\s*\\(\\s*(["'\`])${ANYTHING_ELSE_ANSWER}\\1`);

function ownFieldProblem(body: readonly HtmlNode[]): string | undefined {
  const elements = elementsIn(body);
  const isTaken =
    elements.some((each) => FIELDS.has(each.tagName) && attributeOf(each, 'name') === ANYTHING_ELSE_ANSWER) ||
    (elements.some(({ attrs }) => hasHook(attrs, 'preview')) &&
      elements.some((each) => each.tagName === 'script' && STAGES_OWN_FIELD.test(contentOf(each))));
  return isTaken ? ANYTHING_ELSE_TAKEN_WORDS : undefined;
}

/** A card that offers finished work for its merge tells its story in one outline, and shows it. */
function completionProblem(body: readonly HtmlNode[], tieredStory: boolean): string | undefined {
  const outline = tieredStory ? TIERED_STORY_HEADINGS : COMPLETION_CARD_HEADINGS;
  const translated = tieredStory ? [] : languageCompletionHeadings();
  const headings = bodyHeadings(body).map((heading) => heading.toLowerCase());
  let from = 0;
  for (const [place, heading] of outline.entries()) {
    const accepted = [heading, translated[place] ?? heading].map((each) => each.toLowerCase());
    const at = headings.findIndex((each, index) => index >= from && accepted.includes(each));
    if (at < 0) {
      const order = outline.map((each) => `"${each}"`).join(', ');
      return `the body has no "${heading}" heading in its place: a card that offers a merge is written under the headings ${order}, in this order, and more may follow.`;
    }
    from = at + 1;
  }
  const elements = elementsIn(body);
  const saysWhyNone = elements.some(
    (each) =>
      `${hookValue(each.attrs, 'no-picture') ?? ''}${contentOf(each)}`.trim() !== '' &&
      hasHook(each.attrs, 'no-picture'),
  );
  if (saysWhyNone || elements.some(({ tagName }) => tagName === 'img')) return undefined;
  return `the card shows no picture of the change: add one, or say why there is none in an element with ${hookAttribute('no-picture')}, which may be hidden.`;
}
