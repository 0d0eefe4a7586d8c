import type { SecretKeep } from '../../../../shared/records/secretAsk.ts';

/** What the drawn fields of an ask hold. They alone have the values, and lose them with the card. */
export interface DrawnSecretFields {
  readonly read: () => SecretKeep['values'];
  readonly clear: () => void;
}

const fields = new Map<string, DrawnSecretFields>();
const picks = new Map<string, () => readonly string[]>();

/** Has a card's fields be read by its Save, and gives back the end of it. */
export function offerSecretFields(cardId: string, drawn: DrawnSecretFields): () => void {
  return offer(fields, cardId, drawn);
}

/** The same for the ticked rows, which Bring reads. */
export function offerBringPicks(cardId: string, read: () => readonly string[]): () => void {
  return offer(picks, cardId, read);
}

export function readSecretValues(cardId: string): SecretKeep['values'] | undefined {
  return fields.get(cardId)?.read();
}

export function clearSecretValues(cardId: string): void {
  fields.get(cardId)?.clear();
}

export function readBringPicks(cardId: string): readonly string[] | undefined {
  return picks.get(cardId)?.();
}

function offer<Drawn>(all: Map<string, Drawn>, cardId: string, drawn: Drawn): () => void {
  all.set(cardId, drawn);
  return () => {
    // The card may have been drawn anew by then.
    if (all.get(cardId) === drawn) all.delete(cardId);
  };
}
