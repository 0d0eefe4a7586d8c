const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };

/**
 * Text as it reads where Markdown is drawn: nothing of it makes markup, a heading or a list, and no line of it is a
 * command to the host, as a line that begins with a slash is on GitLab.
 */
export function escapeMarkdown(text: string): string {
  return text
    .replace(/[&<>]/g, (character) => ENTITIES[character] ?? character)
    .replace(/[\\`*_[\]|~]/g, '\\$&')
    .replace(/^(\s*)([#+\-/=]|\d+(?=[.)]))/gm, (_all, space: string, mark: string) =>
      /\d/.test(mark) ? `${space}${mark}\\` : `${space}\\${mark}`,
    );
}

/** The project's own words: references such as "Closes #12" keep working, and no markup comes in. */
export function escapeProjectText(text: string): string {
  return text
    .replace(/[&<]/g, (character) => ENTITIES[character] ?? character)
    .replace(/^(\s*)\//gm, '$1\\/');
}
