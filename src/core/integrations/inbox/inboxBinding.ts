/*
 * Presents the inbox as an integration with one fixed connection, one event and no actions. The
 * switch in `notes` decides whether that connection is listed or can be added, never both.
 */
import { INBOX_EVENT, INBOX_FENCE, INBOX_ID } from '../../../shared/integrations/inbox.ts';
import { INTEGRATION_KIND_NAMES } from '../../../shared/integrations/integrationsView.ts';
import { Listeners } from '../../common/listeners.ts';
import {
  type IntegrationBinding,
  type IntegrationEventSpec,
  IntegrationRefusal,
} from '../integrationBinding.ts';
import type { InboxNotes } from './inboxNotes.ts';

const NOTE_EVENT: IntegrationEventSpec = {
  name: INBOX_EVENT,
  label: 'A note arrives',
  description: "Notes that the captain's own programs leave with their command-line tool.",
  every: 1,
};

/** The switch of the captain's command-line tool, whose notes are told as events. */
export function inboxBinding(notes: InboxNotes): IntegrationBinding {
  // Told after the switch was written, so a listener that asks for `connections()` finds the new
  // state.
  const changes = new Listeners<[]>();
  return {
    kind: 'inbox',
    fence: INBOX_FENCE,
    connections: () =>
      notes.isOn
        ? [
            {
              ...{ id: INBOX_ID, name: INTEGRATION_KIND_NAMES.inbox, health: 'ok' },
              ...{ actions: [], events: [NOTE_EVENT] },
            },
          ]
        : [],
    addable: () => (notes.isOn ? undefined : {}),
    hasConnections: () => notes.isOn,
    onChange: (listener) => changes.subscribe(listener),
    turnOn() {
      notes.turnOn();
      changes.tell();
    },
    async check() {},
    // The notes go but their count stays, so an old cursor still fits after turning on again.
    async remove() {
      notes.turnOff();
      changes.tell();
    },
    async call(_, action) {
      throw new IntegrationRefusal(`The inbox has no action ${JSON.stringify(action)}.`);
    },
    // Without a cursor it starts at the newest note and answers no items. From cursor "7", with
    // notes 8 and 9 there, it answers both and "9".
    async look(_id, _event, cursor) {
      const since = cursor === undefined ? notes.last : Number(cursor);
      const items = notes.after(since).map(({ number, at, text, source }) => ({
        ...{ id: String(number), at },
        summary: source === undefined ? text : `From ${source}: ${text}`,
      }));
      // An unreadable file gives 0 as `last`; the larger number keeps the cursor from falling back
      // and telling notes twice.
      return { cursor: String(Math.max(since, notes.last)), items };
    },
    async close() {},
  };
}
