/*
 * Puts a pending question with a button for each answer, and finds a place for the keyboard
 * afterwards. A click sends the answer's `pass` through `act`; the entries from before and after
 * are then compared to choose what gets the focus.
 */
import type { SecretsView } from '../../../../shared/records/secretsView.ts';
import { Button } from '../../design/index.ts';
import type { HeldSecrets } from './useSecrets.ts';

export type AskedQuestion = NonNullable<SecretsView['question']>;

export interface SecretQuestionProps {
  readonly question: AskedQuestion;
  readonly secrets: HeldSecrets;
}

/** Asks once more, where the change was begun. The keyboard is at the answer that changes nothing. */
export function SecretQuestion({ question, secrets }: SecretQuestionProps) {
  const { view, act } = secrets;
  const answer = async (pass: string) => {
    const after = await act({ kind: 'answer', pass });
    // `view` is still the one from before the answer. The focus waits a frame so the new rows can
    // be drawn, and stays put when `act` gives nothing back.
    if (view && after) requestAnimationFrame(() => focusAfter(question.about, view.entries, after.entries));
  };
  return (
    <fieldset
      className="secrets-question"
      aria-label={question.title}
      data-secret-question={question.about.kind}
    >
      <p>{question.title}</p>
      {question.answers.map(({ pass, label, danger }, place) => (
        <Button
          key={pass}
          size="sm"
          autoFocus={place === 0}
          danger={danger === true}
          onClick={() => void answer(pass)}
        >
          {label}
        </Button>
      ))}
    </fieldset>
  );
}

type Entries = SecretsView['entries'];

/** The secret that asked, or the one that now stands in its place. */
function focusAfter(about: AskedQuestion['about'], before: Entries, after: Entries): void {
  const place = about.kind === 'entry' ? before.findIndex(({ ref }) => ref === about.ref) : -1;
  // With entries A, B, C and B forgotten, it tries B, then C, then A, and takes C. The check on
  // `place` matters because -1 + 1 would otherwise pick the first entry.
  const next = [before[place], before[place + 1], before[place - 1]].find(
    (entry) => place >= 0 && after.some(({ ref }) => ref === entry?.ref),
  );
  const selector = next
    ? `[data-secret-asks="${next.ref}"]`
    : place >= 0
      ? '[data-secret-add]'
      : '[data-secrets-heading]';
  document.querySelector<HTMLElement>(selector)?.focus();
}
