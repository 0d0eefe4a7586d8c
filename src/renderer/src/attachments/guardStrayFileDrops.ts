/**
 * Keeps files that are dropped beside the fields that take them from opening in the window, until the returned
 * function is called.
 */
export function guardStrayFileDrops(page: Window = window): () => void {
  const end = new AbortController();
  const guard = (event: DragEvent) => {
    // Whoever takes the file has said so before the event comes here.
    if (event.defaultPrevented || !carriesFiles(event.dataTransfer) || isFileInput(event.target)) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  };
  page.addEventListener('dragover', guard, { signal: end.signal });
  page.addEventListener('drop', guard, { signal: end.signal });
  return () => end.abort();
}

export function carriesFiles(data: Pick<DataTransfer, 'types'> | null): boolean {
  return data?.types.includes('Files') === true;
}

function isFileInput(target: EventTarget | null): boolean {
  return target instanceof HTMLInputElement && target.type === 'file';
}
