import type { IncomingMessage, ServerResponse } from 'node:http';
import type { z } from 'zod';
import { type Printed, printAnswer, printError } from '../../axi/commandLine.ts';
import { readBoundedBody } from '../../core/common/boundedBody.ts';
import type { CoreServices } from '../../core/services.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { isRecord } from '../../shared/common/isRecord.ts';
import { programLinkAgents } from '../../shared/i18n/messages.ts';
import { NOT_THE_CREWS } from './agentsShell.ts';
import type { captainAnswers } from './captainAnswers.ts';
import { captainRequestSchema } from './captainRequest.ts';

/** Eight pictures and four texts, as the composer takes them. */
const REQUEST_BYTES = 64 * 1024 * 1024;

export interface CaptainCommandsHost extends Pick<CoreServices, 'agentPrograms' | 'devices'> {
  readonly answer: ReturnType<typeof captainAnswers>;
}

/** Answers the captain's commands at the local door: the exit code on the first line, and then what the command prints. */
export function captainCommands({ agentPrograms, devices, answer }: CaptainCommandsHost) {
  const answerTo = async (message: IncomingMessage, signal: AbortSignal): Promise<Printed> => {
    const body = await readBoundedBody(message, REQUEST_BYTES);
    const request: unknown = JSON.parse(body.toString('utf8'));
    const read = captainRequestSchema.safeParse(request);
    if (!read.success) {
      return printError(refusalOf(read.error), 'INVALID', 2, isRecord(request) && request.json === true);
    }
    const { pid, json, ask } = read.data;
    const isAgents = agentPrograms.ownerOf(pid) !== undefined;
    if (ask.command === 'link') {
      if (isAgents) return { exitCode: 1, text: `${programLinkAgents()}\n` };
      // A window that takes it shows this home, and a computer that runs work for it takes the same.
      return { exitCode: 0, text: `${(await devices.invite({ kind: 'mac' })).link}\n` };
    }
    if (isAgents) return printError(NOT_THE_CREWS, 'REFUSED', 1, json);
    try {
      return printAnswer({ data: await answer(ask, signal) }, json);
    } catch (error) {
      return printError(errorWords(error), 'REFUSED', 1, json);
    }
  };
  return (request: IncomingMessage, response: ServerResponse): void => {
    const gone = new AbortController();
    response.once('close', () => gone.abort());
    answerTo(request, gone.signal)
      .catch((error: unknown) => ({ exitCode: 1, text: `${errorWords(error)}\n` }))
      .then(({ exitCode, text }) => {
        response
          .writeHead(200, { 'content-type': 'text/plain; charset=utf-8', connection: 'close' })
          .end(`${exitCode}\n${text}`);
      });
  };
}

/** The command reads its own words: what is left to refuse here is more than the app takes, or another version's request. */
function refusalOf({ issues }: z.ZodError): string {
  const [issue] = issues;
  if (issue?.code !== 'too_big')
    return 'This app does not know that request. Is the command of another version?';
  const what = String(issue.path.findLast((step) => typeof step === 'string'));
  return `Too much in "${what}": ${issue.maximum}${issue.origin === 'string' ? ' characters' : ''} at most.`;
}
