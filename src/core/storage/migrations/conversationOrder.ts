import { type Migration, sqlStep } from './migration.ts';

/** 112: the conversation keeps the order in which it came about, also after the computer's clock was set back. */
export const conversationOrder: readonly Migration[] = [
  sqlStep(
    112,
    "the place of each message, choice and reply of the captain's in the conversation",
    `CREATE TABLE IF NOT EXISTS conversation_rounds (
      place INTEGER PRIMARY KEY AUTOINCREMENT,
      id TEXT NOT NULL UNIQUE
    );
    INSERT OR IGNORE INTO conversation_rounds (id) SELECT id FROM (
      SELECT id, at, rowid AS own FROM captain_asks
      UNION ALL SELECT 'choice:' || id, recorded_at, seq FROM card_observations
        WHERE kind = 'action' AND actor = 'captain'
      UNION ALL SELECT 'reply:' || id, at, id FROM card_messages WHERE who = 'captain'
    ) ORDER BY at, own;
    CREATE TRIGGER IF NOT EXISTS captain_asks_placed AFTER INSERT ON captain_asks BEGIN
      INSERT INTO conversation_rounds (id) VALUES (new.id) ON CONFLICT DO NOTHING;
    END;
    CREATE TRIGGER IF NOT EXISTS card_choices_placed AFTER INSERT ON card_observations
    WHEN new.kind = 'action' AND new.actor = 'captain' BEGIN
      INSERT INTO conversation_rounds (id) VALUES ('choice:' || new.id) ON CONFLICT DO NOTHING;
    END;
    CREATE TRIGGER IF NOT EXISTS card_replies_placed AFTER INSERT ON card_messages WHEN new.who = 'captain' BEGIN
      INSERT INTO conversation_rounds (id) VALUES ('reply:' || new.id) ON CONFLICT DO NOTHING;
    END;
    CREATE TRIGGER IF NOT EXISTS captain_asks_removed AFTER DELETE ON captain_asks BEGIN
      DELETE FROM conversation_rounds WHERE id = old.id;
    END;
    CREATE TRIGGER IF NOT EXISTS card_choices_removed AFTER DELETE ON card_observations BEGIN
      DELETE FROM conversation_rounds WHERE id = 'choice:' || old.id;
    END;
    CREATE TRIGGER IF NOT EXISTS card_replies_removed AFTER DELETE ON card_messages BEGIN
      DELETE FROM conversation_rounds WHERE id = 'reply:' || old.id;
    END`,
  ),
];
