/*
 * Exercises the database handle on a table whose primary key makes a repeated number fail. The
 * tests nest transactions and break them at different depths, then compare what is saved. They
 * also follow listeners until the outermost commit, and queued writes through a disk made full by
 * a page limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AppDatabase } from './appDatabase.ts';
import { prepared } from './statements.ts';

test('a transaction keeps all or nothing, and an inner one can fail alone', () => {
  const db = numbers();
  db.transaction(() => {
    add(db, 1);
    assert.throws(() =>
      db.transaction(() => {
        add(db, 2);
        // This savepoint is released into the one around it, so the throw that follows undoes 3
        // along with 2.
        db.transaction(() => add(db, 3));
        throw new Error('inner');
      }),
    );
    db.transaction(() => add(db, 4));
  });
  assert.deepEqual(saved(db), [1, 4]);
  assert.throws(
    () =>
      db.transaction(() => {
        db.transaction(() => add(db, 5));
        throw new Error('outer');
      }),
    /outer/,
  );
  // An async function runs up to its first `await` right away, so 6 is already inserted when the
  // returned promise is refused; the rollback removes it.
  assert.throws(() => db.transaction(async () => add(db, 6)), /promise/);
  assert.deepEqual(saved(db), [1, 4]);
});

test('what follows a transaction that SQLite gave up is not kept either', () => {
  const db = numbers();
  assert.throws(
    () =>
      db.transaction(() => {
        add(db, 1);
        try {
          // The duplicate 1 ends the whole transaction, savepoints included. `#undo` then opens an
          // empty one and remembers the cause.
          db.transaction(() => db.exec('INSERT OR ROLLBACK INTO numbers VALUES (1)'));
        } catch {
          add(db, 2);
          // The remembered cause is thrown again here once the work is done, so the UNIQUE error
          // leaves the outer call and 2 and 3 go with it.
          db.transaction(() => add(db, 3));
        }
      }),
    /UNIQUE/,
  );
  assert.deepEqual(saved(db), []);
  // The outermost undo cleared the cause, so the handle is usable again.
  db.transaction(() => add(db, 4));
  assert.deepEqual(saved(db), [4]);
});

test('listeners hear of what was kept, in order, after it is', () => {
  const db = numbers();
  const heard: string[] = [];
  // The count is taken when the listener runs, not when it is added: 'first' is added after one
  // row but hears 2.
  const tell = (word: string) => db.afterCommit(() => heard.push(`${word} ${saved(db).length}`));
  db.transaction(() => {
    add(db, 1);
    tell('first');
    assert.throws(() =>
      db.transaction(() => {
        tell('undone');
        throw new Error('undo');
      }),
    );
    db.transaction(() => tell('second'));
    add(db, 2);
    assert.deepEqual(heard, []);
  });
  tell('outside');
  assert.deepEqual(heard, ['first 2', 'second 2', 'outside 2']);
});

test('what can wait is written once the disk has room again, in order', (t) => {
  const db = numbers();
  const pages = db.prepare('PRAGMA page_count').get()?.page_count;
  // The pages were counted before `texts` existed; its root page uses up the one extra, so a text
  // of 9,000 characters finds no room.
  db.exec(`CREATE TABLE texts (text); PRAGMA max_page_count = ${Number(pages) + 1}`);
  const long = (name: string) => name.padEnd(9_000, '.');
  const write = (name: string) => () => void prepared(db, 'INSERT INTO texts VALUES (?)').run(long(name));
  const read = () =>
    prepared(db, 'SELECT text FROM texts')
      .all()
      .map(({ text }) => text);
  db.writeSoon(write('first'));
  // The number waits too, since the queue stops at the first write that can't be made.
  db.writeSoon(() => add(db, 1));
  assert.deepEqual([read(), saved(db)], [[], []]);
  assert.throws(() => db.transaction(write('waits for nobody')), /disk is full/);

  db.exec('PRAGMA max_page_count = 1000');
  const log = t.mock.method(console, 'error', () => {});
  // The queue now holds the text, 1 and 1 again. The second 1 breaks the key, which waiting can't
  // mend, so it is logged and dropped.
  db.writeSoon(() => add(db, 1));
  assert.deepEqual([read(), saved(db)], [[long('first')], [1]]);
  assert.equal(log.mock.callCount(), 1, 'what is at fault itself keeps no other back');
  // SQLite doesn't set the limit below the present size, so this only stops the file from growing.
  db.exec('PRAGMA max_page_count = 1');
  db.writeSoon(write('second'));
  db.exec('PRAGMA max_page_count = 1000');
  // Raising the limit writes nothing by itself; the commit of this transaction is what sends the
  // waiting text along.
  db.transaction(() => add(db, 2));
  assert.deepEqual(read(), [long('first'), long('second')]);
});

function numbers(): AppDatabase {
  const db = new AppDatabase(':memory:');
  db.exec('CREATE TABLE numbers (number INTEGER PRIMARY KEY)');
  return db;
}

function add(db: AppDatabase, number: number): void {
  prepared(db, 'INSERT INTO numbers VALUES (?)').run(number);
}

function saved(db: AppDatabase): unknown[] {
  return prepared(db, 'SELECT number FROM numbers')
    .all()
    .map((row) => row.number);
}
