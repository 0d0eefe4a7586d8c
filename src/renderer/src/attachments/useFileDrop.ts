import { type ClipboardEvent, type DragEvent, useState } from 'react';
import { carriesFiles } from './guardStrayFileDrops.ts';
import type { FileIntake } from './useFileIntake.ts';

/** Makes the element around a field take files that are dropped on it or pasted into it. */
export function useFileDrop({ enabled, onFiles }: Pick<FileIntake, 'enabled' | 'onFiles'>) {
  const [isOver, setOver] = useState(false);
  const takes = ({ dataTransfer }: DragEvent) => enabled && carriesFiles(dataTransfer);
  return {
    /** Files are held over the field. */
    isOver,
    handlers: {
      onDragOver(event: DragEvent) {
        if (!takes(event)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'copy';
        setOver(true);
      },
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setOver(false);
      },
      onDrop(event: DragEvent) {
        setOver(false);
        if (!takes(event)) return;
        event.preventDefault();
        onFiles([...event.dataTransfer.files]);
      },
      onPaste(event: ClipboardEvent) {
        const files = pastedFiles(event.clipboardData);
        if (!enabled || files.length === 0) return;
        event.preventDefault();
        onFiles(files);
      },
    },
  };
}

/** The files of a paste. Words that bring a picture of themselves along, such as a table's cells, stay words. */
function pastedFiles(data: DataTransfer): readonly File[] {
  const isWords = data.types.includes('text/html') && data.getData('text/plain').trim() !== '';
  return isWords ? [] : [...data.files];
}
