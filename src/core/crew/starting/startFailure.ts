import { errorWords } from '../../../shared/common/errorWords.ts';
import { withoutSignIns } from '../../git/gitProcess.ts';

const FAILED_COMMAND = 'Command failed: ';
/** What git says while it works, which is no reason. */
const PROGRESS =
  /^(?:remote: )?(?:Preparing worktree|Cloning into|Enumerating|Counting|Compressing|Receiving|Resolving|Writing|Unpacking|Updating|Filtering)\b/;
/** An absolute folder in quotes. References and addresses begin otherwise. */
const QUOTED_FOLDER = /(['"])(?:[A-Za-z]:)?[\\/](?:[^'"]*[\\/])?([^'"\\/]+)[\\/]?\1/g;

/** Why a start failed, in one line for the steerwright and the record. */
export function startFailureReason(error: unknown): string {
  const message = withoutSignIns(errorWords(error));
  if (!message.startsWith(FAILED_COMMAND)) return message;
  const [, ...lines] = message.split(/[\r\n]+/);
  const words = lines
    .map((line) => line.trim())
    .filter((line) => line !== '' && !PROGRESS.test(line))
    .map((line) => line.replace(/^fatal: /, ''));
  return words.join(' ').replace(QUOTED_FOLDER, '$1$2$1') || 'the command failed';
}
