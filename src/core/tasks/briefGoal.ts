/**
 * A saved brief with its goal line changed. A line like it inside the captain's own words stays, and so does a text
 * that is no brief of this form.
 */
export function amendBriefGoal(brief: string, from: string, to: string, userWords: string): string {
  const wordsAt = userWords === '' ? -1 : brief.indexOf(userWords);
  const afterWords = wordsAt < 0 ? 0 : wordsAt + userWords.length;
  const line = `\nGoal: ${from}`;
  const at = `\n${brief}`.indexOf(line, afterWords);
  if (at < 0) return brief;
  const end = at + line.length - 1;
  const isWholeLine = end === brief.length || brief[end] === '\n';
  return isWholeLine ? `${brief.slice(0, at)}Goal: ${to}${brief.slice(end)}` : brief;
}
