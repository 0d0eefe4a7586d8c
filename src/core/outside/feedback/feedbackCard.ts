import { FEEDBACK_CARD } from '../../../shared/cards/ids.ts';
import { escapeCardText } from '../../../shared/cards/text.ts';
import { hookClass } from '../../../shared/codeNames.ts';
import { englishOf, type Said, said, saidMark } from '../../../shared/i18n/said.ts';
import type { ClickOwner } from '../../cards/cardClick.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import { inputLines } from '../approvalCard.ts';
import type { HeldOf } from '../heldCalls.ts';

/** Shows the captain a piece of feedback exactly as it would leave. */
export function feedbackCard(
  taskId: string,
  ask: HeldOf<'feedback'>,
  { submit, notNow }: { readonly submit: ClickOwner; readonly notNow: ClickOwner },
): HostCard {
  return {
    id: FEEDBACK_CARD + ask.id,
    taskId,
    answeredBy: 'crewmate',
    title: kindOf(ask),
    meta: englishOf(said('feedbackCardMeta')),
    body:
      saidMark(said('feedbackCardWords'), 'p') +
      `<p class="${hookClass('muted')}">${escapeCardText(ask.place)} · ${escapeCardText(ask.path.replace(/^\/repos\//, ''))}</p>` +
      inputLines(ask.input),
    actions: [
      { id: 'submit', label: said('feedbackSubmit'), default: true, press: submit },
      { id: 'not-now', label: said('outsideNotNow'), declines: true, press: notNow },
    ],
  };
}

function kindOf({ what, issue = 0 }: HeldOf<'feedback'>): Said {
  if (what === 'comment') return said('feedbackComment', { number: String(issue) });
  return said(what === 'idea' ? 'feedbackIdea' : 'feedbackProblem');
}
