import type { TaskRecord } from '../../shared/records/task.ts';
import type { TaskWriter } from './taskWriter.ts';

type ListName = 'list' | 'listLive' | 'listOpen' | 'listActive';

/** The records that one projection holds, as they stood at a change. */
interface View {
  seq: number;
  readonly records: Map<string, TaskRecord | undefined>;
  readonly lists: Map<ListName, readonly TaskRecord[]>;
}

/** Reads whole task records. Putting one together costs most of a read, so a projection does it once for each. */
export class TaskReads {
  readonly #writer: TaskWriter;
  #view: View | undefined;

  constructor(writer: TaskWriter) {
    this.#writer = writer;
  }

  get(id: string): TaskRecord | undefined {
    const view = this.#current();
    if (view === undefined) return this.#writer.tasks.get(id);
    if (!view.records.has(id)) view.records.set(id, this.#writer.tasks.get(id));
    return view.records.get(id);
  }

  list(name: ListName): readonly TaskRecord[] {
    const view = this.#current();
    const held = view?.lists.get(name);
    if (held !== undefined) return held;
    const records = this.#read(name);
    if (view === undefined) return records;
    const shared = records.map((record) => view.records.get(record.id) ?? record);
    for (const record of shared) view.records.set(record.id, record);
    view.lists.set(name, shared);
    return shared;
  }

  /**
   * Runs reads that belong together: each record is put together at most once, and `held` ones not at all. A write
   * in between is seen by the reads after it.
   */
  project<T>(read: () => T, held: Iterable<TaskRecord> = []): T {
    const outer = this.#view;
    this.#view = {
      seq: this.#writer.seq(),
      records: new Map([...held].map((record) => [record.id, record])),
      lists: new Map(),
    };
    try {
      return read();
    } finally {
      this.#view = outer;
    }
  }

  /** The view to read by; none inside a write, whose records may yet be undone. */
  #current(): View | undefined {
    const view = this.#view;
    if (view === undefined || this.#writer.writing) return undefined;
    const seq = this.#writer.seq();
    if (view.seq !== seq) {
      view.seq = seq;
      view.records.clear();
      view.lists.clear();
    }
    return view;
  }

  #read(name: ListName): readonly TaskRecord[] {
    const { tasks } = this.#writer;
    switch (name) {
      case 'list':
        return tasks.list();
      case 'listLive':
        return tasks.listLive();
      case 'listOpen':
        return tasks.listWithStatus('open');
      case 'listActive':
        return tasks.listWithStatus('active');
    }
  }
}
