/**
 * Keeps files and links that are dropped beside the fields that take them from opening in a window, until the
 * returned function is called.
 */
export function guardStrayFileDrops(page: Window = window): () => void {
  const end = new AbortController();
  const guard = (event: DragEvent) => {
    // Whoever takes the file has said so before the event comes here.
    if (event.defaultPrevented || takesDrop(event.target, carriesFiles(event.dataTransfer))) return;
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

function takesDrop(target: EventTarget | null, isFiles: boolean): boolean {
  if (isFiles) return target instanceof HTMLInputElement && target.type === 'file';
  return target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null;
}
