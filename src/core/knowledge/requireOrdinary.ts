import { holdsCredential, type PlantedThreat, scanPlantedWords } from '../common/plantedWords.ts';
import { KnowledgeRefusal } from './knowledgeActor.ts';

const WHY: Readonly<Record<PlantedThreat, string>> = {
  'instruction-override': 'it tells a model to leave its instructions',
  'url-exfil': 'it holds an address that carries data out',
  credential: 'it holds what looks like a key',
};

/** The captain may well say which rules are to be left, but a key would reach every later task. */
export function requireNoKey(...texts: readonly (string | undefined)[]): void {
  if (!texts.some((text) => holdsCredential(text ?? ''))) return;
  throw new KnowledgeRefusal(`This is not kept, since ${WHY.credential}.`);
}

/** Refuses words that must not be kept: later work reads them as knowledge, or as the captain's word. */
export function requireOrdinary(...texts: readonly (string | undefined)[]): void {
  for (const text of texts) {
    const threat = scanPlantedWords(text ?? '');
    if (threat) throw new KnowledgeRefusal(`This is not kept, since ${WHY[threat]}.`);
  }
}
