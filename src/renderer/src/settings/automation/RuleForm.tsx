/*
 * Edits an automation as a draft of plain field values and turns it into a spec on each render.
 * Three pieces of state carry the work: the values last saved, the draft on screen, and the
 * revision of the rule both were read from. The prompt, time and project fields all report through
 * one change function, and the preview reads the same draft and spec. Submitting an unsaved rule
 * or a draft opens a review first, and only the review's button saves with enable set; a rule past
 * that state is saved directly. What the save call returns becomes the new baseline.
 */
import { type FormEvent, useRef, useState } from 'react';
import { sameValue } from '../../../../shared/common/sameValue.ts';
import {
  automationTurnOnAsk,
  designSave,
  settingsAutomationDiscard,
  settingsAutomationInsert,
  settingsAutomationName,
  settingsAutomationNameHint,
  settingsAutomationNext,
  settingsAutomationNoProject,
  settingsAutomationPreview,
  settingsAutomationProject,
  settingsAutomationProjectGone,
  settingsAutomationPrompt,
  settingsAutomationPromptSent,
  settingsAutomationSaveDraft,
  settingsAutomationTokenEvents,
  settingsAutomationTokenMissed,
  settingsAutomationTokenTime,
  settingsAutomationTokenZone,
} from '../../../../shared/i18n/messages.ts';
import type {
  AutomationEvent,
  AutomationRule,
  AutomationSpec,
} from '../../../../shared/records/automation.ts';
import type { ProjectView } from '../../../../shared/records/repo.ts';
import {
  automationDateWords,
  automationZoneOf,
  previewPrompt,
} from '../../../../shared/words/automations.ts';
import { SCHEDULE_DETAILS, type ScheduleDetailId } from '../../../../shared/words/scheduleDetails.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, Disclosure, TextField } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import { RuleReview } from './RuleReview.tsx';
import { draftOf, type RuleDraft, redrafted, saveOf, specOf } from './ruleDraft.ts';
import { useComingRuns } from './useAutomations.ts';
import { Field, WhenFields } from './WhenFields.tsx';

export interface RuleFormProps {
  /** Absent for a new rule. */
  readonly rule?: AutomationRule | undefined;
  readonly events: readonly AutomationEvent[];
  readonly projects: readonly ProjectView[];
  /**
   * Called after each save that succeeds, a draft's included, with the rule as the save call
   * returned it.
   */
  readonly onSaved: (rule: AutomationRule) => void;
}

/**
 * Holds functions rather than strings, so the words are looked up when a button is drawn and not
 * once at load. The Record type makes a detail id without words a compile error.
 */
const DETAIL_WORDS: Readonly<Record<ScheduleDetailId, () => string>> = {
  time: settingsAutomationTokenTime,
  zone: settingsAutomationTokenZone,
  missed: settingsAutomationTokenMissed,
  events: settingsAutomationTokenEvents,
};

/** What an automation sends, and when. A new one, or a draft, runs only once the captain has turned it on. */
export function RuleForm({ rule, events, projects, onSaved }: RuleFormProps) {
  // The baseline that the draft is compared with and that discarding returns to. The initializer
  // runs on the first render only; later versions of the rule come in through the revision check
  // below.
  const [saved, setSaved] = useState(() => draftOf(rule));
  const [draft, setDraft] = useState(saved);
  // Tells which version of the rule the baseline and the draft came from. It stays undefined for a
  // new rule, so the check below does not fire until a rule is passed in.
  const [revision, setRevision] = useState(rule?.revision);
  const [error, setError] = useState<string | null>(null);
  const [isSaving, setSaving] = useState(false);
  const [reviewed, setReviewed] = useState<AutomationSpec | null>(null);
  // State is set during render, so React renders again with the new values before it draws the
  // fields below. The condition must turn false on that second pass, which is why the revision is
  // stored here: going from 3 to 4, the first pass stores 4 and the next finds 4 equal to 4.
  // Without that, the form would render without end.
  if (rule?.revision !== revision) {
    const now = draftOf(rule);
    setRevision(rule?.revision);
    setSaved(now);
    // Although setSaved was just called, the saved variable still holds the old baseline for the
    // rest of this render. All three versions are therefore at hand: what is on screen, what it
    // started from, and what the rule says now.
    setDraft(redrafted(draft, saved, now));
  }
  // Every field edits through here. The updater merges into the latest draft, so two changes in
  // one event both count, and an error from an earlier attempt goes away at the next edit.
  const change = (changes: Partial<RuleDraft>) => {
    setError(null);
    setDraft((before) => ({ ...before, ...changes }));
  };
  // A string here means the draft does not make a spec yet, and its words are what save shows as
  // the error. Each use below tells the two apart with typeof.
  const spec = specOf(draft);
  // Compares contents, so typing a letter and deleting it again leaves the form unchanged and its
  // save button disabled.
  const isChanged = !sameValue(draft, saved);
  const isDraft = rule === undefined || rule.state === 'draft';

  // Serves all the buttons: false keeps the rule's state out of the request, true comes only from
  // the review. A draft without a spec stops here, before anything is sent.
  const save = async (enable: boolean) => {
    if (typeof spec === 'string') {
      setError(spec);
      return;
    }
    setSaving(true);
    setError(null);
    try {
      // Spreading false adds no keys, so a plain save sends no enable field at all, rather than
      // one set to false.
      const kept = await ambrovex.automation.save({
        ...saveOf(draft, spec, rule?.id),
        ...(enable && { enable }),
      });
      // The review closes on failure as well as on success, because the error is drawn in the form
      // and not in the dialog.
      setReviewed(null);
      // Baseline and draft are both rebuilt from what was kept, not from what was typed, so they
      // match again and the form counts as unchanged even if the saved rule differs from the
      // input.
      setSaved(draftOf(kept));
      setDraft(draftOf(kept));
      onSaved(kept);
    } catch (problem) {
      setReviewed(null);
      setError(failureWords(problem));
    } finally {
      setSaving(false);
    }
  };
  // The browser's own form submission would reload the page, so it is stopped first. A draft with
  // a spec and some prompt text goes to review. One whose spec is a string falls through to save,
  // which shows that string; one with a blank prompt is passed on without enable. Pressing Enter
  // in a single-line field takes this same path.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (isDraft && typeof spec !== 'string' && draft.prompt.trim() !== '') setReviewed(spec);
    else void save(false);
  };
  return (
    <form className="automation-form" onSubmit={submit}>
      <Field label={settingsAutomationName()}>
        {(id) => (
          <TextField
            id={id}
            value={draft.name}
            maxLength={120}
            placeholder={settingsAutomationNameHint()}
            onChange={({ target }) => change({ name: target.value })}
          />
        )}
      </Field>
      <PromptField draft={draft} change={change} />
      <WhenFields draft={draft} events={events} change={change} />
      {projects.length > 0 && <ProjectField draft={draft} projects={projects} change={change} />}
      <Preview draft={draft} spec={typeof spec === 'string' ? undefined : spec} />
      <SettingError error={error} surface="automation" />
      <div className="automation-buttons">
        {isDraft ? (
          <>
            <Button type="submit" variant="primary" disabled={isSaving}>
              {automationTurnOnAsk()}
            </Button>
            <Button disabled={!isChanged} pending={isSaving && !reviewed} onClick={() => void save(false)}>
              {settingsAutomationSaveDraft()}
            </Button>
          </>
        ) : (
          <Button type="submit" variant="primary" disabled={!isChanged} pending={isSaving}>
            {designSave()}
          </Button>
        )}
        {isChanged && (
          <Button
            variant="ghost"
            onClick={() => {
              // The error belongs to the values being thrown away, so it goes with them. No
              // request is made; the baseline is simply put back.
              setError(null);
              setDraft(saved);
            }}
          >
            {settingsAutomationDiscard()}
          </Button>
        )}
      </div>
      {reviewed && (
        <RuleReview
          spec={reviewed}
          prompt={draft.prompt}
          events={events}
          pending={isSaving}
          onTurnOn={() => void save(true)}
          onClose={() => setReviewed(null)}
        />
      )}
    </form>
  );
}

interface DraftProps {
  readonly draft: RuleDraft;
  readonly change: (changes: Partial<RuleDraft>) => void;
}

/**
 * A text box with buttons that put schedule details into it. The ref is needed because the
 * selection lives in the DOM element, not in the draft.
 */
function PromptField({ draft, change }: DraftProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  /** The detail takes the place of what is selected. */
  const insert = (token: string) => {
    // With nothing selected both ends are the caret, so the token is inserted there. For the
    // prompt "Check now" with "now" selected, from is 6 and to is 9; a token "{x}" gives "Check
    // {x}" with the caret at 6 + 3 = 9. The zeros stand in when the element is not mounted.
    const { selectionStart: from = 0, selectionEnd: to = 0 } = field.current ?? {};
    change({ prompt: draft.prompt.slice(0, from) + token + draft.prompt.slice(to) });
    // The new text reaches the textarea only after React has rendered, and replacing its value can
    // move the caret. Waiting a frame puts the caret after the token, and focus returns from the
    // button that was clicked.
    requestAnimationFrame(() => {
      field.current?.focus();
      field.current?.setSelectionRange(from + token.length, from + token.length);
    });
  };
  // Time and zone are offered for every kind. The events detail appears only for event rules, and
  // the missed detail only for the others.
  const details = SCHEDULE_DETAILS.filter(({ id }) =>
    id === 'events' ? draft.kind === 'event' : id !== 'missed' || draft.kind !== 'event',
  );
  return (
    <Field label={settingsAutomationPrompt()}>
      {(id) => (
        <>
          <textarea
            ref={field}
            id={id}
            className="kit-field"
            rows={4}
            value={draft.prompt}
            onChange={({ target }) => change({ prompt: target.value })}
          />
          <div className="automation-details">
            <span>{settingsAutomationInsert()}</span>
            {details.map(({ id: detail, token }) => (
              <Button key={detail} size="sm" title={token} onClick={() => insert(token)}>
                {DETAIL_WORDS[detail]()}
              </Button>
            ))}
          </div>
        </>
      )}
    </Field>
  );
}

function ProjectField({ draft, projects, change }: DraftProps & Pick<RuleFormProps, 'projects'>) {
  const { projectId } = draft;
  // A project that is no longer in the list still needs an option, or the select would hold a
  // value that matches none. An empty id means no project and is not counted as gone.
  const isGone = projectId !== '' && !projects.some(({ id }) => id === projectId);
  return (
    <Field label={settingsAutomationProject()}>
      {() => (
        <SettingSelect
          label={settingsAutomationProject()}
          value={projectId}
          options={[
            { value: '', label: settingsAutomationNoProject() },
            ...(isGone ? [{ value: projectId, label: settingsAutomationProjectGone() }] : []),
            ...projects.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onChange={(chosen) => change({ projectId: chosen })}
        />
      )}
    </Field>
  );
}

function Preview({ draft, spec }: { readonly draft: RuleDraft; readonly spec: AutomationSpec | undefined }) {
  // Runs before the early return because hooks must be called on each render, so it is handed
  // undefined when the draft makes no spec.
  const coming = useComingRuns(spec);
  if (spec === undefined || coming === null || draft.prompt.trim() === '') return null;
  // Dates are worded in the zone of the spec, which may differ from the one this window runs in.
  const dates = coming.map((at) => automationDateWords(at, automationZoneOf(spec)));
  return (
    <Disclosure label={settingsAutomationPreview()}>
      <div className="automation-preview">
        {dates.length > 0 && <p>{settingsAutomationNext({ dates: dates.join(' · ') })}</p>}
        <strong>{settingsAutomationPromptSent()}</strong>
        <pre>{previewPrompt(spec, draft.prompt, coming, Date.now())}</pre>
      </div>
    </Disclosure>
  );
}
