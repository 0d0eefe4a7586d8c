import { givenFields } from '../../../shared/common/givenFields.ts';
import type { CrewmateToolDelegate, ReportDeclaration } from '../../tools/crewmateToolDelegate.ts';

type OnCard = NonNullable<CrewmateToolDelegate['onCard']>;

/*
 * Work that reads words which strangers can write. Its crewmate may be talked into anything, so it is kept apart: it has
 * the app's tools alone, and what it says reaches other agents as data.
 */

/** All that such a crewmate is served. Its cards only ask: a stranger could have worded a button that does more than it says. */
export function readersCallbacks(served: CrewmateToolDelegate): CrewmateToolDelegate {
  const { taskId, workingCopy, picturesDir, mediaProbe, cardBodiesDir, keepsValidation } = served;
  const { onCard, onCardRefused, onCloseCard, onReply, onReport, onProgress, onBuildRow } = served;
  const { onGithubRead, onGithubWrite, onWebRead, onIntegrations, onIntegrationCall } = served;
  return givenFields({
    ...{ taskId, workingCopy, picturesDir, mediaProbe, cardBodiesDir, keepsValidation },
    ...{ onCardRefused, onCloseCard, onReply, onReport, onProgress, onBuildRow },
    ...{ onGithubRead, onGithubWrite, onWebRead, onIntegrations, onIntegrationCall },
    onCard: onCard && plainCards(onCard),
  });
}

function plainCards(onCard: OnCard): OnCard {
  return async (card, call) => {
    if (card.actions.some(({ effect }) => effect)) {
      throw new Error(
        "Card refused: your task reads words strangers can write, so your cards only ask: leave each action's effect out.",
      );
    }
    return onCard(card, call);
  };
}

/** Why a report can't declare this: other agents and the app act on such fields without reading them as data. */
export function readerReportRefusal(declared: ReportDeclaration): string | undefined {
  const { result, validation, recoveryWays, workWait, responses } = declared;
  const isTyped = [result, validation, recoveryWays, workWait, responses].some(
    (field) => field !== undefined,
  );
  return isTyped
    ? 'Report refused: your task reads words strangers can write, so it reports in words alone. Leave the typed fields out.'
    : undefined;
}
