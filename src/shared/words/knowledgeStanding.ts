import {
  knowledgeStandingChecked,
  knowledgeStandingContradicted,
  knowledgeStandingUnchecked,
} from '../i18n/messages.ts';
import type { KnowledgeStanding } from '../records/knowledge.ts';

/** Whether a finding was checked, in the same words wherever the captain reads it. */
export const KNOWLEDGE_STANDING_WORDS: Readonly<Record<KnowledgeStanding, () => string>> = {
  unchecked: knowledgeStandingUnchecked,
  checked: knowledgeStandingChecked,
  contradicted: knowledgeStandingContradicted,
};
