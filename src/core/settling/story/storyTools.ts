import type { CrewToolPart } from '../../crew/crewCore.ts';
import { isHandedIn, isOwnChange } from '../../crew/starting/workShape.ts';
import type { MergeCardParts } from '../cards/createMergeCards.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

type Host = Pick<SettleServiceHost, 'forgeOf' | 'publishing' | 'repoOf'>;

/** The tools with which a crewmate tells, publishes and hands in its change. Work that brings none has none of them. */
export function storyTools(
  { forgeOf, publishing, repoOf }: Host,
  { walks }: Pick<MergeCardParts, 'walks'>,
): CrewToolPart {
  return (task) => {
    if (!isOwnChange(task)) return {};
    const { id } = task;
    const repo = repoOf(task);
    return {
      ...(repo &&
        forgeOf(repo) && {
          onOpenChange: (change, { alongside }) => publishing.open(id, { ...change }, alongside),
        }),
      ...(isHandedIn(task) && {
        onPrepareChange: (story, { alongside }) => publishing.preparePresentation(id, story, alongside),
        onShowMergeCard: (card, { alongside }) => walks.show(id, card, alongside),
      }),
    };
  };
}
