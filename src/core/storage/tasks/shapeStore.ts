import { SHAPE_FIELDS_BY_OWNER } from '../../../shared/records/workShape.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { SHAPE_TABLES } from '../migrations/subRecords.ts';
import { GroupedFields } from './groupedFields.ts';

/** What a task's work shape says, by the area that owns each field. Policies and references have their own stores. */
export class TaskOwnedShapeStore extends GroupedFields<keyof typeof SHAPE_TABLES> {
  constructor(db: AppDatabase) {
    super(db, SHAPE_TABLES, SHAPE_FIELDS_BY_OWNER);
  }
}
