import { spawn } from 'node:child_process';
import { OWN_IDENTITY } from '../../../shared/codeNames.ts';
import type { DevToolsSession } from '../devtools/pipe.ts';
import type { Notice, ShownNotice } from '../webview.ts';
import { ignoreEnd } from './browser.ts';

type NoticeEnd = 'clicked' | 'closed' | 'not-shown';

/** One way to show a notice. */
export interface NoticeAttempt {
  readonly end: Promise<NoticeEnd>;
  close(): void;
}

/** Shows a notice in the first way that works, and takes it away once the windows that it leads to are gone for good. */
export function showNotice(
  notice: Notice,
  ways: readonly (() => NoticeAttempt)[],
  ending: AbortSignal,
): ShownNotice {
  let current: NoticeAttempt | null = null;
  let wanted = !ending.aborted;
  const close = () => {
    wanted = false;
    current?.close();
  };
  ending.addEventListener('abort', close);
  const show = async () => {
    for (const way of ways) {
      if (!wanted) break;
      current = way();
      const end = await current.end;
      if (end === 'clicked') notice.onClick?.();
      if (end !== 'not-shown') break;
    }
    ending.removeEventListener('abort', close);
    notice.onClose?.();
  };
  show();
  return { close };
}

/** Through a Linux desktop's own program, which shows the app's name. */
export function desktopNotice({ title, body }: Notice, env: NodeJS.ProcessEnv): NoticeAttempt {
  const child = spawn(
    'notify-send',
    [
      `--app-name=${OWN_IDENTITY.name}`,
      '--hint=boolean:suppress-sound:true',
      '--wait',
      `--action=default=${OWN_IDENTITY.name}`,
      '--',
      title,
      // The desktop reads the body as markup.
      body.replaceAll('&', '&amp;').replaceAll('<', '&lt;'),
    ],
    { env, stdio: ['ignore', 'pipe', 'ignore'] },
  );
  let output = '';
  child.stdout.on('data', (text) => {
    output += text;
  });
  const end = new Promise<NoticeEnd>((resolve) => {
    child.on('error', () => resolve('not-shown'));
    child.on('close', (code) => {
      if (code === 0) resolve(output.includes('default') ? 'clicked' : 'closed');
      else resolve('not-shown');
    });
  });
  return { end, close: () => child.kill('SIGINT') };
}

/** Through a page, under its host's name. It is gone for us once that page is. */
export function pageNotice({ title, body }: Notice, session: DevToolsSession): NoticeAttempt {
  const words = JSON.stringify([title, { body, silent: true }]);
  const shown = session.send('Runtime.evaluate', { expression: `new Notification(...${words})` });
  const call = async (functionDeclaration: string) => {
    const { objectId = '' } = (await shown).result;
    const { result } = await session.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration,
      awaitPromise: true,
      returnByValue: true,
    });
    return result.value;
  };
  const end = call(`function () {
    return new Promise((resolve) => {
      this.onclick = () => resolve('clicked');
      this.onclose = () => resolve('closed');
      this.onerror = () => resolve('not-shown');
    });
  }`);
  return {
    end: end.then(
      (value) => (value === 'clicked' || value === 'not-shown' ? value : 'closed'),
      () => 'closed',
    ),
    close: () => ignoreEnd(call('function () { this.close(); }')),
  };
}
