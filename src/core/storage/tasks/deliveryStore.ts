/*
 * Supplies the delivery tables and their field groups to the shared grouped-field store, which
 * does the reading and writing; only the constructor is added here.
 */
import { DELIVERY_FIELDS_BY_GROUP } from '../../../shared/records/taskDelivery.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { DELIVERY_TABLES } from '../migrations/subRecords.ts';
import { GroupedFields } from './groupedFields.ts';

/** The facts of the change that a task delivers. */
export class TaskDeliveryStore extends GroupedFields<keyof typeof DELIVERY_TABLES> {
  constructor(db: AppDatabase) {
    super(db, DELIVERY_TABLES, DELIVERY_FIELDS_BY_GROUP, 'evidence');
  }
}
