import type { DevToolsSession } from '../devtools/pipe.ts';
import type { Notice, ShownNotice } from '../webview.ts';
import { ignoreEnd } from './browser.ts';

/** Shows a silent system notice through a page. It is gone for us once that page is. */
export function showNotice(session: DevToolsSession, notice: Notice): ShownNotice {
  const words = JSON.stringify([notice.title, { body: notice.body, silent: true }]);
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
  call(`function () {
    return new Promise((resolve) => {
      this.onclick = () => resolve('click');
      this.onclose = this.onerror = () => resolve('close');
    });
  }`)
    .catch(() => 'close')
    .then((end) => {
      if (end === 'click') notice.onClick?.();
      notice.onClose?.();
    });
  return { close: () => ignoreEnd(call('function () { this.close(); }')) };
}
