import { redactCredentials } from './secretWords.ts';

/** How a crewmate's instructions begin. Whoever takes them out of shown texts knows them by it. */
export const CREWMATE_OPENING =
  'You are a crewmate: a background worker aboard Ambrovex, working for the steerwright.';
/** The same of the steerwright's. */
export const STEERWRIGHT_OPENING =
  "You are the steerwright aboard Ambrovex, the user's calm desktop second-in-command.";

/** Conversations from before the app had its present name carry the last two. */
const OPENINGS = [
  STEERWRIGHT_OPENING,
  CREWMATE_OPENING,
  "You are Steerwright 3000, the user's calm desktop second-in-command.",
  'You are a crewmate: a background worker aboard Steerwright 3000.',
] as const;

/** Stands for the whole of an agent's instructions. */
export const REDACTED_INSTRUCTIONS = '[system prompt redacted]';

/**
 * What an agent said, read or was told, as a person may see it and the record may keep it: without instructions, keys,
 * tokens and passwords. Ids of commits stay, and so does what was redacted before.
 */
export function redactObserveText(text: string): string {
  const opening = text.trimStart();
  return OPENINGS.some((known) => opening.startsWith(known))
    ? REDACTED_INSTRUCTIONS
    : redactCredentials(text);
}
