/*
 * Asks for a check of a connection's models, runs it on a press and shows what failed. The check
 * itself comes from the caller, and the store's first-run state is loaded again after each
 * attempt, so whether the question stays is decided there and not by the result held here.
 */
import { useState } from 'react';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { customApiFailureWords } from '../../../shared/customApiFailure.ts';
import { formatList } from '../../../shared/i18n/language.ts';
import {
  accountsCustomApiCheckAgain,
  accountsCustomApiChecking,
  gateCheckAsk,
} from '../../../shared/i18n/messages.ts';
import type { FreshCheck } from '../../../shared/records/firstRun.ts';
import { Button } from '../design/index.ts';
import { shellStore } from '../state/shell.ts';

/** Has the models of a connection checked that only have to show that they still answer. */
export function FreshCheckAsk({ check: { accountId, models } }: { readonly check: FreshCheck }) {
  const [isChecking, setChecking] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const check = async () => {
    setChecking(true);
    setFailure(null);
    try {
      const { models: checked } = await ambrovex.accounts.custom.recheck(accountId);
      // The first failure stands for the rest: if the second and third of three models fail, the
      // line names the second.
      const failed = checked.find((model) => model.failure);
      if (failed?.failure)
        setFailure(`${failed.name ?? failed.id}: ${customApiFailureWords(failed.failure)}`);
    } catch (error) {
      setFailure(errorWords(error));
    }
    // Reached after a failure too, since the catch above turns the error into words and doesn't
    // throw it on.
    setChecking(false);
    await shellStore.getState().loadFirstRun();
  };
  return (
    <div className="gate-check" data-fresh-check={accountId}>
      <p>{gateCheckAsk({ models: formatList(models) })}</p>
      <Button variant="primary" disabled={isChecking} onClick={() => void check()}>
        {isChecking ? accountsCustomApiChecking() : accountsCustomApiCheckAgain()}
      </Button>
      {failure !== null && <p role="alert">{failure}</p>}
    </div>
  );
}
