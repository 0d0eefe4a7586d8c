import type { CaptainAllowance } from '../records/taskDelivery.ts';

/** A yes of the captain's, with the task that it was given on. */
export interface StandingAllowance extends CaptainAllowance {
  readonly from: { readonly id: string; readonly key: string; readonly title: string };
}

/** A click on a card as words of the captain's. */
export function choiceWords(label: string, title: string): string {
  return `${label}, on the card "${title}"`;
}

/** What a crewmate needn't ask for again. */
export function alreadyAllowedWords(allowances: readonly StandingAllowance[]): string | undefined {
  if (allowances.length === 0) return undefined;
  return [
    'Already allowed. The user said yes to this before, and it holds for this task: do not ask again. Each yes covers what it says and nothing more; where a call takes an allowance, name the card.',
    ...allowances.map(({ words, covers, card, from }) => {
      const place = `${card === undefined ? '' : `card ${card}, `}given on ${from.key} "${from.title}"`;
      return `- ${words}: covers ${covers} (${place})`;
    }),
  ].join('\n');
}

/** What a crewmate hears that may have read the yes. */
export function allowanceTakenBackWords({
  words,
  covers,
}: Pick<CaptainAllowance, 'words' | 'covers'>): string {
  return `The captain took back a yes: ${words}. It covered ${covers}: ask again before you use that.`;
}
