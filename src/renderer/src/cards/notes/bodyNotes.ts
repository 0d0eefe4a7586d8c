import { type NoteTarget, noteTarget } from '../../../../shared/cardMarkup/notePlacement.ts';
import type { CardNote } from '../../../../shared/cards/notes.ts';
import type { PointedTarget } from '../../frameRealm/messages.ts';
import type { CardBody } from '../body/bodyDocument.ts';

type NotedBody = Pick<CardBody, 'parts' | 'drawnAt'>;

/** What was pointed at in a body as a note holds it; nothing for a part that the body doesn't have. */
export function noteOn(
  { parts }: NotedBody,
  { start, excerpt, span }: PointedTarget,
): Omit<CardNote, 'comment'> | undefined {
  const part = parts.find((each) => each.start === start);
  const end = parts.find((each) => each.start === span?.endPart);
  if (!part || (span?.endPart !== undefined && !end)) return undefined;
  return {
    start: part.written,
    key: part.key,
    kind: part.kind,
    excerpt,
    ...(span && { span: { from: span.from, to: span.to, ...(end && { endPart: end.written }) } }),
    ...(end && { endKey: end.key }),
  };
}

/** Where a note is in a body as it is drawn; nothing once its part has left the card. */
export function targetOf({ parts, drawnAt }: NotedBody, note: CardNote): NoteTarget | undefined {
  return noteTarget(parts, note, drawnAt);
}
