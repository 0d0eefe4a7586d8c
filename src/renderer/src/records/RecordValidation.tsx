/*
 * Shows the summary line of a task's live validation and, when there are rows, a counted fold that
 * pairs what each one drove with its result.
 */
import { recordDrivenLive } from '../../../shared/i18n/messages.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { Disclosure } from '../design/index.ts';

/** How the task's change did when its crewmate drove it in the product. */
export function RecordValidation({
  validation: { line, rows },
}: {
  /**
   * The caller checks that there is a validation before drawing this; an empty `rows` is fine and
   * leaves the line alone.
   */
  readonly validation: NonNullable<TaskDetail['liveValidation']>;
}) {
  return (
    <div data-record-validation>
      <p className="record-quiet" dir="auto">
        {line}
      </p>
      {rows.length > 0 && (
        <Disclosure label={recordDrivenLive()} count={rows.length}>
          {rows.map(({ id, drives, result }) => (
            <p key={id} className="record-driven">
              <span dir="auto">{drives}</span>
              <span>{result}</span>
            </p>
          ))}
        </Disclosure>
      )}
    </div>
  );
}
