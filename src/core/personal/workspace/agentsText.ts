/** What every agent reads that works on panels. */
export const PERSONAL_AGENTS_MD = `# Your panels

Each folder here is a panel of Ambrovex. Read the skill personal-panel before you write one.
`;
