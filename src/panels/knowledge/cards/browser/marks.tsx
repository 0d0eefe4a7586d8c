import { KNOWLEDGE_STANDING_WORDS, knowledgePanelHeard, knowledgePanelJudged } from '@ambrovex/contracts';

export type Standing = keyof typeof KNOWLEDGE_STANDING_WORDS;

/** Whether a finding was checked, and how that went. */
export function StandingMark({ standing }: { readonly standing: Standing }) {
  return (
    <span className="know-standing" data-know-standing={standing}>
      {KNOWLEDGE_STANDING_WORDS[standing]()}
    </span>
  );
}

/** Whose words a direction is in. */
export function DirectionMark({ heard }: { readonly heard: string | undefined }) {
  return (
    <span className="know-row-fact">
      {heard === undefined ? knowledgePanelJudged() : knowledgePanelHeard()}
    </span>
  );
}
