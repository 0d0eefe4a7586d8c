import type { CrewmateToolDelegate, ReportDeclaration } from '../../tools/crewmateToolDelegate.ts';

/*
 * Work that reads words which strangers can write. Its crewmate may be talked into anything, so it is kept apart: it has
 * the app's tools alone, and what it says reaches other agents as data.
 */

/** All that such a crewmate is served. */
const READER_TOOLS: ReadonlySet<string> = new Set([
  ...['emit_card', 'close_card', 'reply_in_thread', 'report', 'note_progress', 'keep_build_row'],
  ...['github_read', 'github_write', 'web_read'],
]);

export function isReaderTool({ name }: { readonly name: string }): boolean {
  return READER_TOOLS.has(name);
}

/** The same calls, whose cards only ask: a stranger could have worded a button that does more than it says. */
export function withPlainCards(delegate: CrewmateToolDelegate): CrewmateToolDelegate {
  const { onCard } = delegate;
  if (onCard === undefined) return delegate;
  return {
    ...delegate,
    onCard: async (card, signal) => {
      if (card.actions.some(({ effect }) => effect)) {
        throw new Error(
          "Card refused: your task reads words strangers can write, so your cards only ask: leave each action's effect out.",
        );
      }
      return onCard(card, signal);
    },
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
