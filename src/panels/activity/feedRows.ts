import type { ReadResult } from '@ambrovex/contracts';

type Feed = ReadResult<'feed.recent'>;
export type PanelFeedLine = Feed[number];

export interface NamedTask {
  readonly id: string;
  readonly key: string;
}

type Tone = PanelFeedLine['kind'];
const TONES: readonly string[] = ['info', 'ok', 'warn', 'danger'] satisfies readonly Tone[];

export function feedKeyOf({ at, kind, taskKey = '', text }: PanelFeedLine): string {
  return [at, kind, taskKey, text].join('|');
}

/** A key for each line; of lines that say the same at the same moment, the later ones are counted. */
export function feedKeysOf(lines: readonly PanelFeedLine[]): readonly string[] {
  const seen = new Map<string, number>();
  return lines.map((line) => {
    const key = feedKeyOf(line);
    const before = seen.get(key) ?? 0;
    seen.set(key, before + 1);
    return before === 0 ? key : `${key}|${before}`;
  });
}

/** How many of the painted lines a push pushed out at the top. One that was only worded anew is still there. */
export function leadingDrop(painted: readonly PanelFeedLine[], pushed: readonly PanelFeedLine[]): number {
  const was = painted.map(feedKeyOf);
  const now = pushed.map(feedKeyOf);
  const slid = was.findIndex((_, drop) => was.slice(drop).every((key, place) => key === now[place]));
  if (slid >= 0) return slid;
  const first = was.findIndex((key) => now.includes(key));
  return first < 0 ? was.length : Math.max(0, first - now.indexOf(was[first] ?? ''));
}

/** The key of the task that something in the window points at. */
export function focusedKeyOf(tasks: readonly NamedTask[], litTaskId: string | null): string | undefined {
  return litTaskId === null ? undefined : tasks.find(({ id }) => id === litTaskId)?.key;
}

/** The lines that belong to that task. */
export function linesInFocus(
  lines: readonly PanelFeedLine[],
  focusedKey: string | undefined,
): ReadonlySet<PanelFeedLine> {
  return new Set(focusedKey === undefined ? [] : lines.filter(({ taskKey }) => taskKey === focusedKey));
}

/** The tone that a line is drawn with; a quiet one for a kind from another version. */
export function semanticKind(kind: string): Tone | 'neutral' {
  return isTone(kind) ? kind : 'neutral';
}

function isTone(kind: string): kind is Tone {
  return TONES.includes(kind);
}
