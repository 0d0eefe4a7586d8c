/*
 * Draws the rows that decide how one repository's finished work is delivered, checked and paid
 * for. It keeps no choices of its own: the values come from `repo`, and most rows hand a patch
 * with a single field to `choose`, whose result comes back as a new `repo`. Which deliveries can
 * be picked follows from the kind of host and from whether the work goes to somebody else's
 * project. The chosen delivery in turn decides which of the further rows appear.
 */
import { hasChangeRequests } from '../../../../shared/forge/forgeKinds.ts';
import { forgePlace } from '../../../../shared/forge/forgeOf.ts';
import { formatDate } from '../../../../shared/i18n/formats.ts';
import {
  settingsProjectsAutonomy,
  settingsProjectsAutonomyLine,
  settingsProjectsChanges,
  settingsProjectsChecks,
  settingsProjectsChecksLine,
  settingsProjectsChecksOff,
  settingsProjectsDelivery,
  settingsProjectsDeliveryBatch,
  settingsProjectsDeliveryLocal,
  settingsProjectsDeliveryLocalLine,
  settingsProjectsDeliveryNoBatches,
  settingsProjectsDeliveryNoHost,
  settingsProjectsDeliveryPull,
  settingsProjectsDeliveryPullLine,
  settingsProjectsRigor,
} from '../../../../shared/i18n/messages.ts';
import type { RepoPatch, RepoView } from '../../../../shared/records/repo.ts';
import { RIGORS } from '../../../../shared/records/workShape.ts';
import { RIGOR_CONSEQUENCES, RIGOR_WORDS } from '../../../../shared/words/taskPolicies.ts';
import { ChoicePills } from '../../design/index.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SwitchRow } from '../../settingRows/SwitchRow.tsx';
import { BatchRows, batchLine, useBatches } from './BatchRows.tsx';
import { CostLimitRow } from './CostLimitRow.tsx';
import { DisclosureRows } from './DisclosureRows.tsx';
import { ForkRow } from './ForkRow.tsx';
import { RunsOnRow } from './RunsOnRow.tsx';

const DAY = { day: 'numeric', month: 'short', year: 'numeric' } as const;

export interface RepoChoicesProps {
  readonly repo: RepoView;
  /**
   * Shown at the delivery row, the first one, whichever choice it came from.
   */
  readonly error: string | undefined;
  readonly choose: (patch: RepoPatch) => void;
}

/** How a repository's finished work is handled. Each choice shows at once. */
export function RepoChoices({ repo, error, choose }: RepoChoicesProps) {
  const { delivery, autonomy, rigor, costLimit, host, noChecks } = repo;
  // A repository without a host passes undefined here. The answer governs the pull request pill,
  // the checks row and, through `takesBatches`, the batch pill.
  const takesPulls = hasChangeRequests(host?.kind);
  const isLocal = delivery === 'local-only';
  const isBatched = delivery === 'queue-pr';
  // Somebody else's project takes contributions one by one.
  const takesBatches = takesPulls && !repo.contribution?.destination;
  // Called for each repository, also when it doesn't deliver in batches, because a hook can't
  // depend on a condition. The same view feeds the delivery line and `BatchRows`, so the two
  // agree.
  const batches = useBatches(repo.id);
  // The sentences below need a string, so a host that has no place to name gives an empty one.
  const place = forgePlace({ kind: host?.kind, host: host?.name }) ?? '';
  // The delivery line explains the present choice and, where it applies, why others are closed.
  // For example, `direct-pr` with a contribution destination on a host with change requests gives
  // the pull request sentence followed by the one about batches, while `local-only` without such a
  // host gives the local sentence followed by the one about the host. The checks, fork and
  // disclosure rows are left out for `local-only`. A fork and a destination are tested separately,
  // so both of their rows can show. The checks switch reads `noChecks`, where undefined means on,
  // but writes `requireChecks`; when off, the line gives the date held in `noChecks.at`.
  return (
    <SettingGroup title={settingsProjectsChanges()}>
      <SettingRow
        name="delivery"
        title={settingsProjectsDelivery()}
        line={
          isLocal
            ? [
                settingsProjectsDeliveryLocalLine(),
                ...(takesPulls ? [] : [settingsProjectsDeliveryNoHost()]),
              ].join(' ')
            : isBatched
              ? batchLine(batches, place)
              : [
                  settingsProjectsDeliveryPullLine({ place }),
                  ...(takesPulls && !takesBatches ? [settingsProjectsDeliveryNoBatches()] : []),
                ].join(' ')
        }
        error={error}
      >
        <ChoicePills
          label={settingsProjectsDelivery()}
          value={delivery}
          options={[
            { id: 'direct-pr', label: settingsProjectsDeliveryPull(), disabled: !takesPulls },
            { id: 'queue-pr', label: settingsProjectsDeliveryBatch(), disabled: !takesBatches },
            { id: 'local-only', label: settingsProjectsDeliveryLocal() },
          ]}
          onChange={(chosen) => choose({ delivery: chosen })}
        />
      </SettingRow>
      {isBatched && <BatchRows repo={repo} view={batches} choose={choose} />}
      <SettingRow name="rigor" title={settingsProjectsRigor()} line={RIGOR_CONSEQUENCES[rigor]()}>
        <ChoicePills
          label={settingsProjectsRigor()}
          value={rigor}
          options={RIGORS.map((id) => ({ id, label: RIGOR_WORDS[id]() }))}
          onChange={(chosen) => choose({ rigor: chosen })}
        />
      </SettingRow>
      <CostLimitRow limit={costLimit} choose={(chosen) => choose({ costLimit: chosen })} />
      <RunsOnRow repo={repo} />
      <SwitchRow
        name="autonomy"
        title={settingsProjectsAutonomy()}
        line={settingsProjectsAutonomyLine()}
        checked={autonomy}
        onChange={(on) => choose({ autonomy: on })}
      />
      {takesPulls && !isLocal && (
        <SwitchRow
          name="checks"
          title={settingsProjectsChecks()}
          line={
            noChecks
              ? settingsProjectsChecksOff({ date: formatDate(noChecks.at, DAY) })
              : settingsProjectsChecksLine()
          }
          checked={noChecks === undefined}
          onChange={(on) => choose({ requireChecks: on })}
        />
      )}
      {repo.contribution?.fork && !isLocal && <ForkRow repo={repo} />}
      {repo.contribution?.destination && !isLocal && <DisclosureRows repo={repo} choose={choose} />}
    </SettingGroup>
  );
}
