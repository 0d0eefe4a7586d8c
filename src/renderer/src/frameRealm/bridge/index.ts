import './annotation.ts';
import { stage } from './answers.ts';
import { hear, hearWindow, tell } from './channel.ts';
import './clipboard.ts';
import './find.ts';
import './look.ts';
import './pictures.ts';
import './presses.ts';
import { ask } from './requests.ts';
import { followSize } from './size.ts';
import { followTaskKeys } from './taskKeys.ts';

/** What a script of the body reaches the app with: `window.amx`. */
const amx = Object.freeze({
  /** Presses one of the card's choices, with a value of the script's own. */
  action: (action: string, value?: unknown) =>
    ask({ verb: 'action', action, ...(value !== undefined && { value }) }),
  /** The contents of a data file that the body names. */
  data: (src: string) => ask({ verb: 'data', src }),
  /** Sets something that goes with the person's choice, like an answer of that name. */
  stage,
});
Object.defineProperty(window, 'amx', { value: amx });

hear('ping', ({ seq }) => tell({ type: 'pong', seq }));
hearWindow();
addEventListener('DOMContentLoaded', () => {
  tell({ type: 'ready' });
  followSize();
  followTaskKeys();
});
