/*
 * Turns what came back over the channel into the text to print and the exit code. The kind of
 * reply picks the branch; an answer to the present command and a late one to an earlier command
 * share the same rendering, the late one with a line put first that says so. Figures and help are
 * encoded as TOON, while the body is put between them as it is.
 */
import { encode } from '@toon-format/toon';
import type { ChannelReply } from '../shared/axi/channel.ts';
import type { TaskBrowserCommandResult } from '../shared/browser/crewmateBrowser.ts';
import { type Printed, printError } from './commandLine.ts';

/** The browser's reply as a crewmate reads it: the page's figures, then the browser's own words, then how to read on. */
export function renderReply(reply: ChannelReply<TaskBrowserCommandResult>, command: string): Printed {
  switch (reply.kind) {
    case 'failed':
      return printError(reply.text, reply.code);
    case 'busy':
      // Names both commands, as the one that still runs isn't the one just typed.
      return printError(
        `Your earlier ${reply.command} still runs, so ${command} was not run. Its answer comes with a later browser command.`,
        'BUSY',
      );
    case 'running': {
      const help = [
        `The answer comes with your next browser command. Never run ${reply.command} again for it.`,
      ];
      // Exit code 0: the command was taken and hasn't failed, its answer is just not here yet.
      return { text: `${encode({ running: reply.command, help })}\n`, exitCode: 0 };
    }
    case 'earlier': {
      const earlier = `Your earlier ${reply.command} finished, so this ${command} was not run; run it again if you still need it`;
      return renderAnswer(reply.answer, { earlier });
    }
    case 'answer':
      return renderAnswer(reply.answer);
  }
}

function renderAnswer(answer: TaskBrowserCommandResult, before: { readonly earlier?: string } = {}): Printed {
  const { text, refused, page, did, body, next = [], picture } = answer;
  // A refusal prints its text and code and nothing of the page. Invalid use ends with 2, as bad
  // words on the command line do; other refusals end with 1.
  if (refused) {
    const exitCode = refused === 'invalid' ? 2 : 1;
    return { text: `${encode({ ...before, error: text, code: CODES[refused] })}\n`, exitCode };
  }
  // The order of the keys is the order in print.
  const head = {
    ...before,
    ...(page && { page: pageHead(page) }),
    ...(did !== undefined && { did }),
    ...(picture && { picture: picture.path }),
  };
  const help = [
    ...next,
    ...(picture
      ? ['Open the picture with your read tool to see it: what it shows is not in these words.']
      : []),
  ];
  // Empty parts are left out, so no blank line or empty head stands in for them.
  const parts = [
    ...(Object.keys(head).length > 0 ? [encode(head)] : []),
    ...(body === undefined ? [] : [body]),
    ...(help.length > 0 ? [encode({ help })] : []),
  ];
  return { text: `${parts.join('\n')}\n`, exitCode: 0 };
}

const CODES = { refused: 'REFUSED', invalid: 'INVALID' } as const;

/**
 * Picks the fields by name, so whatever else the page record holds isn't printed.
 */
function pageHead({ title, url, refs, controls, errors }: NonNullable<TaskBrowserCommandResult['page']>) {
  return { title, url, ...(refs !== undefined && { refs }), controls, errors };
}
