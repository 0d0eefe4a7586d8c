/*
 * Builds the record reader over the database file in the user data folder and gives it to the
 * core's closing stack, so that closing the stack disposes the reader.
 */
import { join } from 'node:path';
import type { HostCapabilities } from '../host.ts';
import { DATABASE_FILE } from '../storage/database.ts';
import { RecordReader } from './recordReader.ts';

export interface RecordReaderGround {
  readonly host: Pick<HostCapabilities, 'app' | 'recordReader'>;
  readonly closing: AsyncDisposableStack;
}

export function createRecordReader({ host, closing }: RecordReaderGround) {
  const recordReader = new RecordReader(host.recordReader, join(host.app.userDataDir, DATABASE_FILE));
  return { recordReader: closing.adopt(recordReader, (child) => child.dispose()) };
}
