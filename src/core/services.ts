import { join } from 'node:path';
import type { ZwEvent } from '../shared/records/event.ts';
import { WELCOME_NOTE } from '../shared/welcome/welcomeNote.ts';
import { NO_QUOTA, type QuotaReader } from './accounts/accountReader.ts';
import { createAccounts } from './accounts/createAccounts.ts';
import { SignIns } from './accounts/signIns.ts';
import { keepActivity } from './activity/activityFeed.ts';
import { followActivityRun } from './activity/activityRun.ts';
import { initAttachmentsDir } from './attachments/attachments.ts';
import { initOverflowDir } from './attachments/overflow.ts';
import { closeAnsweredTask } from './cards/answerTasks.ts';
import { syncCaptainGate } from './cards/captainGate.ts';
import { CardActions } from './cards/cardActions.ts';
import type { CardServiceHost } from './cards/cardHost.ts';
import { CardService } from './cards/cardService.ts';
import { Ticker } from './clock/ticker.ts';
import { tickPeriodFor } from './clock/tickPeriod.ts';
import { appPathsFor } from './common/paths.ts';
import { ConversationThread } from './conversation/conversationThread.ts';
import type { CoreEventBus } from './events.ts';
import { FirstRunService } from './firstRun/firstRun.ts';
import type { HostCapabilities } from './host.ts';
import { ShellPreferencesService } from './preferences/shellPreferences.ts';
import { RecordReader } from './recordReads/recordReader.ts';
import { SqlReader } from './sql/sqlReader.ts';
import { createSteerwright } from './steerwright/createSteerwright.ts';
import { ActivityStore } from './storage/activityStore.ts';
import { CardStore } from './storage/cards/cardStore.ts';
import { type AppDatabase, DATABASE_FILE } from './storage/database.ts';
import { DecisionStore } from './storage/decisionStore.ts';
import { openInbox } from './storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from './storage/inbox/recipients.ts';
import { ScheduleStore } from './storage/schedules/scheduleStore.ts';
import type { SettingsStore } from './storage/settings/settingsStore.ts';
import { UsageStore } from './storage/usage/usageStore.ts';
import { operationTrail } from './tasks/activity.ts';
import { TaskService } from './tasks/taskService.ts';
import { createPageOpener } from './windows/openExternal.ts';
import { OwnWindow } from './windows/ownWindow.ts';
import { Presence } from './windows/presence.ts';
import { SomeoneHere } from './windows/someoneHere.ts';
import { NO_VIEW_WINDOWS, type ViewWindows } from './windows/viewWindows.ts';

/** What a core is built over. */
export interface CoreGround {
  readonly host: HostCapabilities;
  readonly db: AppDatabase;
  readonly events: CoreEventBus;
  /** Whoever holds something open registers its end here; the ends run in reverse order when the core stops. */
  readonly closing: AsyncDisposableStack;
  readonly settings: SettingsStore;
  readonly speak: (language: string | undefined) => void;
}

/** Every service of the home, by the name that handlers and wiring know it under. */
export type CoreServices = ReturnType<typeof createServices>;

/**
 * Builds every service. Each takes only what is built above it; where two need each other, the later half is handed over
 * in `wireServices`.
 */
export function createServices({ host, db, events, closing, settings, speak }: CoreGround) {
  const { emit } = events;
  const broadcastEvent = (event: ZwEvent) => emit('amx:event', event);
  const paths = appPathsFor(host.app.userDataDir);
  const ticker = new Ticker({ periodMs: tickPeriodFor(host.app.packaged, process.env) });
  const inbox = openInbox(db, ticker.now);
  const activity = keepActivity(events, new ActivityStore(db, ticker.now));
  const cardStore = new CardStore(db, ticker.now);
  const schedules = new ScheduleStore(db);
  const usage = new UsageStore(db);
  const decisions = new DecisionStore(db, ticker.now);
  const recordPath = join(host.app.userDataDir, DATABASE_FILE);
  const recordReader = closing.adopt(new RecordReader(host.recordReader, recordPath), (child) =>
    child.dispose(),
  );
  const sql = closing.adopt(new SqlReader(host.queryProcess, recordPath), (child) => child.dispose());
  const overflow = initOverflowDir(join(paths.userData, 'overflow'));
  const attachments = initAttachmentsDir(join(paths.userData, 'attachments'));
  const keepWhole = (text: string, kind: string) =>
    overflow.capWithOverflow(text, kind, { limit: 0, force: true });
  const tasks = new TaskService({ db, now: ticker.now, strict: true, keepWhole });
  const cardHost: CardServiceHost = {
    now: ticker.now,
    tasks,
    cardStore,
    syncCaptainGate: (taskId) => syncCaptainGate(tasks, cards.snapshot(), taskId),
    closeAnsweredTask: (...choice) => closeAnsweredTask(tasks, ...choice),
    settleFacts: () => undefined,
    broadcastEvent,
    broadcastCards: (open) => emit('amx:cards', open),
    broadcastThread: (thread) => emit('amx:cards:thread', thread),
  };
  const cards = closing.adopt(new CardService(cardHost), (service) => service.dispose());
  const cardActions = new CardActions({
    cards,
    tasks,
    broadcastEvent,
    overflow,
    attachments,
    wakeSteerwright: (wake, origin, taskId) => inbox.enqueue(STEERWRIGHT_RECIPIENT, wake, taskId, origin),
  });
  const modelsChanged = () => emit('amx:models:changed', { ok: true });
  const tellNote = (text: string) => broadcastEvent({ type: 'steerwright_note', text });
  const models = createAccounts({ host, paths, settings, now: ticker.now, tell: tellNote });
  const accounts = closing.adopt(models.accounts, (vault) => vault.close());
  const quota: QuotaReader = NO_QUOTA;
  const steerwright = createSteerwright({
    app: host.app,
    paths,
    clock: ticker,
    settings,
    tasks,
    inbox,
    cards,
    attachments,
    usage,
    accounts,
    modelSlots: models.modelSlots,
    quota,
    decisions,
    emit: broadcastEvent,
    accepted: () => firstRun.noteCaptainTurn(),
  });
  const firstRun = new FirstRunService({
    settings,
    now: ticker.now,
    facts: {
      gateOpen: () => !steerwright.hasSeat(),
      freshCheck: () => undefined,
      usable: () => steerwright.canAnswer(),
      hasActivity: () => tasks.capture.lastTurn() !== null,
      createWelcome: (record) =>
        cards.addRecordedSteerwrightNote(WELCOME_NOTE, record, { onTop: true, replies: false }),
    },
  });
  const conversation = new ConversationThread({
    db,
    getAsk: (askId) => tasks.capture.getAsk(askId),
    getCard: (cardId) => cards.stored(cardId),
  });
  const preferences = new ShellPreferencesService({ settings, emit, speak });
  const pages = createPageOpener(host, emit);
  const signIns = new SignIns(emit, pages);
  const ownWindow = new OwnWindow(emit);
  const presence = new Presence({ settings, ownWindow, host, emit });
  const someoneHere = new SomeoneHere();
  const activityTrail = operationTrail(tasks);
  const activityRun = followActivityRun(events);
  const viewWindows: ViewWindows = NO_VIEW_WINDOWS;
  return {
    paths,
    settings,
    broadcastEvent,
    ticker,
    inbox,
    activity,
    cardStore,
    schedules,
    usage,
    decisions,
    recordReader,
    sql,
    overflow,
    attachments,
    tasks,
    cards,
    cardActions,
    ...models,
    modelsChanged,
    quota,
    steerwright: steerwright.agent,
    localSeat: steerwright.localSeat,
    firstRun,
    conversation,
    preferences,
    pages,
    signIns,
    ownWindow,
    presence,
    someoneHere,
    activityTrail,
    activityRun,
    viewWindows,
  };
}
