/*
 * Answers which release notes were shown, and brings one of them back before the person. Both
 * requests read the same view. An open card is shown by the card service and a past one through a
 * broadcast event, while a version without a note or a card that is gone ends in an error.
 */
import type { ZwEvent } from '../../shared/records/event.ts';
import type { CardService } from '../cards/cardService.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { ReleaseNotes } from './releaseNotes.ts';

interface Owners {
  readonly releaseNotes: ReleaseNotes;
  readonly cards: Pick<CardService, 'has' | 'past' | 'showOpenCard'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

export function releaseNotesHandlers({ releaseNotes, cards, broadcastEvent }: Owners) {
  return handlers({
    'amx:release-notes': () => releaseNotes.view(),
    'amx:release-notes:show'(version) {
      const { notes } = releaseNotes.view();
      // Without a version the first note is taken, which is the newest because the view sorts them
      // so.
      const note = version ? notes.find((one) => one.version === version) : notes[0];
      if (!note) {
        throw new Error(
          version
            ? `No release note for ${version} was shown here. Read the versions from app_state.`
            : 'No release notes yet.',
        );
      }
      const open = cards.has(note.cardId);
      if (open) cards.showOpenCard(note.cardId);
      else if (cards.past(note.cardId)) broadcastEvent({ type: 'past_card_shown', cardId: note.cardId });
      else throw new Error(`The release note for ${note.version} can no longer be read.`);
      return { ...note, open };
    },
  });
}
