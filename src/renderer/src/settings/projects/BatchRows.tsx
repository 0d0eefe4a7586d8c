/*
 * Shows how a project's batches stand and lets a person change when one starts or answer one that
 * is held. The view comes from useBatches, which joins a first read with a running subscription;
 * batchLine and BatchRows then take it as an argument, so the two can speak from the same state.
 * Choices about the gap leave through the choose callback, while answers to a held batch go
 * straight to ambrovex.repos.batchAnswer. An answer doesn't touch the view here: the row changes
 * its state when the subscription brings the next one.
 */
import { useEffect, useState } from 'react';
import { keepsCommits } from '../../../../shared/forge/forgeKinds.ts';
import {
  designCancel,
  settingsProjectsBatch,
  settingsProjectsBatchGap,
  settingsProjectsBatchGapHour,
  settingsProjectsBatchGapLine,
  settingsProjectsBatchGapMinutes,
  settingsProjectsBatchGapNone,
  settingsProjectsBatchHeldChecks,
  settingsProjectsBatchHeldWay,
  settingsProjectsBatchNoChange,
  settingsProjectsBatchNoReason,
  settingsProjectsBatchOpen,
  settingsProjectsBatchReason,
  settingsProjectsBatchRepair,
  settingsProjectsBatchSendBack,
  settingsProjectsBatchSending,
  settingsProjectsBatchSent,
  settingsProjectsBatchTried,
  settingsProjectsBatchTryAgain,
  settingsProjectsBatchTrying,
  settingsProjectsDeliveryBatchLine,
  settingsProjectsDeliveryBatchSquash,
} from '../../../../shared/i18n/messages.ts';
import type { BatchAnswer, BatchHold } from '../../../../shared/records/batch.ts';
import type { BatchesView } from '../../../../shared/records/batchesView.ts';
import type { RepoPatch, RepoView } from '../../../../shared/records/repo.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, ChoicePills, TextField } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';

/**
 * Gaps are kept in milliseconds throughout, so 15 minutes is 900,000 and an hour 3,600,000.
 * Minutes appear only in the words.
 */
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

type OpenBatch = NonNullable<BatchesView['open']>;

/** How a project's batches stand, followed for as long as they are shown. */
export function useBatches(repoId: string): BatchesView | undefined {
  // Undefined until the first read or the first change brings something for this repository, and
  // also when the read lists nothing for it.
  const [view, setView] = useState<BatchesView>();
  useEffect(() => {
    let isShown = true;
    // Subscribing comes before the read, so a change that lands while the read is under way isn't
    // lost. The listener hears of other repositories too and lets their views pass. The read then
    // fills in only where nothing has arrived yet: a view that was pushed meanwhile is newer and
    // stays.
    const end = ambrovex.repos.onBatches((now) => now.repoId === repoId && setView(now));
    // What cannot be read now comes with the next change.
    void ambrovex.repos.batches().then(
      (all) => isShown && setView((now) => now ?? all.find((one) => one.repoId === repoId)),
      () => {},
    );
    // Runs on unmount and before another repoId takes over. The flag keeps a late read for the old
    // repository from being stored, and emptying the view matters just as much: the next read
    // keeps whatever is there, so an old view would otherwise stand under the new repository.
    return () => {
      isShown = false;
      end();
      setView(undefined);
    };
  }, [repoId]);
  return view;
}

/** How the changes of a batch go in, or why they can't. */
export function batchLine(view: BatchesView | undefined, place: string): string {
  // As long as the view or its ways are unknown, the ordinary line is given. The squash line needs
  // ways that are known and for which keepsCommits says no.
  const isSquashOnly = view?.ways !== undefined && !keepsCommits(view.ways);
  return isSquashOnly
    ? settingsProjectsDeliveryBatchSquash({ place })
    : settingsProjectsDeliveryBatchLine({ place });
}

export interface BatchRowsProps {
  readonly repo: RepoView;
  readonly view: BatchesView | undefined;
  readonly choose: (patch: RepoPatch) => void;
}

/** What a project that merges in batches can have besides: when one starts, and the answer to one that is held. */
export function BatchRows({ repo: { id, batchGap }, view, choose }: BatchRowsProps) {
  // The stored gap gets a pill of its own, even if it is none of the usual three. With 30 minutes
  // stored the pills are 0, 900000, 1800000 and 3600000; with an hour stored the Set drops the
  // second 3600000. The comparison is needed because a plain sort goes by text and would put
  // 1800000 before 900000.
  const gaps = [...new Set([0, 15 * MINUTE_MS, HOUR_MS, batchGap ?? 0])].toSorted(
    (one, other) => one - other,
  );
  // Pills carry text ids, so the gap is turned into a string and back. Choosing "0" gives
  // Number("0") || null, which is null: no gap is saved as null, never as 0, and reading it back
  // with ?? 0 selects the same pill again.
  return (
    <>
      <SettingRow name="batch-gap" title={settingsProjectsBatchGap()} line={settingsProjectsBatchGapLine()}>
        <ChoicePills
          label={settingsProjectsBatchGap()}
          value={String(batchGap ?? 0)}
          options={gaps.map((gap) => ({ id: String(gap), label: gapWords(gap) }))}
          onChange={(chosen) => choose({ batchGap: Number(chosen) || null })}
        />
      </SettingRow>
      {view?.open && <OpenBatchRow repoId={id} open={view.open} />}
    </>
  );
}

/**
 * Zero and the full hour have words of their own, and everything else is told in whole minutes:
 * 5,400,000 becomes 90, and 90,000 rounds from 1.5 to 2.
 */
function gapWords(gap: number): string {
  if (gap === 0) return settingsProjectsBatchGapNone();
  if (gap === HOUR_MS) return settingsProjectsBatchGapHour();
  return settingsProjectsBatchGapMinutes({ minutes: String(Math.round(gap / MINUTE_MS)) });
}

/** The open batch. One that is held takes one answer at a time. */
function OpenBatchRow({ repoId, open }: { readonly repoId: string; readonly open: OpenBatch }) {
  const { label, members, hold, repair } = open;
  // Whether the form for sending changes back stands in place of the two buttons.
  const [isChoosing, setChoosing] = useState(false);
  // Both the lock and its words: null leaves the buttons free, and a text disables them and is
  // shown on the button that sends.
  const [busy, setBusy] = useState<string | null>(null);
  // What the last answer came to. It is shown once the batch is no longer held, since the words
  // for a hold go first.
  const [said, setSaid] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  // Sends one answer and shows how it went. The words come from the caller, so both kinds of
  // answer share the same lock, error and confirmation. A failure is caught here and put on the
  // row, so the press handlers need no catch of their own.
  const answer = async (given: BatchAnswer, words: { readonly busy: string; readonly done: string }) => {
    setBusy(words.busy);
    setError(null);
    setSaid(null);
    try {
      await ambrovex.repos.batchAnswer(repoId, given);
      // Closes the form only after the answer was taken. When it fails, the form stays mounted
      // with its ticks and typed reasons, ready to be sent again.
      setChoosing(false);
      setSaid(words.done);
    } catch (problem) {
      setError(failureWords(problem));
    } finally {
      setBusy(null);
    }
  };
  // Starts with a space because it is appended to the words for the hold. Without a hold it isn't
  // used.
  const repairing = repair ? ` ${settingsProjectsBatchRepair({ key: repair.key })}` : '';
  const state = hold ? heldWords(hold) + repairing : settingsProjectsBatchOpen({ count: members.length });
  // Answers carry the head of the hold on screen, which ties them to the state that the person
  // saw. The form exists only while there is a hold and it is being answered, so cancelling
  // unmounts it and forgets its reasons.
  return (
    <SettingRow
      name="batch"
      title={settingsProjectsBatch({ label })}
      line={hold ? state : (said ?? state)}
      error={error}
      below={
        hold &&
        isChoosing && (
          <SendBack
            members={members}
            busy={busy}
            onCancel={() => setChoosing(false)}
            onRefused={setError}
            onSend={(changes) =>
              answer(
                { action: 'send-back', head: hold.head, changes },
                {
                  busy: settingsProjectsBatchSending(),
                  done: settingsProjectsBatchSent({ count: changes.length }),
                },
              )
            }
          />
        )
      }
    >
      {hold && !isChoosing && (
        <span className="projects-batch-answers">
          <Button size="sm" disabled={busy !== null} onClick={() => setChoosing(true)}>
            {settingsProjectsBatchSendBack()}
          </Button>
          <Button
            size="sm"
            disabled={busy !== null}
            onClick={() =>
              answer(
                { action: 'try-again', head: hold.head },
                { busy: settingsProjectsBatchTrying(), done: settingsProjectsBatchTried() },
              )
            }
          >
            {busy ?? settingsProjectsBatchTryAgain()}
          </Button>
        </span>
      )}
    </SettingRow>
  );
}

/**
 * For failed checks the names are listed, as in "lint, test". Any other reason shows its own
 * detail, with general words only where the detail is null or undefined.
 */
function heldWords({ reason, checks, detail }: BatchHold): string {
  if (reason === 'checks') return settingsProjectsBatchHeldChecks({ checks: checks.join(', ') });
  return detail ?? settingsProjectsBatchHeldWay();
}

interface SendBackProps {
  readonly members: OpenBatch['members'];
  readonly busy: string | null;
  readonly onCancel: () => void;
  /**
   * Puts words on the row as its error; null takes them away again.
   */
  readonly onRefused: (words: string | null) => void;
  readonly onSend: (changes: { taskId: string; reason: string }[]) => Promise<void>;
}

/** The batch's changes, each with the reason that its crewmate reads. */
function SendBack({ members, busy, onCancel, onRefused, onSend }: SendBackProps) {
  // A key being there means that the change is ticked, even with an empty text. So {a: ''} is a
  // ticked change that still lacks its reason, while {} has nothing ticked.
  const [reasons, setReasons] = useState<Readonly<Record<string, string>>>({});
  // Every edit goes through here, so a complaint about the last try disappears as soon as
  // something is changed.
  const choose = (next: Readonly<Record<string, string>>) => {
    onRefused(null);
    setReasons(next);
  };
  // Sends nothing until at least one change is ticked and each ticked one has a reason. With {a: '
  // ', b: ' slow '} it refuses and names the key of a; once a is unticked, it sends b alone with
  // the reason "slow".
  const send = async () => {
    // Goes through the current members and not the stored reasons, so a change that has left the
    // batch since it was ticked isn't sent. The order is that of the batch.
    const chosen = members.filter(({ taskId }) => reasons[taskId] !== undefined);
    const unsaid = chosen.find(({ taskId }) => reasons[taskId]?.trim() === '');
    if (chosen.length === 0) return onRefused(settingsProjectsBatchNoChange());
    if (unsaid) return onRefused(settingsProjectsBatchNoReason({ key: unsaid.key }));
    // The fallback to an empty text is there for the types: both checks above have passed, so each
    // chosen change has a reason with something in it.
    await onSend(chosen.map(({ taskId }) => ({ taskId, reason: reasons[taskId]?.trim() ?? '' })));
  };
  return (
    <div className="projects-batch-changes">
      {members.map(({ taskId, key, title }) => {
        // Takes this change out of the reasons. Unticking stores the rest alone, which also
        // forgets what was typed, so ticking again starts with an empty field.
        const { [taskId]: reason, ...others } = reasons;
        return (
          <div key={taskId} className="projects-batch-change">
            <label>
              <input
                type="checkbox"
                checked={reason !== undefined}
                onChange={({ target }) => choose(target.checked ? { ...others, [taskId]: '' } : others)}
              />
              <bdi>{key}</bdi> {title}
            </label>
            {reason !== undefined && (
              <TextField
                autoFocus
                aria-label={settingsProjectsBatchReason({ key })}
                placeholder={settingsProjectsBatchReason({ key })}
                value={reason}
                onChange={({ target }) => choose({ ...others, [taskId]: target.value })}
              />
            )}
          </div>
        );
      })}
      <span className="projects-batch-answers">
        <Button size="sm" variant="ghost" disabled={busy !== null} onClick={onCancel}>
          {designCancel()}
        </Button>
        <Button size="sm" disabled={busy !== null} onClick={send}>
          {busy ?? settingsProjectsBatchSendBack()}
        </Button>
      </span>
    </div>
  );
}
