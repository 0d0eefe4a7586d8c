/** What crewmates who build panels read when they need it. */
export const AUTHORING_SKILL_IDS = ['personal-panel'] as const;
/**
 * Derived from the list, so an id added there is accepted here too.
 */
export type AuthoringSkillId = (typeof AUTHORING_SKILL_IDS)[number];

export interface AuthoringSkill {
  readonly id: AuthoringSkillId;
  readonly text: string;
}

const PERSONAL_PANEL = `---
name: personal-panel
description: How a panel is written, from its manifest to its page and its background work. Read it before you write or change one.
---
`;

/**
 * The type doesn't demand an entry for each id: a new one needs its text added here.
 */
export const AUTHORING_SKILLS: readonly AuthoringSkill[] = [{ id: 'personal-panel', text: PERSONAL_PANEL }];
