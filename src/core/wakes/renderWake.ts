import type { ServedOrigin } from '../../shared/records/servedOrigin.ts';
import { OPERATIONAL } from './kindWords.ts';
import type { PlainWords, SavedFacts, SavedWake } from './wake.ts';
import { WAKE_WORDS, type WakeKind } from './wakeWords.ts';

/** Opens a turn that serves rows again because the app stopped in the middle of the turn before. */
export const RESTART_REPLAY_NOTE =
  'The app restarted while a turn was reading what follows. Check what that turn already did before you act on it again.';

/** One row as a turn serves it. */
export interface ServedRow {
  readonly kind: 'user' | 'wake';
  readonly origin: ServedOrigin;
  readonly body: string;
}

/** The words that a model is served for a wake or a row. A wake that this version can't word is served as its facts. */
export function renderWake(wake: SavedWake | PlainWords): string {
  if (wake.facts === undefined) return wake.text;
  return wake.text ?? wordsOf(wake) ?? factsAsData(wake.facts);
}

/** A lane's rows as the steerwright's turn serves them. Only what the captain said or chose counts as the user's. */
export function drainWakes(
  rows: readonly ((SavedWake | PlainWords) & { readonly origin: ServedOrigin })[],
): readonly ServedRow[] {
  return rows.map((row) => ({
    kind: row.origin === 'captain' ? 'user' : 'wake',
    origin: row.origin,
    body: renderWake(row),
  }));
}

/** The words of a crewmate's turn that serves these rows. */
export function laneTurnText(
  rows: readonly ((SavedWake | PlainWords) & { readonly cuts: number })[],
): string {
  const note = rows.some(({ cuts }) => cuts > 0) ? [RESTART_REPLAY_NOTE] : [];
  return [...note, ...rows.map(renderWake)].join('\n\n');
}

/** The words of these rows as a notice quotes them. */
export function laneText(rows: readonly (SavedWake | PlainWords)[]): string {
  return rows.map(renderWake).join(' ');
}

function wordsOf(wake: SavedWake): string | undefined {
  const { kind } = wake.facts;
  if (!isKnown(kind)) return undefined;
  try {
    const words = WAKE_WORDS[kind].words(wake);
    return words && withWays(words, wake);
  } catch (error) {
    console.error(`[wakes] a "${kind}" wake could not be worded:`, error);
    return undefined;
  }
}

function isKnown(kind: string): kind is WakeKind {
  return Object.hasOwn(WAKE_WORDS, kind);
}

/** The words with the ways on that the wake offers, as data of which a tool call can be made. */
function withWays(words: string, { facts: { held }, ways = [] }: SavedWake): string {
  return ways.length === 0 ? words : `${words}\n${asData({ held, ways })}`;
}

function factsAsData(facts: SavedFacts): string {
  return `${OPERATIONAL} a wake this version cannot word:\n${asData({ facts })}`;
}

function asData(value: object): string {
  return `\`\`\`json\n${JSON.stringify(value, null, 2)}\n\`\`\``;
}
