import type { Card } from '../../../shared/cards/card.ts';
import { crewmateCardId } from '../../../shared/cards/ids.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { ReportDeclaration } from '../../tools/crewmateToolDelegate.ts';

/** The work goes on only with the captain; the card is the one that asks them. */
export interface CaptainWait {
  readonly reason: string;
  readonly cardId?: string;
}

interface Judged {
  readonly wait?: CaptainWait;
  /** What the crewmate is told beside that it reported. */
  readonly also: readonly string[];
}

/** Judges what a report declares before anything of it is recorded. Throws the words by which the crewmate mends it. */
export function judgeDeclaration(
  taskId: string,
  { finished, wait, needsSteerwright }: ReportDeclaration,
  cards: Pick<CardService, 'snapshot' | 'stored'>,
): Judged {
  if (needsSteerwright?.trim() === '')
    throw new Error('needs_steerwright needs a reason: say what the steerwright must do now.');
  if (wait === undefined) return { also: [] };
  if (finished)
    throw new Error('A report declares the work finished or a wait on the captain, not both. Leave one out.');
  const reason = wait.reason.trim();
  if (reason === '')
    throw new Error('waiting_on_captain needs a reason: say what you wait for the captain to do.');
  const also = ['Your task waits on the captain.'];
  if (wait.cardId === undefined) return { wait: { reason }, also };
  const named = ownCard(taskId, wait.cardId.trim(), cards);
  if (named.open) return { wait: { reason, cardId: named.open }, also };
  const note = `Your card "${wait.cardId}" is already closed, so the wait names no card.`;
  return { wait: { reason }, also: [...also, note] };
}

/** The open card that the crewmate means by its own name for it or by its id; nothing when that one is closed already. */
function ownCard(
  taskId: string,
  name: string,
  cards: Pick<CardService, 'snapshot' | 'stored'>,
): { readonly open?: string } {
  const isOwn = (card: Card) => card.author === 'crewmate' && card.taskId === taskId;
  const open = cards.snapshot().filter((card) => isOwn(card) && !card.ended);
  const ids = [crewmateCardId(taskId, name), name];
  const meant = open.find(({ id }) => ids.includes(id));
  if (meant) return { open: meant.id };
  const [other] = open;
  const wasOwn = ids.some((id) => {
    const card = cards.stored(id);
    return card !== undefined && isOwn(card);
  });
  if (wasOwn && other === undefined) return {};
  const yours = other ? `Your open card is "${other.id}".` : 'You have no card open: leave card_id out.';
  throw new Error(`"${name}" is not an open card of yours. ${yours}`);
}
