/** The command in a crewmate's shell that drives its task's browser. */
export const BROWSER_COMMAND = 'ambrovex-browser-axi';

/** A whole command line as words for a crewmate name it. */
export function browserCommand(words = ''): string {
  return `\`${BROWSER_COMMAND}${words && ` ${words}`}\``;
}
