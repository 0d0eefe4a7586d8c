/** SQLite's own codes. The bits above these tell where a fault was found. */
const BUSY = 5;
const DAMAGED = 11;
const FULL = 13;
const CODE_BITS = 0xff;
/** The codes for a file beside the database that has no room to grow. */
const NO_ROOM: ReadonlySet<number> = new Set([4_618, 4_874, 5_386]);

/** SQLite's code of an error, with the bits that tell where it was found; 0 for any other error. */
export function sqliteCode(error: unknown): number {
  return error instanceof Error && 'errcode' in error ? Number(error.errcode) : 0;
}

/** Another program writes in the record. */
export function isBusy(error: unknown): boolean {
  return (sqliteCode(error) & CODE_BITS) === BUSY;
}

export function isDamaged(error: unknown): boolean {
  return (sqliteCode(error) & CODE_BITS) === DAMAGED;
}

/** The disk is full. */
export function isNoRoom(error: unknown): boolean {
  const code = sqliteCode(error);
  return (code & CODE_BITS) === FULL || NO_ROOM.has(code);
}

/** The same write will do once the other program or the person has made way for it. */
export function canWriteLater(error: unknown): boolean {
  return isBusy(error) || isNoRoom(error);
}
