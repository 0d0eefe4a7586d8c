// Waits for the app on a Mac.

/** The service that is asked when a program reads what belongs to another app. */
export const APP_DATA_SERVICE = 'kTCCServiceSystemPolicyAppData';

/** One line of the system's privacy log. `request` ties together those of one request. */
export type PrivacyLine =
  | { readonly kind: 'context'; readonly request: string; readonly service: string }
  | {
      readonly kind: 'attribution';
      readonly request: string;
      /** The app that the system holds to account, and the program that reads. */
      readonly responsible: LoggedProcess;
      readonly accessing: LoggedProcess;
    }
  | { readonly kind: 'result'; readonly request: string; readonly answer: 'allowed' | 'refused' };

export interface LoggedProcess {
  readonly identifier: string;
  readonly pid: number;
}

const ALLOWED = new Set(['2', '3']);

/** Nothing for lines that tell neither who asks nor what came of it: subjects, banners, counts. */
export function readPrivacyLogLine(line: string): PrivacyLine | undefined {
  const message = messageIn(line);
  const [, kind, request] = /^AUTHREQ_(CTX|ATTRIBUTION|RESULT): msgID=([\d.]+),/.exec(message) ?? [];
  if (request === undefined) return;
  if (kind === 'CTX') {
    const [, service] = /\bservice=(\w+)/.exec(message) ?? [];
    return service === undefined ? undefined : { kind: 'context', request, service };
  }
  if (kind === 'RESULT') {
    const [, value] = /\bauthValue=(\d+)/.exec(message) ?? [];
    if (value === undefined) return;
    return { kind: 'result', request, answer: ALLOWED.has(value) ? 'allowed' : 'refused' };
  }
  const responsible = processIn(message, 'responsible');
  const accessing = processIn(message, 'accessing');
  return responsible && accessing && { kind: 'attribution', request, responsible, accessing };
}

function processIn(message: string, role: 'accessing' | 'responsible'): LoggedProcess | undefined {
  const pattern = new RegExp(`\\b${role}=\\{TCCDProcess: identifier=([^,]+), pid=(\\d+),`);
  const [, identifier, pid] = pattern.exec(message) ?? [];
  return identifier === undefined ? undefined : { identifier, pid: Number(pid) };
}

function messageIn(line: string): string {
  try {
    const { eventMessage } = Object(JSON.parse(line));
    return typeof eventMessage === 'string' ? eventMessage : '';
  } catch {
    return '';
  }
}
