import { hookClass, readSpellings } from '../codeNames.ts';

export interface SettleFacts {
  /** The body without its block of facts. */
  readonly body: string;
  readonly facts: string;
  /** Where the block began. */
  readonly at: number;
}

const BLOCK_END = '</div>';
const OPENING = /<div\s[^<>]*>/gi;
const CLASSES = readSpellings(hookClass('facts'));

/** Cuts the block of facts out of a settle card's body; nothing when the body has none that ends. */
export function splitSettleFacts(body: string): SettleFacts | undefined {
  const at = [...body.matchAll(OPENING)].findLast(([tag]) => opensFacts(tag))?.index ?? -1;
  const end = at < 0 ? -1 : body.indexOf(BLOCK_END, at);
  if (end < 0) return undefined;
  const after = end + BLOCK_END.length;
  return { body: body.slice(0, at) + body.slice(after), facts: body.slice(at, after), at };
}

function opensFacts(tag: string): boolean {
  const classes = /\sclass=["']?([^"'>]*)/i.exec(tag)?.[1]?.split(/\s+/) ?? [];
  return /\sdata-facts[\s=>]/i.test(tag) && CLASSES.some((name) => classes.includes(name));
}
