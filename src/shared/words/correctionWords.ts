import { correctionKept } from '../i18n/messages.ts';
import { said } from '../i18n/said.ts';

/** The card that offers to keep a correction for a project. */
export const CORRECTION_OFFER_WORDS = {
  title: said('correctionTitle'),
  keep: said('correctionKeep'),
  decline: said('correctionDecline'),
} as const;

export function keptProjectDirection(project: string, text: string): string {
  return correctionKept({ project, text });
}
