/** The providers whose accounts keep resets of their allowance, with the page that lists them. */
export const SAVED_RESETS_PAGE: Readonly<Record<string, string>> = {
  codex: 'https://chatgpt.com/codex/settings/usage',
};
