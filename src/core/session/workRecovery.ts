type WorkChannel = `amx:work:${string}`;

/** A change that a crewmate on a work computer asks its home for. */
type ChangeRecovery = readonly [
  /** The tool that asked for it. */
  tool: string,
  /** What it may have done. */
  change: string,
  /** What tells whether it did. */
  check: string,
];

/** Only what changes something has an entry. */
export const CHANGE_RECOVERY: Readonly<Partial<Record<WorkChannel, ChangeRecovery>>> = {
  'amx:work:report': [
    'report',
    'recorded your report',
    'Read your task with tasks and look for your report on its timeline before continuing. Do not repeat the report automatically.',
  ],
  'amx:work:progress': [
    'note_progress',
    'noted your progress',
    'Read your task with tasks and look for your note and plan on its timeline before continuing. Do not repeat the note automatically.',
  ],
  'amx:work:followup': [
    'file_followup',
    'filed a follow-up task',
    'Look for the follow-up by its title with tasks before continuing. Do not file it again automatically.',
  ],
  'amx:work:card': [
    'emit_card',
    'showed or revised your card',
    'Read your task with tasks and look for the card before continuing. Do not show it again automatically; to revise it, reuse its id.',
  ],
  'amx:work:open-change': [
    'open_change',
    'opened or edited your change',
    'Look for an open change of your branch with github_read before continuing. Do not open it again automatically.',
  ],
  'amx:work:check-change': [
    'check_change',
    "recorded your declaration about the change's checks",
    'Read the checks with check_change and no declaration before continuing. Do not repeat the declaration automatically.',
  ],
};

const READ_YOUR_TASK = 'Read your task with tasks before continuing. Do not repeat the change automatically.';

/** What a crewmate is told to look at when a change that it began has no kept answer. */
export function changeRecoveryCheck(channel: WorkChannel): string {
  return CHANGE_RECOVERY[channel]?.[2] ?? READ_YOUR_TASK;
}

/** Whether two opened tool lists are the same, in any order; each holds a name once. */
export function sameNames(left: readonly string[], right: readonly string[]): boolean {
  return left.length === right.length && right.every((name) => left.includes(name));
}
