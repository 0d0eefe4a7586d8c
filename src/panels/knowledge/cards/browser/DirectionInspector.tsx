/*
 * Shows one direction with its facts and history, and lets it be reworded or removed. Both go
 * through `change`, which sends the revision on show and then either displays the refusal or
 * closes the editor, announces the result and returns the focus to the section. `edited` alone
 * tells whether the editor is open: undefined means closed, and a string, even an empty one, is
 * the text being typed. The direction is never altered locally; what is displayed comes from the
 * read.
 */
import {
  changeDirection,
  formatDateTime,
  formatNumber,
  knowledgePanelAllWork,
  knowledgePanelCancel,
  knowledgePanelConfirmRemove,
  knowledgePanelDirection,
  knowledgePanelDirectionText,
  knowledgePanelEdit,
  knowledgePanelGone,
  knowledgePanelHistory,
  knowledgePanelHolds,
  knowledgePanelOverview,
  knowledgePanelReason,
  knowledgePanelRemove,
  knowledgePanelRemoved,
  knowledgePanelRevision,
  knowledgePanelSave,
  knowledgePanelSaved,
  knowledgePanelUnread,
  knowledgePanelUnsaved,
  knowledgePanelWords,
  type PanelProps,
} from '@ambrovex/contracts';
import { Button, Empty } from '@ambrovex/ui';
import { type KeyboardEvent, useState } from 'react';
import { useSteadyRead } from '../../useSteadyRead.ts';
import { type Direction, directionAskWords } from './askWords.ts';
import { Fact, type InspectorActs, InspectorFrame } from './InspectorFrame.tsx';
import { DirectionMark } from './marks.tsx';
import { Said } from './Said.tsx';
import { type Reach, SECTION } from './useReach.ts';

/**
 * Applied as the field's maxLength, which limits what the user types and doesn't cut a longer text
 * that the field is opened with.
 */
const TEXT_MAX_CHARS = 4_000;
/**
 * Handed to `reach` to find the editor's text field, so it has to agree with the class name and
 * the element drawn below.
 */
const EDITED = '.know-edit textarea';

export interface DirectionInspectorProps extends InspectorActs {
  readonly reads: PanelProps['reads'];
  readonly id: string;
  /** Tells what came of a change. */
  readonly say: (words: string) => void;
  readonly reach: Reach;
}

/** A standing direction, which the captain can reword and remove. */
export function DirectionInspector({ reads, id, say, reach, ...acts }: DirectionInspectorProps) {
  const { value: read, error, isFresh } = useSteadyRead(reads, 'knowledge.direction', { id });
  const [edited, setEdited] = useState<string>();
  // Removal takes two presses on the same button: the first arms it and changes its label, and the
  // second sends the request. Moving the focus off the button disarms it.
  const [isArmed, setArmed] = useState(false);
  const [isPending, setPending] = useState(false);
  const [refusal, setRefusal] = useState<string>();
  // The early returns stand below the hooks because React needs the same hooks to be called in the
  // same order at each render.
  if (!read) return error ? <Empty>{knowledgePanelUnread()}</Empty> : null;
  if (read.state === 'unavailable') return <Empty>{read.reason}</Empty>;
  const { direction } = read;
  if (!direction) return <Empty>{knowledgePanelGone()}</Empty>;
  const { revision, retired } = direction;
  // A change carries the `revision` on show, so it is offered just while the read reports itself
  // fresh. A retired direction can still be read, but not changed.
  const canChange = isFresh && !retired;

  const change = async (asked: Parameters<typeof changeDirection>[0], done: string) => {
    setPending(true);
    setRefusal(undefined);
    const failed = () => ({ ok: false, text: knowledgePanelUnsaved() });
    // A rejected promise becomes an ordinary answer with `ok: false`, so the lines below clear the
    // pending state and show a text whether the request was refused or never got through.
    const { ok, text } = await changeDirection(asked).catch(failed);
    setPending(false);
    setArmed(false);
    // `edited` is left alone on a refusal, so the typed words stay in the field for another try.
    if (!ok) return setRefusal(text);
    setEdited(undefined);
    say(done);
    reach(SECTION);
  };
  const edit = () => {
    setEdited(direction.text);
    // The text field is not in the DOM yet, since the state set above is rendered later. That is
    // why `reach` gets a selector and not an element.
    reach(EDITED);
  };
  const leaveEdit = () => {
    // The typed words are dropped without a question, and the next edit starts again from the
    // direction's own text.
    setEdited(undefined);
    reach(SECTION);
  };
  const leave = (event: KeyboardEvent) => {
    // While an input method is composing, Escape just ends the composition; leaving the editor
    // then would throw away the whole text.
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
    event.preventDefault();
    leaveEdit();
  };
  // Both buttons go away while the editor is open, so a removal can't be started beside unsaved
  // words.
  const actions = canChange && edited === undefined && (
    <>
      <Button size="sm" variant="ghost" onClick={edit}>
        {knowledgePanelEdit()}
      </Button>
      <Button
        size="sm"
        variant="ghost"
        danger
        pending={isPending}
        onBlur={() => setArmed(false)}
        onClick={() =>
          isArmed ? void change({ op: 'retire', id, revision }, knowledgePanelRemoved()) : setArmed(true)
        }
      >
        {isArmed ? knowledgePanelConfirmRemove() : knowledgePanelRemove()}
      </Button>
    </>
  );
  // Save is disabled for a blank text and for one that equals the present text once trimmed, so
  // adding a space at the end of "Ship small" doesn't count as a change. What is sent is the text
  // as typed, untrimmed. The `ask` words are left out while the read is not fresh.
  return (
    <InspectorFrame
      {...acts}
      key={id}
      kind={knowledgePanelDirection()}
      title={direction.text}
      facts={
        <>
          {retired && <span className="know-retired">{knowledgePanelRemoved()}</span>}
          <span>{knowledgePanelRevision({ revision: formatNumber(revision) })}</span>
        </>
      }
      ask={isFresh ? directionAskWords(direction) : undefined}
      actions={actions}
      sections={[
        {
          id: 'overview',
          name: knowledgePanelOverview(),
          body: (
            <>
              {edited !== undefined && (
                <fieldset className="know-edit" aria-label={knowledgePanelEdit()} onKeyDown={leave}>
                  <textarea
                    aria-label={knowledgePanelDirectionText()}
                    value={edited}
                    maxLength={TEXT_MAX_CHARS}
                    rows={5}
                    dir="auto"
                    onFocus={({ target }) =>
                      target.setSelectionRange(target.value.length, target.value.length)
                    }
                    onChange={({ target }) => setEdited(target.value)}
                  />
                  <Button
                    size="sm"
                    variant="primary"
                    pending={isPending}
                    disabled={edited.trim() === '' || edited.trim() === direction.text}
                    onClick={() =>
                      void change({ op: 'revise', id, revision, text: edited }, knowledgePanelSaved())
                    }
                  >
                    {knowledgePanelSave()}
                  </Button>
                  <Button size="sm" variant="ghost" onClick={leaveEdit}>
                    {knowledgePanelCancel()}
                  </Button>
                </fieldset>
              )}
              {refusal !== undefined && (
                <p role="alert" className="know-refusal">
                  {refusal}
                </p>
              )}
              <Facts {...direction} />
            </>
          ),
        },
        { id: 'history', name: knowledgePanelHistory(), body: <History revisions={direction.revisions} /> },
      ]}
    />
  );
}

function Facts({ scopeName, heard, revisions }: Direction) {
  // Takes the reason of the first revision listed; the others appear in the history. With no
  // revisions, or no reason on that one, the row is left out.
  const reason = revisions[0]?.reason;
  return (
    <dl>
      <Fact name={knowledgePanelHolds()}>
        {scopeName === '' ? knowledgePanelAllWork() : <bdi>{scopeName}</bdi>}
      </Fact>
      <Fact name={knowledgePanelWords()}>
        <DirectionMark heard={heard} />
      </Fact>
      {reason !== undefined && (
        <Fact name={knowledgePanelReason()}>
          <Said>{reason}</Said>
        </Fact>
      )}
    </dl>
  );
}

function History({ revisions }: Pick<Direction, 'revisions'>) {
  // Keeps the order in which the revisions arrive. The revision number is the key, so it must not
  // occur twice within one direction.
  return (
    <ol className="know-history">
      {revisions.map(({ revision, text, reason, at }) => (
        <li key={revision}>
          <span className="know-row-fact">
            {knowledgePanelRevision({ revision: formatNumber(revision) })} <time>{formatDateTime(at)}</time>
          </span>
          <p className="know-prose">
            <Said>{text}</Said>
          </p>
          {reason !== undefined && (
            <p className="know-evidence">
              <Said>{reason}</Said>
            </p>
          )}
        </li>
      ))}
    </ol>
  );
}
