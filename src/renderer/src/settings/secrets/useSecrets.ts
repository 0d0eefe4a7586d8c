import { useCallback, useEffect, useRef, useState } from 'react';
import { secretsWordsUnavailable } from '../../../../shared/i18n/messages.ts';
import type { SecretInput, SecretsAction, SecretsView } from '../../../../shared/records/secretsView.ts';
import { onResync } from '../../state/home/resyncReads.ts';
import { shellStore } from '../../state/shell.ts';

type Asked = Promise<SecretsView | undefined>;

export interface HeldSecrets {
  readonly view: SecretsView | null;
  readonly error: string | null;
  readonly isBusy: boolean;
  /** Each answers what is so then; nothing where the request failed. */
  readonly refresh: () => Asked;
  readonly act: (action: SecretsAction) => Asked;
  readonly put: (input: SecretInput) => Asked;
}

/** What the home says of the secrets. Each change answers the whole of it anew. */
export function useSecrets(): HeldSecrets {
  const [view, setView] = useState<SecretsView | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  const newest = useRef(0);
  const ask = useCallback(async (request: () => Promise<SecretsView>): Asked => {
    newest.current += 1;
    const turn = newest.current;
    setError(null);
    setBusy(true);
    try {
      const answer = await request();
      if (turn === newest.current) setView(answer);
      if (answer.offeredCard !== undefined) {
        const shell = shellStore.getState();
        shell.setView('home');
        shell.focusCard(answer.offeredCard);
      }
      return answer;
    } catch {
      // What a failed request says may quote what was typed.
      if (turn === newest.current) setError(secretsWordsUnavailable());
      return undefined;
    } finally {
      if (turn === newest.current) setBusy(false);
    }
  }, []);
  const refresh = useCallback(
    () =>
      ask(async () => {
        // The words of the last change say nothing to whoever only looks.
        const { message: _, ...view } = await ambrovex.secrets.view();
        return view;
      }),
    [ask],
  );
  useEffect(() => {
    void refresh();
    return onResync(refresh);
  }, [refresh]);
  return {
    view,
    error,
    isBusy,
    refresh,
    act: (action) => ask(() => ambrovex.secrets.action(action)),
    put: (input) => ask(() => ambrovex.secrets.put(input)),
  };
}
