import { userInfo } from 'node:os';
import { parsePairingLink } from '../../shared/link/pairingLink.ts';
import type { DeviceGrant } from '../../shared/records/device.ts';
import { ClaimRefusedError, claimLink } from '../connection/claimLink.ts';
import { dialHome } from '../connection/dialHome.ts';
import { JoinedHome } from '../connection/joinedHome.ts';
import { dialPinned, HomeKeyMismatchError } from '../connection/pinnedSocket.ts';
import { helperWords } from './helperWords.ts';
import { placeOf } from './homePlace.ts';
import { holdWorkFolder } from './runLock.ts';
import { workFolder } from './workFolder.ts';

export interface JoinHomeOptions {
  /** What the person gave as the link. */
  readonly text: string;
  readonly dir: string;
  readonly io: {
    readonly say: (lines: readonly string[]) => void;
    /** Shows lines and a prompt, and answers what the person typed. */
    readonly ask: (lines: readonly string[], prompt: string) => Promise<string>;
  };
  /** What this computer is called. */
  readonly computer: string;
  readonly user?: { readonly name: string; readonly uid: number };
  readonly timeoutMs?: number;
  readonly now: () => number;
  /** The person said yes to the command that brought the link here. */
  readonly agreed?: boolean;
  /** Deletes what a former home set up here, and answers what stays. */
  readonly cleanUp: (dir: string) => Promise<readonly string[]>;
}

type Refused =
  | 'other-home'
  | 'busy'
  | 'declined'
  | 'expired'
  | 'not-a-link'
  | 'not-that-mac'
  | 'same-user'
  | 'unreachable'
  | 'used'
  | 'view-link';

export type JoinHomeOutcome =
  | {
      readonly ok: true;
      readonly grant: DeviceGrant;
      readonly name: string | null;
      /** It ran work for that very home already. */
      readonly again: boolean;
    }
  | { readonly ok: false; readonly reason: Refused };

/**
 * Has this computer run work for the home that made a link. Whatever speaks against that before the person is asked changes nothing, and
 * spends nothing of the link.
 */
export async function joinHome(options: JoinHomeOptions): Promise<JoinHomeOutcome> {
  const { text, dir, io, computer, now, agreed = false, cleanUp } = options;
  const refuse = (reason: Refused, lines: readonly string[] = []) => {
    io.say(lines);
    return { ok: false, reason } as const;
  };
  const link = parsePairingLink(text);
  if (!link || link.via) return refuse('not-a-link', helperWords.notALink());
  const { kind } = link;
  if (kind === 'view') return refuse('view-link', helperWords.viewLink());
  const place = placeOf(link);
  const reached = await reach([link.at, ...(link.also ?? [])], link.key, options.timeoutMs);
  if (reached === 'other') return refuse('not-that-mac', helperWords.notThatMac(place));
  if (reached === 'nobody') return refuse('unreachable', helperWords.unreachable(place));

  const letGo = holdWorkFolder(workFolder(dir).lock);
  if (!letGo) return refuse('busy', helperWords.busy());
  try {
    const { username: name, uid } = userInfo();
    const { user = { name, uid } } = options;
    const joined = new JoinedHome(dir);
    const former = joined.read();
    const isAdmitted = former !== null && (await admits(former.grant));
    if (former && isAdmitted) {
      const { grant, name = null } = former;
      const isSame = grant.homeKey === link.key;
      io.say(helperWords[isSame ? 'joinedAlready' : 'removeFirst'](placeOf(grant), name));
      return isSame ? { ok: true, grant, name, again: true } : { ok: false, reason: 'other-home' };
    }
    const formerName = former && (former.name ?? helperWords.earlierHome(placeOf(former.grant)).join(' '));
    const questions = [
      ...(agreed ? [] : helperWords.askJoin(place, user.name)),
      ...(formerName === null ? [] : helperWords.askLeave(formerName)),
    ];
    if (questions.length > 0) {
      const answer = await io.ask(questions, helperWords.prompt().join(' '));
      if (!/^y(?:es)?$/i.test(answer.trim())) return refuse('declined');
    }
    if (former && formerName !== null) {
      joined.leave({ name: formerName, reason: 'left', at: now() });
      io.say([...helperWords.leftHome(formerName), ...helperWords.stays(await cleanUp(dir))]);
    }
    let heard: string | null = null;
    const claim = { kind, name: computer, ...(user.uid >= 0 && { user }) };
    const grant = await claimLink(text, claim, {
      heardName: (home) => {
        heard = home;
      },
    }).catch((error: unknown) => {
      if (error instanceof ClaimRefusedError) return error.refused;
      throw error;
    });
    if (typeof grant === 'string') {
      const reason = refusalOf(grant);
      return refuse(reason, reason === 'same-user' ? helperWords.sameUser() : helperWords[reason](place));
    }
    joined.join(grant, now());
    const { at, also = [] } = grant;
    if (heard !== null) joined.keep({ name: heard, addresses: [at, ...also] });
    io.say([
      ...helperWords.joined(place, heard, user.name, 'none', kind === 'mac'),
      ...helperWords.startIt(),
    ]);
    return { ok: true, grant, name: heard, again: false };
  } finally {
    letGo();
  }
}

/** What a home says of a link that lets nobody in. It forgets those that expired. */
function refusalOf(refused: string): 'expired' | 'same-user' | 'unreachable' | 'used' {
  if (refused === 'same-user' || refused === 'used' || refused === 'unreachable') return refused;
  return 'expired';
}

/** Whether a home answers and still lists this computer. */
async function admits(grant: DeviceGrant): Promise<boolean> {
  try {
    (await dialHome(grant)).socket.terminate();
    return true;
  } catch {
    return false;
  }
}

/** Whether the home answers, without a word to it. */
async function reach(
  addresses: readonly string[],
  homeKey: string,
  timeoutMs?: number,
): Promise<'home' | 'nobody' | 'other'> {
  let found: 'nobody' | 'other' = 'nobody';
  for (const address of addresses) {
    try {
      (await dialPinned({ address, homeKey, ...(timeoutMs !== undefined && { timeoutMs }) })).destroy();
      return 'home';
    } catch (error) {
      if (error instanceof HomeKeyMismatchError) found = 'other';
    }
  }
  return found;
}
