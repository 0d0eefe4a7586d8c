// Waits for corrections that are kept for a project.

import { correctionDecline, correctionKeep, correctionKept, correctionTitle } from '../i18n/messages.ts';

/** The card that offers to keep a correction for a project. */
export const CORRECTION_OFFER_WORDS = {
  title: correctionTitle,
  keep: correctionKeep,
  decline: correctionDecline,
} as const;

export function keptProjectDirection(project: string, text: string): string {
  return correctionKept({ project, text });
}
