/*
 * Draws the bar of an open task page: the site's question with its answers, a told line, and
 * either the control that returns the page or a plain caption. Everything shown comes from the
 * fact, and the answers go out through ambrovex.browser with the session and generation that the
 * fact carried. The question and the return each have their own useAsked state, so one can be
 * pending or fail without touching the other. The return's state is held by the bar and handed
 * down, because the control that uses it is drawn only while the captain has the page.
 */
import { useState } from 'react';
import type { TaskBrowserFact } from '../../../shared/browser/taskBrowser.ts';
import {
  designCancel,
  taskBrowserAddWords,
  taskBrowserAllowOnce,
  taskBrowserAskEachTime,
  taskBrowserAskFailed,
  taskBrowserChooseFile,
  taskBrowserDid,
  taskBrowserFilesElsewhere,
  taskBrowserNotNow,
  taskBrowserReturn,
  taskBrowserReturnNotice,
  taskBrowserRule,
  taskBrowserRuleLegend,
  taskBrowserWithoutAsking,
  taskBrowserWordsToCrewmate,
} from '../../../shared/i18n/messages.ts';
import { useKeyCap } from '../cards/frame/CardCorner.tsx';
import { Button, ChoicePills, TextField } from '../design/index.ts';
import { isView } from '../state/home/place.ts';
import { useShellStore } from '../state/shell.ts';
import { signInCaption } from './signInCaption.ts';
import { useAsked } from './useAsked.ts';

interface CaptainBarProps {
  readonly taskId: string;
  /**
   * Narrowed to the open state, so session, generation and site can be read without a further
   * check.
   */
  readonly fact: Extract<TaskBrowserFact, { state: 'open' }>;
}

/** What a site asks of the captain, and how they give the page back. */
export function CaptainBar({ taskId, fact }: CaptainBarProps) {
  const caption = signInCaption(fact);
  // What came of giving it back is read after that.
  const giving = useAsked(taskBrowserAskFailed);
  // The return's failure stands outside the choice between control and caption. A fact that takes
  // control from the captain removes ReturnControl, and the message would go with it if it were
  // drawn in there.
  return (
    <div className="task-browser-bar">
      {fact.ask && <SiteAsk taskId={taskId} fact={fact} ask={fact.ask} />}
      {fact.told !== undefined && (
        <p role="status" dir="auto" data-browser-told>
          {fact.told}
        </p>
      )}
      {fact.control === 'captain' ? (
        <ReturnControl taskId={taskId} fact={fact} caption={caption} giving={giving} />
      ) : (
        <p className="task-browser-caption" dir="auto">
          {caption}
          {fact.did !== undefined && ` ${taskBrowserDid({ did: fact.did })}`}
        </p>
      )}
      {giving.failure && (
        <p role="alert" dir="auto" data-browser-returned>
          {giving.failure}
        </p>
      )}
    </div>
  );
}

/**
 * A file question is answered with a path, any other with 'once', and 'not-now' answers both
 * kinds. Where this computer is a view, a file question gets a line with the computer's name in
 * place of the choose button.
 */
function SiteAsk({
  taskId,
  fact,
  ask,
}: CaptainBarProps & { readonly ask: NonNullable<CaptainBarProps['fact']['ask']> }) {
  const { session, generation } = fact;
  const handle = { session, generation };
  const asked = useAsked(taskBrowserAskFailed);
  // Undefined means that thisMac is no view. The tests below compare with undefined, so a view
  // with an empty name still counts as one.
  const computer = useShellStore(({ thisMac }) => (isView(thisMac) ? thisMac.name : undefined));
  const isFile = ask.kind === 'file';
  // Called while rendering, it returns the click handler. The promise is dropped because the
  // outcome is read from asked.
  const answer = (how: 'once' | 'not-now') => () =>
    void asked.ask(() => ambrovex.browser.ask(taskId, handle, ask.id, how));
  // A closed file dialog gives null, and then nothing is sent and the question stays open. The
  // dialog runs before asked.ask, so the button turns pending only once there is a path to send.
  const choose = async () => {
    const path = await ambrovex.app.chooseFile(null);
    if (path !== null) await asked.ask(() => ambrovex.browser.files(taskId, handle, ask.id, [path]));
  };
  return (
    <div className="task-browser-ask" role="alert" data-browser-ask={ask.kind}>
      <span dir="auto">{ask.text}</span>
      {isFile && computer !== undefined && <span>{taskBrowserFilesElsewhere({ computer })}</span>}
      {!isFile && (
        <Button size="sm" variant="primary" pending={asked.pending} onClick={answer('once')}>
          {taskBrowserAllowOnce()}
        </Button>
      )}
      {isFile && computer === undefined && (
        <Button size="sm" variant="primary" pending={asked.pending} onClick={() => void choose()}>
          {taskBrowserChooseFile()}
        </Button>
      )}
      <Button size="sm" onClick={answer('not-now')}>
        {taskBrowserNotNow()}
      </Button>
      {asked.failure && <span className="card-error">{asked.failure}</span>}
    </div>
  );
}

/** Giving the page back takes one press, but for a sign-in, which later tasks may use as the captain says. */
function ReturnControl({
  taskId,
  fact,
  caption,
  giving: { ask, pending },
}: CaptainBarProps & { readonly caption: string; readonly giving: ReturnType<typeof useAsked> }) {
  const { session, generation, site, keepAs = site, kept } = fact;
  // When kept is set, the first press of the return button only opens the rule and the words, and
  // the second one sends. Otherwise the first press sends, and this opens through the button that
  // adds words.
  const [isAsking, setAsking] = useState(false);
  const [words, setWords] = useState('');
  const [chosen, setChosen] = useState<'ask' | 'automatic'>();
  // The captain's pick wins, then the rule in the fact, then 'ask'. Since chosen stays undefined
  // until a pill is pressed, a rule that comes with a later fact still shows.
  const rule = chosen ?? fact.rule ?? 'ask';
  const key = useKeyCap('browser.control');
  // Spreading false adds nothing, so blank words and an absent kept leave their fields out
  // altogether. With kept set, keepAs 'shop.example', 'automatic' picked and no words, the last
  // argument is { keep: { site: 'shop.example', automatic: true } }.
  const giveBack = () =>
    ask(() =>
      ambrovex.browser.return(
        taskId,
        { session, generation },
        {
          ...(words.trim() !== '' && { words: words.trim() }),
          ...(kept && { keep: { site: keepAs, automatic: rule === 'automatic' } }),
        },
      ),
    );
  return (
    <div className="task-browser-return" data-browser-return={isAsking ? 'asking' : 'ready'}>
      {isAsking && kept && (
        <div className="task-browser-rule" title={taskBrowserRuleLegend()}>
          <span>{taskBrowserRule({ site: keepAs })}</span>
          <ChoicePills
            label={taskBrowserRule({ site: keepAs })}
            value={rule}
            onChange={setChosen}
            options={[
              { id: 'ask', label: taskBrowserAskEachTime() },
              { id: 'automatic', label: taskBrowserWithoutAsking() },
            ]}
          />
        </div>
      )}
      <div className="task-browser-give">
        {isAsking ? (
          <TextField
            autoFocus
            aria-label={taskBrowserWordsToCrewmate()}
            placeholder={taskBrowserWordsToCrewmate()}
            value={words}
            onChange={({ currentTarget }) => setWords(currentTarget.value)}
          />
        ) : (
          <p dir="auto">
            {taskBrowserReturnNotice()} {kept && caption}
          </p>
        )}
        {!isAsking && !kept && (
          <Button variant="ghost" size="sm" data-browser-words onClick={() => setAsking(true)}>
            {taskBrowserAddWords()}
          </Button>
        )}
        {isAsking && (
          <Button size="sm" onClick={() => setAsking(false)}>
            {designCancel()}
          </Button>
        )}
        <Button
          variant="primary"
          size="sm"
          pending={pending}
          hint={key}
          data-browser-control="return"
          data-key-command="browser.control"
          onClick={() => (kept && !isAsking ? setAsking(true) : void giveBack())}
        >
          {taskBrowserReturn()}
        </Button>
      </div>
    </div>
  );
}
