import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent';
import { errorWords } from '../../shared/common/errorWords.ts';
import { overlay } from '../common/overlay.ts';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import type { CrewmateSpec, SeatSpec } from '../session/contract.ts';
import { runtimeLibrary } from './runtimeLibrary.ts';

/** The record that the spec resumes, or a new one when there is none to go on with. */
export async function openRecord(spec: SeatSpec | CrewmateSpec): Promise<SessionManager> {
  return withoutRefusedKeys(await openOrCreate(spec));
}

async function openOrCreate(spec: SeatSpec | CrewmateSpec): Promise<SessionManager> {
  const { agent } = await runtimeLibrary();
  makeOwnerOnlyFolder(spec.sessionsDir);
  const path = resumedPath(spec);
  if (path !== undefined) {
    try {
      if (!existsSync(path)) throw new Error('there is no such file');
      const record = agent.SessionManager.open(path, spec.sessionsDir, spec.cwd);
      leaveOutUnanswered(record);
      return withoutFailedThoughts(record);
    } catch (error) {
      const reason = errorWords(error);
      spec.log?.(`[pi] the conversation in ${path} cannot go on (${reason}); starting fresh`);
    }
  }
  return agent.SessionManager.create(spec.cwd, spec.sessionsDir);
}

/** Another backend's token names a conversation that this one never had. */
function resumedPath(spec: SeatSpec | CrewmateSpec): string | undefined {
  if (spec.role === 'seat') return spec.resume?.backend === 'pi' ? spec.resume.sessionFile : undefined;
  return spec.resumeToken && isAbsolute(spec.resumeToken) ? spec.resumeToken : undefined;
}

/** An app that was killed leaves the last prompt without an answer. Its owner sends it again, as after a failure. */
function leaveOutUnanswered(record: SessionManager): void {
  const messages = record.getBranch().filter((entry) => entry.type === 'message');
  const lastAnswer = messages.findLastIndex(({ message }) => message.role !== 'user');
  const prompt = messages[lastAnswer + 1];
  if (prompt) leaveOut(record, prompt);
}

/** Takes the words, and all behind them, out of the conversation; the file keeps them. */
export function leaveOut(record: SessionManager, { parentId }: SessionEntry): void {
  if (parentId === null) record.resetLeaf();
  else record.branch(parentId);
  // The record's last entry is where a reopened conversation goes on.
  record.appendCustomEntry('prompt-taken-back');
}

/** The thoughts of an answer that failed were never finished, and a provider may refuse them. */
function withoutFailedThoughts(record: SessionManager): SessionManager {
  for (const entry of record.getEntries()) {
    if (entry.type !== 'message' || entry.message.role !== 'assistant') continue;
    const { message } = entry;
    if (message.stopReason !== 'error') continue;
    message.content = message.content.filter((part) => part.type !== 'thinking');
  }
  return record;
}

/** A provider's refusal can quote the key that it refused, which is kept in its account's store alone. */
function withoutRefusedKeys(record: SessionManager): SessionManager {
  return overlay(record, {
    appendMessage: (message) => {
      if (message.role !== 'assistant' || message.errorMessage === undefined) {
        return record.appendMessage(message);
      }
      return record.appendMessage({ ...message, errorMessage: redactSecretWords(message.errorMessage) });
    },
  });
}
