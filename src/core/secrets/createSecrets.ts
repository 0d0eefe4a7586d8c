/*
 * Builds everything that deals with secrets around one SecretsOwner and hands out the ways to
 * reach it: the services for the app, a catalog of names, the app's own keys, and a command bound
 * to one task. Uses, asks and brings report what ended through wakes in the inbox, and secretNews
 * tells listeners which task has one. The owner and the uses need each other, so the owner reaches
 * the uses through callbacks that may run only once both exist. Closing steps run in reverse order
 * of their registration.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import { Listeners } from '../common/listeners.ts';
import type { AppPaths } from '../common/paths.ts';
import { whilePersonAnswers } from '../dispatcher/settingsTurn.ts';
import type { HostCapabilities } from '../host.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { OnceWake } from '../wakes/wake.ts';
import { appKeysOf } from './appKeys.ts';
import { SecretApprovers } from './approvers.ts';
import type { SecretBroker, SecretsCatalog, SecretsCommand } from './contract.ts';
import { SecretRecovery } from './recovery.ts';
import { SECRET_ASKS_FILE, SecretAsks } from './secretAsks.ts';
import { SecretBrings } from './secretBrings.ts';
import type { UseIntent } from './secretRequests.ts';
import { SecretsOwner } from './secretsOwner.ts';
import { SecretsSettings } from './secretsSettings.ts';
import { SecretUses } from './secretUses.ts';

export interface SecretsGround {
  readonly host: Pick<
    HostCapabilities,
    'secretCustody' | 'freshAuthentication' | 'secretClipboard' | 'secretRecoveryFiles'
  >;
  readonly paths: Pick<AppPaths, 'userData'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly tasks: TaskService;
  readonly cards: Pick<CardService, 'hostCards'>;
  readonly inbox: Pick<InboxStore, 'enqueueNews' | 'enqueueSteerOnce' | 'woken'>;
  readonly agentPrograms: AgentPrograms;
  readonly closing: AsyncDisposableStack;
}

/**
 * Reached through `later()` only when the devices are listed, so the pairing may be built after
 * the secrets.
 */
export interface SecretsAwaits {
  readonly devicePairing: { readonly list: () => readonly { readonly id: string; readonly name: string }[] };
}

/** The person's secrets: sealed, used only as they allow, and never seen by an agent. */
export function createSecrets(ground: SecretsGround, later: () => SecretsAwaits) {
  const { host, paths, ticker, tasks, cards, inbox, agentPrograms, closing } = ground;
  const { now } = ticker;
  const { hostCards } = cards;
  const dir = dataPath(paths.userData, 'secrets');
  const copies = join(dir, 'checked-tools');
  // Copies of an earlier run go before the brings below are given the same folder. `force` lets a
  // folder pass that doesn't exist yet.
  rmSync(copies, { recursive: true, force: true });
  const authentication = host.freshAuthentication;
  const custody = host.secretCustody?.({ store: 'secrets' });
  /** The tasks whose lanes have something new. */
  const secretNews = new Listeners<[taskId: string]>();
  let isClosing = false;
  // What ends with the app is told by the next start.
  closing.defer(() => {
    isClosing = true;
  });
  const tell = (taskId: string, wake: OnceWake) => {
    if (isClosing) return;
    // A wake that the inbox already knows by its `once` key ends here, so the listeners aren't
    // told twice either.
    if (inbox.woken(taskId, wake.once)) return;
    // The wake is queued before the listeners hear of it, so whoever looks on the news finds it.
    inbox.enqueueSteerOnce(taskId, wake);
    secretNews.tell(taskId);
  };
  // Asks for the custody anew with `interactive`, unlike the one above. A host without custody, or
  // whose custody has no unlock, gives false and doesn't throw.
  const unlock = () =>
    whilePersonAnswers(
      async () => (await host.secretCustody?.({ store: 'secrets', interactive: true }).unlock?.()) ?? false,
    );
  // Still empty when the owner receives it; registerSecretBroker fills it later under each
  // broker's name.
  const brokers = new Map<string, SecretBroker>();
  // The types of `owner` and `uses` are written out because each one's initializer refers to the
  // other.
  const owner: SecretsOwner = new SecretsOwner({
    ...{ dir, custody, agentPrograms, now, fetch, brokers },
    environment: hostEnv,
    confirm: authentication,
    // `uses` is read only when the callback runs. A call from within the owner's constructor would
    // throw, since the constant isn't initialized yet.
    changed: (receipt, intent) => uses.changed(receipt, intent),
    opened: (opened) => uses.tellRestored(opened),
  });
  // Registered before the closing of the brings and the settings, so it runs after both, and they
  // can still use the owner while they close.
  closing.defer(() => owner.letGo());
  const uses: SecretUses = new SecretUses({ owner, tasks, hostCards, authentication, unlock, tell });
  const asks = new SecretAsks({
    ...{ owner, tasks, hostCards, unlock },
    file: join(dir, SECRET_ASKS_FILE),
    tell: (asker, ended, once) => {
      const wake = {
        facts: { kind: 'secret-ask-ended', ...ended },
        once: `secret-ask:${once}`,
      } as const;
      // An ask without an asker belongs to no task, so its end goes to the app's own recipient and
      // secretNews stays silent.
      if (asker === undefined) inbox.enqueueNews(STEERWRIGHT_RECIPIENT, wake, 'agent');
      else tell(asker, wake);
    },
  });
  const brings = new SecretBrings({
    ...{ owner, uses, tasks, hostCards, agentPrograms, copies, now, unlock },
    environment: hostEnv,
    // The prefix keeps the keys apart: an ask and a bring that both end under "x" give
    // "secret-ask:x" and "secret-bring:x", and neither hides the other.
    tell: (task, ended, once) =>
      tell(task, { facts: { kind: 'secret-bring-ended', ...ended }, once: `secret-bring:${once}` }),
  });
  closing.defer(() => brings.close());
  const approvers = new SecretApprovers({
    owner,
    hostCards,
    pairedDevices: () => later().devicePairing.list(),
    now,
  });
  const recovery = new SecretRecovery({
    ...{ owner, dir, custody, authentication, now },
    files: host.secretRecoveryFiles,
  });
  const settings = new SecretsSettings({
    ...{ owner, uses, approvers, dir, authentication, unlock },
    clipboard: host.secretClipboard,
    recovery: { backUp: () => recovery.backUp(), restore: () => recovery.restoreChosen() },
  });
  closing.defer(() => settings.close());
  const secretsCatalog: SecretsCatalog = {
    list: async () => {
      const opened = await owner.ready();
      // A string means that the secrets aren't open, such as "locked". The list is then empty,
      // which doesn't prove that nothing is kept.
      return typeof opened === 'string' ? [] : opened.secrets.list();
    },
  };
  return {
    secrets: { owner, settings, uses, asks, brings, approvers },
    secretNews,
    secretsCatalog,
    appKeys: appKeysOf(owner, now),
    /** Takes an owner of outside requests for good, also before the secrets are first opened. */
    registerSecretBroker: (broker: SecretBroker) => {
      // The first owner of a name stays. Replacing it silently would send requests meant for one
      // broker to another.
      if (brokers.has(broker.name)) throw new Error('Duplicate secret broker.');
      brokers.set(broker.name, broker);
    },
    /** What a task's shell can ask, on this computer or another one. */
    secretsFor: (task: string, computer?: string): SecretsCommand => {
      // The task is fixed here and not taken from what the shell sends. Without a computer the key
      // is left out altogether, so "T1" gives just { task: 'T1' }.
      const asker: Omit<UseIntent, 'id'> = { task, ...(computer !== undefined && { computer }) };
      return {
        inject: (injection) => uses.inject(asker, injection),
        broker: (use) => uses.broker(asker, use),
        // An id counts only together with its asker, so two tasks may both use "a" and each
        // withdraws its own.
        cancel: (id) => uses.cancel({ ...asker, id }),
        askToKeep: (ask) => asks.askToKeep(task, ask),
        cancelAsk: async (id) => asks.cancelAsk(task, id),
        bring: (request, cwd) => brings.bring(task, request, cwd),
        receipts: async () => uses.receipts(asker),
        check: (use) => uses.check(asker, use),
      };
    },
  };
}

export type SecretsArea = ReturnType<typeof createSecrets>;
