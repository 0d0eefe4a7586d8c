import { cutText } from '../../../shared/common/cutText.ts';
import type { SeenNode } from './seenPage.ts';

const FULL_TEXT_MAX = 20_000;

/** The whole text of one element. */
export interface Passage {
  readonly text: string;
  /** How many characters more it has than can be read. */
  readonly omitted: number;
  /** Its tooltip. */
  readonly title: string | undefined;
}

/** Nothing for a field whose value isn't the crewmate's to read. */
export function passageOf({ name, value, isWithheld, properties }: SeenNode): Passage | undefined {
  if (isWithheld) return;
  const whole = value || name;
  const text = cutText(whole, FULL_TEXT_MAX);
  const { title } = properties;
  return {
    ...{ text, omitted: whole.length - text.length },
    title: title === undefined || title === '' ? undefined : String(title),
  };
}
