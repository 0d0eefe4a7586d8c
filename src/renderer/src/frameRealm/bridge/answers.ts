import type { QuestionLanding, QuestionStep } from '../messages.ts';
import { hear, tell } from './channel.ts';
import { focusOn } from './keyboard.ts';
import {
  answerWith,
  type Control,
  isAnswered,
  offeredOf,
  type Question,
  questionsOf,
  readingOf,
  valuesOf,
} from './questions.ts';

const TYPED = 'textarea, input:not([type=checkbox], [type=radio], [type=range])';

const staged = new Map<string, { readonly value: string; readonly first: string }>();
/** Answers given on another screen to a question that the person is typing in here, with what its field showed then. */
const waiting = new Map<string, { readonly values: readonly string[]; readonly shown: string }>();
let isFilled = false;
let last = '';
/** The question that the last step led to. */
let current = -1;

/** Tells the window what is answered in the body, once what was answered before is back in it. */
function followAnswers(): void {
  if (!isFilled) return;
  const reading = readingOf(questionsOf(document), staged, standingIn);
  const text = JSON.stringify(reading);
  if (text === last) return;
  last = text;
  tell({ type: 'answers', reading });
}

/** A script of the body sets something that goes with the person's choice. */
export function stage(name: string, value: unknown): void {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  staged.set(String(name), { value: text, first: staged.get(String(name))?.first ?? text });
  followAnswers();
}

addEventListener('input', followAnswers);
addEventListener('change', followAnswers);
addEventListener('reset', () => setTimeout(followAnswers));
addEventListener('focusout', () => setTimeout(takeWaiting));

hear('collect', ({ seq, focusUnpicked }) => {
  const questions = questionsOf(document);
  tell({ type: 'collected', seq, reading: readingOf(questions, staged) });
  const open = questions.find((question) => !isAnswered(question));
  if (focusUnpicked && open) goTo(open, true);
});

hear('fill', ({ answers }) => {
  const typing = typedIn();
  for (const question of questionsOf(document)) {
    const answer = answers.find(({ name }) => name === question.name);
    if (!answer) continue;
    const values = offeredOf(question, answer);
    if (typing && question.controls.includes(typing)) {
      waiting.set(question.name, { values, shown: valuesOf(question).join('\n') });
    } else take(question, values);
  }
  isFilled = true;
  // The window holds what was given elsewhere, or to the version before: it hears what this body made of that.
  last = '';
  followAnswers();
});

hear('question', ({ seq, ...step }) => tell({ type: 'questioned', seq, landed: takeStep(step) }));

function take(question: Question, values: readonly string[]): void {
  if (values.join('\n') === valuesOf(question).join('\n')) return;
  answerWith(question, values);
  // A script that draws what was picked follows it as it follows the person.
  question.controls[0]?.dispatchEvent(new Event('change', { bubbles: true }));
}

function takeWaiting(): void {
  if (waiting.size === 0 || typedIn()) return;
  for (const question of questionsOf(document)) {
    take(question, standingIn(question));
  }
  waiting.clear();
  followAnswers();
}

/** What answers a question: where the person only rests in its field, what was given elsewhere since. */
function standingIn(question: Question): readonly string[] {
  const values = valuesOf(question);
  const elsewhere = waiting.get(question.name);
  if (elsewhere?.shown === values.join('\n')) return elsewhere.values;
  waiting.delete(question.name);
  return values;
}

/** The field that the person types in. */
function typedIn(): Control | undefined {
  const focused = document.activeElement;
  const isTyped = document.hasFocus() && focused?.matches(TYPED);
  return isTyped && (focused instanceof HTMLInputElement || focused instanceof HTMLTextAreaElement)
    ? focused
    : undefined;
}

function takeStep({ step, unpicked, wrap, restart, keyboard }: QuestionStep): QuestionLanding {
  const questions = questionsOf(document);
  if (questions.length === 0) return 'none';
  const focused = questions.findIndex(({ controls }) =>
    controls.some((each) => each === document.activeElement),
  );
  let place = restart ? -1 : focused >= 0 && document.hasFocus() ? focused : current;
  if (place < 0 && step < 0) place = questions.length;
  for (let looked = 0; looked < questions.length; looked += 1) {
    place += step;
    if (place < 0 || place >= questions.length) {
      if (!wrap) return 'end';
      place = step > 0 ? 0 : questions.length - 1;
    }
    const question = questions[place];
    if (!question || (unpicked && isAnswered(question))) continue;
    current = place;
    goTo(question, keyboard);
    return 'question';
  }
  return 'end';
}

function goTo({ controls }: Question, withFocus: boolean): void {
  const [first] = controls;
  const chosen = controls.find((control) => control instanceof HTMLInputElement && control.checked) ?? first;
  const whole = first?.closest('fieldset') ?? first?.closest('label') ?? first;
  whole?.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
  if (withFocus && chosen) focusOn(chosen);
}
