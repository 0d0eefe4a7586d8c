import type { IncomingMessage, ServerResponse } from 'node:http';
import { z } from 'zod';
import { readBoundedBody } from '../../core/common/boundedBody.ts';
import type { CoreServices } from '../../core/services.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { programLinkAgents } from '../../shared/i18n/messages.ts';

const REQUEST_BYTES = 64 * 1024;

/** What a command of the captain's asks of the app that runs. */
export const captainRequestSchema = z.object({
  command: z.literal('link'),
  /** The process that asks: a crewmate's own has no say here. */
  pid: z.int().positive(),
});
export type CaptainRequest = z.infer<typeof captainRequestSchema>;

/** Answers the captain's commands at the local door: the exit code on the first line, and then what the command prints. */
export function captainCommands({ agentPrograms, devices }: Pick<CoreServices, 'agentPrograms' | 'devices'>) {
  const answerTo = async (request: IncomingMessage): Promise<string> => {
    const body = await readBoundedBody(request, REQUEST_BYTES);
    const { pid } = captainRequestSchema.parse(JSON.parse(body.toString('utf8')));
    if (agentPrograms.ownerOf(pid) !== undefined) throw new Error(programLinkAgents());
    // A window that takes it shows this home, and a computer that runs work for it takes the same.
    return (await devices.invite({ kind: 'mac' })).link;
  };
  return (request: IncomingMessage, response: ServerResponse): void => {
    const answer = (text: string) =>
      response
        .writeHead(200, { 'content-type': 'text/plain; charset=utf-8', connection: 'close' })
        .end(`${text}\n`);
    answerTo(request).then(
      (text) => answer(`0\n${text}`),
      (error: unknown) => answer(`1\n${errorWords(error)}`),
    );
  };
}
