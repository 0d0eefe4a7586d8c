/*
 * Builds the binding through which the rest of the app lists, connects, checks, calls, watches and
 * removes one Google account. A single set of stores is shared by the access keys, the sign-ins
 * and the server connections, so a removal in one place is seen in the others at their next read.
 * An action or a look runs through a desk over the servers, and the sign-in file is looked at
 * again afterwards, because the captain may remove Google while a call is under way. Changes reach
 * subscribers through one listener list, which the servers and the access object tell as well.
 */
import { googleLocked } from '../../../shared/i18n/messages.ts';
import type { GoogleClient } from '../../../shared/integrations/googleClient.ts';
import type { CheckedFetch } from '../../common/checkedFetch.ts';
import { Listeners } from '../../common/listeners.ts';
import type { AppKeys } from '../../secrets/contract.ts';
import type {
  IntegrationActionSpec,
  IntegrationAnswer,
  IntegrationBinding,
  IntegrationConnection,
} from '../integrationBinding.ts';
import { IntegrationRefusal } from '../integrationBinding.ts';
import type { SavesFile } from '../savedFile.ts';
import { CALENDAR_ACTIONS } from './actions/calendarActions.ts';
import { DOCS_ACTIONS } from './actions/docsActions.ts';
import { DRIVE_ACTIONS } from './actions/driveActions.ts';
import { GMAIL_ACTIONS } from './actions/gmailActions.ts';
import { SHEETS_ACTIONS } from './actions/sheetsActions.ts';
import { moveEarlierKeys } from './earlierKeys.ts';
import { GoogleAccess, GoogleFailure, SIGN_IN_AGAIN } from './googleAccess.ts';
import type { GoogleAction } from './googleAction.ts';
import { readGoogleClientFile } from './googleClientFile.ts';
import { Confirming, googleDesk } from './googleDesk.ts';
import { CALENDAR_CHANGED_EVENT, GMAIL_MESSAGE_EVENT, lookAt } from './googleEvents.ts';
import { hasDrive } from './googleScopes.ts';
import { GoogleServers } from './googleServers.ts';
import type { GoogleSetup } from './googleSetup.ts';
import { GoogleSignIns } from './googleSignIns.ts';
import { type GoogleSignIn, GoogleStores } from './googleStores.ts';
import { GOOGLE_TOOLS, type GoogleTool } from './googleTools.ts';

export interface GoogleHost {
  /** The folder of the integrations' own files. */
  readonly folder: string;
  readonly setup: GoogleSetup;
  readonly keys: AppKeys;
  readonly fetch: CheckedFetch;
  readonly saveFile: SavesFile;
  /**
   * In milliseconds: a sign-in's end is reckoned as this time plus Google's seconds times 1000.
   */
  readonly now: () => number;
}

/**
 * There is one account at most, so call and look ignore the id they are given.
 */
export const GOOGLE_ID = 'google';
/** Google lets nobody keep what it gives for longer. */
const KEPT_DAYS = 30;
/** No file has this id, so a service that is on answers that it can't find it. */
const PROBE_FILE = '0AmbrovexAsksWhetherThisIsOn';

/**
 * One scope opens all three services, so they are granted or missing together.
 */
const DRIVE_WIDE_ACTIONS: readonly GoogleAction[] = [...DRIVE_ACTIONS, ...DOCS_ACTIONS, ...SHEETS_ACTIONS];
const ACTIONS: readonly GoogleAction[] = [...GMAIL_ACTIONS, ...CALENDAR_ACTIONS, ...DRIVE_WIDE_ACTIONS];
const WITHOUT_DRIVE =
  'Drive, Docs and Sheets were left out at the sign-in. A new sign-in in Settings -> Integrations can add them.';

const REMOVED = 'The captain removed Google while the call ran, so nothing of it is served.';
const DONE_AND_REMOVED = 'It was done. The captain removed Google meanwhile, so its answer is not served.';

/**
 * Cheap reads, one for each service, that show whether it answers.
 */
const PROBES: readonly (readonly [GoogleTool, Readonly<Record<string, unknown>>])[] = [
  [GOOGLE_TOOLS.listLabels, {}],
  [GOOGLE_TOOLS.listCalendars, {}],
];
/**
 * A not-found answer is as good as a success here: only a 403 can mark a service as off, and other
 * refusals clear the mark.
 */
const DRIVE_WIDE_PROBES: typeof PROBES = [
  [GOOGLE_TOOLS.searchFiles, { pageSize: 1, excludeContentSnippets: true }],
  [GOOGLE_TOOLS.readDoc, { documentId: PROBE_FILE }],
  [GOOGLE_TOOLS.getSpreadsheet, { spreadsheetId: PROBE_FILE, fields: ['spreadsheetId'] }],
];

/** The one Google account that the captain connects, with five services behind it. */
export function googleIntegration(host: GoogleHost): IntegrationBinding {
  const { folder, setup, fetch, now } = host;
  const changes = new Listeners<[]>();
  const stores = new GoogleStores(folder);
  const access = new GoogleAccess({ ...host, stores, changed: changes.tell });
  const signIns = new GoogleSignIns({ ...host, stores, access });
  const servers = new GoogleServers({
    ...{ endpoints: setup.endpoints, stores, access, fetch },
    changed: changes.tell,
  });

  // Without a sign-in it tells only of the client itself: the end, the console matter and the
  // missing Drive are left out.
  const clientFacts = (signIn?: GoogleSignIn): GoogleClient => {
    const kept = stores.client.read();
    const matter = signIn && servers.matter();
    return {
      kept: kept !== undefined,
      ...(kept?.refused && { refused: kept.refused.error }),
      ...(signIn?.endsAt !== undefined && { endsAt: signIn.endsAt }),
      ...(setup.runClient && { runClient: true }),
      ...(matter && { mcp: matter }),
      ...(signIn && !hasDrive(signIn.scopes) && { withoutDrive: true }),
    };
  };

  // The missing scope is named before a missing tool, since only a new sign-in helps there. Until
  // a service's tools have been listed, the servers count each tool as present, so nothing is
  // marked too early.
  const unavailable = ({ service, tools }: GoogleAction, signIn: GoogleSignIn): string | undefined => {
    const isDriveWide = service !== 'gmail' && service !== 'calendar';
    if (isDriveWide && !hasDrive(signIn.scopes)) return WITHOUT_DRIVE;
    const missing = tools.find((tool) => !servers.has(tool));
    return missing && `Google's own server for ${service} has no tool ${missing.name} now.`;
  };

  const actionsOf = (signIn: GoogleSignIn): readonly IntegrationActionSpec[] =>
    ACTIONS.map((action) => {
      const why = unavailable(action, signIn);
      return { ...action.spec, ...(why !== undefined && { unavailable: why }) };
    });

  // The stored health counts last: a sign-in that can't be renewed needs a new one even while the
  // keyring is locked, and a locked keyring hides a stored 'ok'.
  const healthOf = (signIn: GoogleSignIn): Pick<IntegrationConnection, 'health' | 'problem'> => {
    if (!access.canRenew(signIn)) return { health: 'needs_reauth' };
    return access.isLocked ? { health: 'unavailable', problem: googleLocked() } : { health: signIn.health };
  };

  return {
    ...{ kind: 'google', fence: 'google-data', keptDays: KEPT_DAYS, hasNotice: true },
    onChange: changes.subscribe,
    connections() {
      const signIn = stores.signIn.read();
      if (signIn === undefined) return [];
      return [
        {
          ...{ id: GOOGLE_ID, name: 'Google', account: signIn.account, ...healthOf(signIn) },
          ...{ actions: actionsOf(signIn), events: [GMAIL_MESSAGE_EVENT, CALENDAR_CHANGED_EVENT] },
          client: clientFacts(signIn),
        },
      ];
    },
    addable: () => (stores.signIn.read() === undefined ? { client: clientFacts() } : undefined),
    // Goes by the file alone, so a record that can't be read still counts as a connection.
    hasConnections: () => stores.signIn.isThere,
    async keepClient(file) {
      await signIns.keepClient(readGoogleClientFile(file));
      changes.tell();
    },
    async signIn(signal, { opens }) {
      await signIns.signIn(signal, opens);
      // Runs only once the new sign-in is kept; if that throws, the open connections stay. Old
      // ones finish their running calls and then close, and the next call opens a new one.
      servers.beginAnew();
      changes.tell();
      return GOOGLE_ID;
    },
    async check() {
      const signIn = stores.signIn.read();
      if (signIn === undefined) return;
      try {
        await access.key();
      } catch (error) {
        // Its row says why.
        if (error instanceof GoogleFailure) return;
        throw error;
      }
      // Five probes with Drive, two without. Their failures aren't thrown: the servers have
      // already noted what they mean for health and for the console matter.
      const probes = hasDrive(signIn.scopes) ? [...PROBES, ...DRIVE_WIDE_PROBES] : PROBES;
      await Promise.allSettled(probes.map(([tool, input]) => servers.check(tool, input)));
    },
    async remove() {
      await signIns.remove();
      servers.beginAnew();
      changes.tell();
    },
    async call(_id, name, input, { caller, signal, confirmed }) {
      const action = ACTIONS.find(({ spec }) => spec.name === name);
      if (action === undefined) throw new IntegrationRefusal(`Google has no action ${JSON.stringify(name)}.`);
      // Looks again just before saving, because the removal may come between Google's answer and
      // the write.
      const save = async (file: string, bytes: Uint8Array) => {
        if (!stores.signIn.isThere) throw new IntegrationRefusal(REMOVED);
        return host.saveFile(caller, { name: file, bytes, keptDays: KEPT_DAYS });
      };
      const desk = googleDesk(servers, { confirmed, signal, save });
      // The desk throws to stop an action that needs the captain's consent; here that becomes an
      // ordinary answer that carries the question.
      const answer: IntegrationAnswer = await action.run(input, desk).catch((error: unknown) => {
        if (error instanceof Confirming) return { text: '', confirming: error.confirming };
        throw error;
      });
      if (stores.signIn.isThere) return answer;
      // All that Google said before was just deleted.
      const isDone = action.spec.effect === 'changes' && !answer.refused && !answer.confirming;
      // A change that went through must not look like a failure, or the caller might repeat it. So
      // a read cut off by the removal is refused, as is a change that was refused or still waits
      // for consent, while a finished change is reported as done without Google's answer.
      if (!isDone) throw new IntegrationRefusal(REMOVED);
      return { text: DONE_AND_REMOVED };
    },
    async look(_id, event, cursor, filter) {
      if (stores.signIn.read() === undefined) throw new GoogleFailure(SIGN_IN_AGAIN);
      const found = await lookAt(event, cursor, filter, googleDesk(servers), now());
      // What was found is dropped if the account went away during the look.
      if (!stores.signIn.isThere) throw new GoogleFailure(SIGN_IN_AGAIN);
      return found;
    },
    async moveKeys() {
      // Comes first because a key listed as removed may still be named by the sign-in record,
      // which is then deleted before any earlier keys are moved.
      await signIns.finishLeaving();
      await moveEarlierKeys({ ...host, stores });
    },
    // Doesn't wait for running calls, unlike the change of connections after a sign-in or a
    // removal.
    close: () => servers.close(),
  };
}
