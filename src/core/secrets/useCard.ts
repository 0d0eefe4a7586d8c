/*
 * Builds the card on which the captain allows or refuses one use of secrets. `secretUseCard` joins
 * two HTML parts into the body: `asked`, which is open to read, and `checked`, which is folded
 * away. Which buttons appear depends on the facts, and each one gets its click owner from the
 * caller's `press`. The parts are plain strings put together without further treatment, so text
 * from outside has to be escaped where it is inserted.
 */
import { escapeCardText } from '../../shared/cards/text.ts';
import { hookClass } from '../../shared/codeNames.ts';
import { englishOf, type Said, said, saidMark } from '../../shared/i18n/said.ts';
import type { SecretEntry } from '../../shared/records/secretsView.ts';
import type { ClickOwner } from '../cards/cardClick.ts';
import type { HostCard, HostCardAction } from '../cards/hostCard.ts';
import { allVisible, commandLine } from './commandLine.ts';
import type { UseFacts } from './protectedSecrets.ts';
import { SHORT_READ_SECONDS } from './readPermissions.ts';

/** How the ids of these cards begin; the rest is the use's request id. */
export const SECRET_USE_CARD = 'card-secrets-use-';

/** What each button of such a card means, by its id. */
export const USE_CHOICES = ['allow-once', 'allow-reads', 'allow-always', 'deny'] as const;
/**
 * Taken from the list above, so a choice added there widens the type as well.
 */
export type UseChoice = (typeof USE_CHOICES)[number];

export interface UseCardInput {
  readonly request: string;
  readonly task?: { readonly id: string; readonly title: string } | undefined;
  readonly facts: UseFacts;
  /** Why the card came back, or what this computer lacks. */
  readonly notice?: Said | undefined;
  readonly press: (choice: UseChoice) => ClickOwner;
}

/** Shows the captain exactly what would run or be sent, and with which secrets. */
export function secretUseCard({ request, task, facts, notice, press }: UseCardInput): HostCard {
  const named = secretsFact(facts.secrets.map(({ entry }) => labelOf(entry)));
  // Uses one id for both the button and its `press`, so a button can't be wired to another choice.
  const choice = (id: UseChoice, label: Said, more: Partial<HostCardAction> = {}): HostCardAction => ({
    ...{ id, label, ...more },
    press: press(id),
  });
  // The words count minutes, the constant seconds: 120 would read as 2.
  const time = said('secretsMinutes', { count: SHORT_READ_SECONDS / 60 });
  // Allowing once and refusing are offered on every card. Short reads need a request that is
  // eligible for them, and allowing for good needs a run with a known operation, so a plain
  // request never gets that button. The task's id and who answers are set just when a task asked.
  return {
    id: SECRET_USE_CARD + request,
    title: said(task ? 'secretsGiveTask' : 'secretsGiveApp', { secrets: named }),
    meta: task?.title ?? englishOf(said('secretsCardMeta')),
    ...(task && ({ taskId: task.id, answeredBy: 'crewmate' } as const)),
    body: [
      notice ? saidMark(notice, 'p', 'role="status"') : '',
      task
        ? saidMark(said('secretsWhoTask', { task: task.title }), 'p')
        : saidMark(said('secretsWhoApp'), 'p'),
      asked(facts),
      checked(facts),
    ].join(''),
    actions: [
      choice('allow-once', said('secretsAllowOnce'), { default: true }),
      ...(facts.request?.shortReadEligible
        ? [choice('allow-reads', said('secretsAllowReads', { time }))]
        : []),
      ...(facts.run && facts.operation ? [choice('allow-always', said('secretsAllowAlways'))] : []),
      choice('deny', said('secretsDontAllow'), { declines: true }),
    ],
  };
}

/**
 * A label `Token` with the environment `staging` reads `Token (staging)`; without an environment
 * the label stands alone.
 */
export function labelOf({ label, environment }: Pick<SecretEntry, 'label' | 'environment'>): string {
  return environment ? `${label} (${environment})` : label;
}

/**
 * One or two names are spelled out, and from three on just the number is told. An empty list falls
 * through to the form for one, with an empty name.
 */
export function secretsFact(names: readonly string[]): Said {
  const [first = '', second = ''] = names;
  if (names.length > 2) return said('secretsApprovalNamedMany', { count: names.length });
  return names.length === 2
    ? said('secretsApprovalNamedTwo', { first, second })
    : said('secretsApprovalNamedOne', { name: first });
}

/** What the captain reads without unfolding anything. */
function asked({ secrets, reason, run, request }: UseFacts): string {
  // Where the secret goes in through a variable, the variable is named next to it; otherwise the
  // label is all there is.
  const goesIn = secrets.map(({ entry, variable }) => {
    const name = `<strong>${escapeCardText(labelOf(entry))}</strong>`;
    return variable === undefined
      ? `<li>${name}</li>`
      : `<li>${name} ${saidMark(said('secretsGoesInAs'))} <code>${escapeCardText(variable)}</code></li>`;
  });
  // A run is looked at first, then a request. With neither, the list holds at most the reason.
  const rows = run
    ? [
        row('secretsLabelRuns', `<code>${escapeCardText(runLine(run))}</code>`),
        row('secretsLabelFolder', `<code>${escapeCardText(allVisible(run.cwd))}</code>`),
      ]
    : request
      ? [
          row('secretsLabelRequest', escapeCardText(request.operation)),
          row('secretsLabelSendsTo', `<code>${escapeCardText(request.destination)}</code>`),
        ]
      : [];
  return [
    saidMark(said('secretsRequested'), 'h3'),
    `<ul>${goesIn.join('')}</ul>`,
    `<dl>${rows.join('')}${reason === '' ? '' : row('secretsLabelReason', escapeCardText(reason))}</dl>`,
    saidMark(said(run ? 'secretsCoverExact' : 'secretsCoverRequest'), 'p', `class="${hookClass('muted')}"`),
  ].join('');
}

/**
 * The first argument is replaced by the executable's path: `git push` found at `/usr/bin/git` is
 * shown with that full path, so the captain sees which file would run and not just the name it was
 * called by.
 */
function runLine({ executable, argv, cwd }: NonNullable<UseFacts['run']>): string {
  return commandLine([executable.path, ...argv.slice(1)], cwd);
}

/** Everything that was checked, and what could not be. */
function checked({ secrets, run, request }: UseFacts): string {
  const versions = secrets.map(({ entry }) => {
    const version = said('secretsCheckedVersion', { ref: entry.ref, version: String(entry.version) });
    return `<li>${escapeCardText(labelOf(entry))} · ${saidMark(version)}</li>`;
  });
  // A use without an interpreter or script gives an empty string, which leaves no trace in the
  // joined rows.
  const file = (label: FileLabel, fact: { readonly path: string; readonly copied: boolean } | undefined) => {
    if (!fact) return '';
    const path = escapeCardText(fact.path);
    return row(label, fact.copied ? saidMark(said('secretsCopyKept', { path: fact.path })) : path);
  };
  // A request shows its method here, under the same label that carries its operation in the open
  // part.
  const rows = run
    ? [
        file('secretsLabelFile', run.executable),
        file('secretsLabelInterpreter', run.interpreter),
        file('secretsLabelScript', run.script),
      ]
    : [request ? row('secretsLabelRequest', escapeCardText(request.method)) : ''];
  // The note on what could not be checked is added for runs alone.
  return [
    `<details>${saidMark(said('secretsCheckedAll'), 'summary')}`,
    `${saidMark(said('secretsCheckedSecrets'), 'h4')}<ul>${versions.join('')}</ul>`,
    `<dl>${rows.join('')}</dl>`,
    run ? saidMark(said('secretsNotChecked'), 'p') : '',
    '</details>',
  ].join('');
}

type FileLabel = 'secretsLabelFile' | 'secretsLabelInterpreter' | 'secretsLabelScript';

/**
 * Puts `value` into the markup as it is, because callers pass finished HTML such as a `<code>`
 * element. Plain text must go through `escapeCardText` before it gets here.
 */
function row(
  label:
    | FileLabel
    | 'secretsLabelRuns'
    | 'secretsLabelFolder'
    | 'secretsLabelRequest'
    | 'secretsLabelSendsTo'
    | 'secretsLabelReason',
  value: string,
): string {
  return `${saidMark(said(label), 'dt')}<dd>${value}</dd>`;
}
