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
          db.transaction(() => db.exec('INSERT OR ROLLBACK INTO numbers VALUES (1)'));
        } catch {
          add(db, 2);
          db.transaction(() => add(db, 3));
        }
      }),
    /UNIQUE/,
  );
  assert.deepEqual(saved(db), []);
  db.transaction(() => add(db, 4));
  assert.deepEqual(saved(db), [4]);
});

test('listeners hear of what was kept, in order, after it is', () => {
  const db = numbers();
  const heard: string[] = [];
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
