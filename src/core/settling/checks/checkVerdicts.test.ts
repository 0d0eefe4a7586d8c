/*
 * Compares the card's words for one delivery with four failed checks, each taking another path
 * through the verdict code, then varies that delivery to see what silences main's note or the
 * whole card.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TaskDelivery } from '../../../shared/records/taskDelivery.ts';
import { checkVerdicts } from './checkVerdicts.ts';

const MINUTE_MS = 60_000;

test('a card says of each failed check whose fault it is, as far as anybody knows', () => {
  const headSha = 'new';
  const failed = (...names: readonly string[]) => ({
    headSha,
    items: names.map((name) => ({ name, state: 'failure' as const })),
  });
  // A verdict counts for the current head unless told otherwise. 'new one' was judged at 'old', so
  // its flake verdict must not show.
  const verdict = (check: string, classification: string, at = headSha) => {
    return { headSha: at, check, classification, evidence: 'The log' };
  };
  const delivery: TaskDelivery = {
    ...{ headSha, ci: 'red', checks: failed('own', 'odd <b>', 'main', 'new one') },
    ciRepair: {
      diagnoses: [
        verdict('own', 'own-regression'),
        verdict('odd <b>', 'solar'),
        verdict('new one', 'flake', 'old'),
      ],
    },
    mainChecks: { sha: 'f'.repeat(40), items: failed('main').items, at: 0, beside: headSha },
  };
  // Tags become bars and neighbouring bars merge, so only words and their order are compared. The
  // escaped name survives, as it holds no real angle bracket.
  const text = (of: TaskDelivery) =>
    checkVerdicts(of, 5 * MINUTE_MS)
      .replaceAll(/<[^>]+>/g, '|')
      .replaceAll(/\|+/g, '|');
  assert.equal(
    text(delivery),
    "|Checks that failed|own| |fails because of this change|odd &lt;b&gt;| |was judged: solar|main| |fails without this change too|Main's newest run of " +
      'this check failed too, at fffffff, read 5m ago, so the failure is outside this change; ' +
      "the app watches main's run of it.|new one| |has not been looked into yet|",
  );
  assert.match(checkVerdicts(delivery, 0), /<p class="amx-check-outside" data-check-outside="main">/);
  const behind = { ...delivery, mainChecks: { ...delivery.mainChecks, beside: 'old' } } as TaskDelivery;
  assert.doesNotMatch(text(behind), /Main's newest/);
  // Both must be empty: one isn't red, the other's checks belong to an earlier head.
  assert.equal(text({ ...delivery, ci: 'green' }) + text({ ...delivery, headSha: 'newer' }), '');
});
