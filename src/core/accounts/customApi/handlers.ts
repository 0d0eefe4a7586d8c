/*
 * Answers the `amx:accounts:custom:` requests by passing them to the custom connections and the
 * connection file. Beyond passing on, it turns a failed model listing into an answer and keeps a
 * save from replacing an account that is at work.
 */
import { customApiNotSaved, customApiWorkRuns } from '../../../shared/i18n/messages.ts';
import { handlers } from '../../dispatcher/handlers.ts';
import { CustomApiError } from '../../pi/customApi/customApiError.ts';
import type { ConnectionFile } from './connectionFile.ts';
import type { CustomConnections } from './customConnections.ts';

export interface CustomApiServices {
  readonly customConnections: CustomConnections;
  readonly connectionFile: ConnectionFile;
  readonly steerwright: { isBusy(): boolean; boundAccount(): string | undefined };
  readonly settings: { getSteerwrightAccount(): string | null };
  readonly supervisor: {
    readonly members: { readonly sessions: { accountHasActiveTurns(accountId: string): boolean } };
  };
}

export function customApiHandlers({
  customConnections,
  connectionFile,
  steerwright,
  settings,
  supervisor,
}: CustomApiServices) {
  const isWorking = (accountId: string) =>
    supervisor.members.sessions.accountHasActiveTurns(accountId) || thinksOn(accountId);
  // The bound account goes before the one in the settings. When neither is there the comparison is
  // with null, which equals no account id.
  const thinksOn = (accountId: string) =>
    steerwright.isBusy() && (steerwright.boundAccount() ?? settings.getSteerwrightAccount()) === accountId;
  return handlers({
    'amx:accounts:custom:list': () => [...customConnections.views()],
    'amx:accounts:custom:prepare': (draft) => customConnections.prepare(draft),
    async 'amx:accounts:custom:models'(draftId) {
      try {
        return { models: [...(await customConnections.listModels(draftId))] };
      } catch (error) {
        // A `CustomApiError` reaches the form as a category beside an empty list; other errors,
        // such as that of a draft that is gone, still reject.
        if (error instanceof CustomApiError) return { models: [], failure: error.category };
        throw error;
      }
    },
    'amx:accounts:custom:check': (draftId) => customConnections.check(draftId),
    async 'amx:accounts:custom:save'(draftId, paused) {
      const replaced = customConnections.replacement(draftId);
      // Asked before `save`, which disables the replaced account and waits for it to settle. A
      // draft that replaces nothing skips this.
      if (replaced !== undefined && isWorking(replaced)) throw new Error(customApiWorkRuns());
      const accountId = await customConnections.save(draftId, paused);
      connectionFile.reapply();
      // Looked up afresh by id, since `save` answers only the id; an account without a readable
      // connection has no view.
      const view = customConnections.views().find((one) => one.accountId === accountId);
      if (!view) throw new Error(customApiNotSaved());
      return view;
    },
    'amx:accounts:custom:recheck': (accountId, only) => customConnections.recheck(accountId, only),
    'amx:accounts:custom:review': (destination, _mode, pem) => customConnections.review(destination, pem),
    'amx:accounts:custom:file': () => connectionFile.reapply(),
    'amx:accounts:custom:file:set': (path) => connectionFile.choose(path),
  });
}
