/*
 * Draws one checkbox for a permission of the form. Ticking it stores the key as typed under the
 * permission's name, which is what ties the permission to that key.
 */
import { type Approval, isApproved } from './connectionForm.ts';
import type { HeldForm } from './useConnectionForm.ts';

export interface ApproveProps extends Pick<HeldForm, 'form' | 'change'> {
  readonly approval: Approval;
  readonly words: string;
}

/** Holds for the key that is typed now. */
export function Approve({ form, approval, words, change }: ApproveProps) {
  // Unticking hands over the approvals without this entry, not with a false one.
  const { [approval]: _, ...others } = form.approvals;
  return (
    <label className="custom-api-approve">
      <input
        type="checkbox"
        checked={isApproved(form, approval)}
        onChange={({ target }) =>
          change(
            { approvals: target.checked ? { ...others, [approval]: form.key } : others },
            approval === 'certificates' ? 'certificates' : 'address',
          )
        }
      />
      {words}
    </label>
  );
}
