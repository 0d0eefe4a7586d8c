import {
  taskAskedAutomation,
  taskAskedByCaptain,
  taskAskedChose,
  taskAskedChoseOn,
  taskAskedFrom,
  taskAskedSaid,
} from '../i18n/messages.ts';
import type { TaskOriginLine } from '../records/taskOrigin.ts';

/** What led to a task, as its cards lead the words with it. */
export function askedLabel(line: TaskOriginLine): string {
  switch (line.kind) {
    case 'asked':
      return taskAskedByCaptain();
    case 'said':
      return taskAskedSaid();
    case 'chose':
      return line.card === '' ? taskAskedChose() : taskAskedChoseOn({ card: line.card });
    case 'from':
      return taskAskedFrom({ key: line.key });
    case 'automation':
      return taskAskedAutomation();
  }
}

/** The words themselves. A message that was only a picture has none. */
export function askedText(line: TaskOriginLine): string {
  switch (line.kind) {
    case 'asked':
    case 'said':
      return line.text;
    case 'chose':
      return [line.choice, line.text].filter((words) => words !== '').join('\n');
    case 'from':
      return line.title;
    case 'automation':
      return line.name;
  }
}
