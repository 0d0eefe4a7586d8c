import type { DevToolsSession } from '../devtools/pipe.ts';
import type { RemoteObject } from '../devtools/protocol.ts';

/** Opens the browser's own file dialog over a page's window. Null when the person chose nothing. */
export async function pickFiles(session: DevToolsSession, many: boolean): Promise<readonly string[] | null> {
  const { result } = await session.send('Runtime.evaluate', {
    expression: `new Promise((resolve) => {
      const input = document.createElement('input');
      input.type = 'file';
      input.multiple = ${many};
      input.onchange = () => resolve([...input.files]);
      input.oncancel = () => resolve([]);
      input.click();
    })`,
    userGesture: true,
    awaitPromise: true,
  });
  const { result: items } = await session.send('Runtime.getProperties', {
    objectId: result.objectId ?? '',
    ownProperties: true,
  });
  const files = items.flatMap(({ name, value }) => (/^\d+$/.test(name) && value ? [value] : []));
  const paths = await Promise.all(files.map((file) => filePath(session, file)));
  const found = paths.filter((path) => path !== null);
  return found.length > 0 ? found : null;
}

/** Where a page's `File` lies on disk, or null for one that was made in memory. */
export async function filePath(session: DevToolsSession, { objectId }: RemoteObject): Promise<string | null> {
  if (objectId === undefined) return null;
  const { path } = await session.send('DOM.getFileInfo', { objectId });
  return path || null;
}
