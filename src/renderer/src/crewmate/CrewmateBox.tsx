/*
 * Shows how a crewmate stands, with a button that stops its turn, and holds the field for writing
 * to it. `CrewStatus` keeps just one thing itself, whether a stop is under way. `CrewmateBox`
 * keeps nothing: draft and notice live in the shell store under the task's id, so what was typed
 * outlasts the component. Sending passes only that id, not the words.
 */
import { useState } from 'react';
import { CONVERSE_TEXT_MAX_CHARS } from '../../../shared/cards/limits.ts';
import { characterCount } from '../../../shared/common/utf8.ts';
import {
  crewmateIdle,
  crewmateMessage,
  crewmateStop,
  crewmateStopping,
  crewmateTellNext,
  crewmateTo,
  crewmateToInterrupt,
  crewmateWaitsForYou,
  crewmateWorking,
} from '../../../shared/i18n/messages.ts';
import { editByKey } from '../composer/fieldEditing.ts';
import { Button, ComposerCount, ComposerCountAnnouncer, ComposerField } from '../design/index.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import type { CrewState } from './crewState.ts';

const LINE_CAP = 8;

/**
 * Functions rather than strings, so the wording is looked up at each drawing and not once at load.
 */
const STATES: Readonly<Record<CrewState, () => string>> = {
  working: crewmateWorking,
  waiting: crewmateWaitsForYou,
  idle: crewmateIdle,
};

/** How the crewmate stands, and what ends its turn. */
export function CrewStatus({ taskId, state }: { readonly taskId: string; readonly state: CrewState }) {
  // Keeps the button in place until the call settles, even if `state` leaves "working" before
  // that.
  const [isStopping, setStopping] = useState(false);
  const stop = async () => {
    setStopping(true);
    await shellStore.getState().stopCrewmate(taskId);
    setStopping(false);
  };
  // `aria-disabled` leaves the button focusable, so the keyboard doesn't lose its place while the
  // stop runs. It doesn't block clicks, which is why the handler is taken away too.
  return (
    <div className="crewmate-status" data-crew-status={state}>
      <span role="status">{STATES[state]()}</span>
      {(state === 'working' || isStopping) && (
        <>
          <Button size="sm" aria-disabled={isStopping} data-crew-stop onClick={isStopping ? undefined : stop}>
            {isStopping ? crewmateStopping() : crewmateStop()}
          </Button>
          {!isStopping && <span className="crewmate-quiet">{crewmateToInterrupt()}</span>}
        </>
      )}
    </div>
  );
}

/** The field in which the captain speaks to the crewmate itself. */
export function CrewmateBox({ taskId, onSend }: { readonly taskId: string; readonly onSend: () => void }) {
  // A task without a draft reads as an empty string, which keeps the field controlled from the
  // start.
  const words = useShellStore(({ crewmateDrafts }) => crewmateDrafts[taskId] ?? '');
  const notice = useShellStore(({ crewmateNotices }) => crewmateNotices[taskId]);
  const bindings = useShellStore((state) => state.bindings);
  // Read without subscribing, as these are only called; drafts, notices and bindings are what
  // redraw the box.
  const { setCrewmateDraft, sendToCrewmate } = shellStore.getState();
  // One count serves the limit, the counter and its announcer. It covers the untrimmed words,
  // since `canSend` trims only to turn down a blank message. A text of exactly the maximum may
  // still be sent.
  const length = characterCount(words);
  return (
    <div className="crewmate-box">
      <div className="crewmate-field">
        <span className="crewmate-prompt" aria-hidden="true">
          ❯
        </span>
        <ComposerField
          messageField="reply"
          dir="auto"
          aria-label={crewmateMessage()}
          placeholder={crewmateTellNext()}
          value={words}
          lineCap={LINE_CAP}
          canSend={words.trim() !== '' && length <= CONVERSE_TEXT_MAX_CHARS}
          onSend={() => {
            // Not awaited, so `onSend` runs at once and can't tell how the sending ended.
            void sendToCrewmate(taskId);
            onSend();
          }}
          onValue={(value) => setCrewmateDraft(taskId, value)}
          onKeyDown={(event) => editByKey(event, bindings)}
        />
        <ComposerCount length={length} max={CONVERSE_TEXT_MAX_CHARS} />
        <ComposerCountAnnouncer length={length} max={CONVERSE_TEXT_MAX_CHARS} />
        <span className="crewmate-quiet">{crewmateTo()}</span>
      </div>
      {notice && (
        <p className="crewmate-notice" role="alert" data-failed={notice.isFailure || undefined} dir="auto">
          {notice.text}
        </p>
      )}
    </div>
  );
}
