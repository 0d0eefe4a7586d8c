/*
 * Draws the current step of connecting an account from the shared state that useConnectStep gives.
 * The steps keep no progress of their own: their buttons call connecting, and the state that
 * follows decides what is drawn next. A sign-in goes from a choice of ways to notices and
 * questions, and may end in a failure or an expired code, both of which offer another try. The one
 * thing held here is what somebody is typing into a field.
 */
import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { forgePlace } from '../../../shared/forge/forgeOf.ts';
import { formatTime } from '../../../shared/i18n/language.ts';
import {
  accountsApiKey,
  accountsBrowserSignIn,
  accountsCodeExpiredAt,
  accountsConnectCancel,
  accountsConnecting,
  accountsConnectProvider,
  accountsOpenSignInPage,
  accountsPickWay,
  accountsReadyingSavedResets,
  accountsUseSavedReset,
  accountsUseSavedResets,
  accountsUsingSavedReset,
  designSubmit,
  designTryAgain,
  forgesSignIn,
} from '../../../shared/i18n/messages.ts';
import { providerOf } from '../../../shared/providers.ts';
import type { AuthNotice, AuthPromptView, ProviderView } from '../../../shared/records/account.ts';
import { ignored } from '../common/ignored.ts';
import { Button, SecretField, TextField } from '../design/index.ts';
import { SettingError } from '../settingRows/SettingError.tsx';
import { AsideFrame } from './AsideFrame.tsx';
import { CodeExpired } from './CodeExpired.tsx';
import { CopyButton } from './CopyButton.tsx';
import { connecting, useConnectStep } from './pageConnecting.ts';
import type { SignInView } from './signIn.ts';

/** The step that connects an account, from the choice of a way to its end. Draws nothing while none is under way. */
export function ConnectAside() {
  const { choosing, signIn } = useConnectStep();
  // A choice of ways goes before a sign-in, so it is drawn even where both are there.
  if (choosing) return <Ways provider={choosing} />;
  if (!signIn) return null;
  if (signIn.state === 'expired') {
    return (
      <CodeExpired
        providerId={signIn.target.providerId}
        title={titleOf(signIn)}
        onNewCode={connecting.again}
        onClose={connecting.cancel}
      />
    );
  }
  return <SignInStep signIn={signIn} />;
}

/**
 * The ways keep the order of provider.signIn, and the first one takes the keyboard. Any way other
 * than 'oauth' is labelled as an API key.
 */
function Ways({ provider }: { readonly provider: ProviderView }) {
  const first = useFirstFocus<HTMLButtonElement>();
  return (
    <AsideFrame title={accountsPickWay({ provider: provider.name })}>
      <div className="connect-aside-buttons">
        {provider.signIn.map((way, place) => (
          <Button
            key={way}
            ref={place === 0 ? first : undefined}
            data-connect-method={way}
            onClick={() => connecting.pick(way)}
          >
            {way === 'oauth' ? accountsBrowserSignIn() : accountsApiKey()}
          </Button>
        ))}
        <Cancel />
      </div>
    </AsideFrame>
  );
}

/**
 * Keyed by what savedReset holds, with 'connect' for a sign-in that uses none. The entries are
 * functions, so the words are made when they are drawn.
 */
const goingOn = {
  connect: accountsConnecting,
  now: accountsUsingSavedReset,
  'on-their-own': accountsReadyingSavedResets,
};

function SignInStep({ signIn }: { readonly signIn: SignInView }) {
  const { state, notice, question, failure } = signIn;
  const title = titleOf(signIn);
  const going = goingOn[signIn.target.savedReset ?? 'connect'];
  // A failure replaces the whole step, so a notice or question that is still in the state isn't
  // drawn beside it.
  if (state === 'failed') return <Failed title={title} why={failure} />;
  // A device code stays above a question, while the message of another notice shows only when
  // nothing is asked, in place of the general words. The key on Question mounts a new field for
  // each prompt, so words typed for one question don't stand in the next and the new field takes
  // the focus.
  return (
    <AsideFrame title={title} end={notice && 'url' in notice && <OpenPage url={notice.url} />}>
      {notice?.kind === 'device_code' && <Code notice={notice} />}
      {question ? (
        <Question key={question.promptId} question={question} />
      ) : (
        <div className="connect-aside-buttons">
          <p className="connect-aside-going" role="status">
            {notice && notice.kind !== 'device_code' ? notice.message : going()}
          </p>
          <Cancel />
        </div>
      )}
    </AsideFrame>
  );
}

function titleOf({ target: { providerId, type, savedReset } }: SignInView): string {
  // Asked first, because a sign-in for a saved reset is named after the reset, whatever its
  // provider or type.
  if (savedReset) return savedReset === 'now' ? accountsUseSavedReset() : accountsUseSavedResets();
  // Where no name is found for a host or a provider, its id stands in the title.
  if (type === 'code-host') return forgesSignIn({ host: forgePlace({ host: providerId }) ?? providerId });
  return accountsConnectProvider({ provider: providerOf(providerId)?.name ?? providerId });
}

function Failed({ title, why }: { readonly title: string; readonly why: string | null }) {
  // Trying again is the first thing the keyboard reaches. The step is mounted anew after each
  // running state, so a second failure takes the focus too.
  const again = useFirstFocus<HTMLButtonElement>();
  return (
    <AsideFrame title={title}>
      <SettingError error={why} surface="sign-in" />
      <div className="connect-aside-buttons">
        <Button ref={again} variant="primary" onClick={connecting.again}>
          {designTryAgain()}
        </Button>
        <Cancel />
      </div>
    </AsideFrame>
  );
}

/** The page opens by itself where it can; this is for when it was closed, or never came. */
function OpenPage({ url }: { readonly url: string }) {
  // A page that can't be opened changes nothing in the step; the catch keeps the rejection from
  // going unhandled.
  return (
    <Button size="sm" onClick={() => void ambrovex.app.openExternal(url).catch(ignored)}>
      {accountsOpenSignInPage()}
    </Button>
  );
}

/**
 * The time is left out when the notice has no expiresAt. The code is set left to right, so its
 * characters keep their order in a language written from right to left.
 */
function Code({ notice }: { readonly notice: Extract<AuthNotice, { readonly kind: 'device_code' }> }) {
  const { userCode, expiresAt, message } = notice;
  return (
    <div className="connect-aside-notice">
      <p>
        {message}
        {expiresAt !== undefined && <small>{accountsCodeExpiredAt({ time: formatTime(expiresAt) })}</small>}
      </p>
      <span className="connect-aside-code" dir="ltr">
        {userCode}
      </span>
      <CopyButton text={userCode} what="code" />
    </div>
  );
}

/**
 * A choice is answered with the option's id, not with the label that was read. Every other kind
 * gets a typed field, hidden only for 'secret'.
 */
function Question({ question }: { readonly question: AuthPromptView }) {
  if (question.kind === 'select') {
    return (
      <>
        <p>{question.message}</p>
        <div className="connect-aside-buttons">
          {question.options.map(({ id, label }) => (
            <Button key={id} onClick={() => connecting.answer(id)}>
              {label}
            </Button>
          ))}
          <Cancel />
        </div>
      </>
    );
  }
  return <TypedAnswer message={question.message} isSecret={question.kind === 'secret'} />;
}

/** A field for what the provider asks. The words go with the answer, and nothing here keeps them. */
function TypedAnswer({ message, isSecret }: { readonly message: string; readonly isSecret: boolean }) {
  const [words, setWords] = useState('');
  const id = useId();
  const form = useRef<HTMLFormElement>(null);
  // Looks the input up through the form, so one effect serves both kinds of field. It runs once,
  // on mounting.
  useEffect(() => form.current?.querySelector('input')?.focus(), []);
  const send = (event: FormEvent) => {
    event.preventDefault();
    // Clearing the state doesn't touch words in this call, which still holds what was typed, so
    // the answer below gets the full text. An empty field is sent as an empty answer.
    setWords('');
    connecting.answer(words);
  };
  return (
    <form ref={form} onSubmit={send}>
      <label className="connect-aside-question" htmlFor={id}>
        {message}
      </label>
      <div className="connect-aside-buttons">
        {isSecret ? (
          <SecretField id={id} value={words} onValue={setWords} />
        ) : (
          <TextField id={id} value={words} onChange={({ target }) => setWords(target.value)} />
        )}
        <Button type="submit" variant="primary">
          {designSubmit()}
        </Button>
        <Cancel />
      </div>
    </form>
  );
}

/**
 * The handler is passed on without its object, here and for trying again, so these functions must
 * work without a this.
 */
function Cancel() {
  return (
    <Button variant="ghost" onClick={connecting.cancel}>
      {accountsConnectCancel()}
    </Button>
  );
}

/**
 * The empty list of dependencies gives the focus once, after mounting. Later renders don't pull it
 * back from where somebody has moved it, and a ref that was attached to nothing is passed over.
 */
function useFirstFocus<Control extends HTMLElement>() {
  const control = useRef<Control>(null);
  useEffect(() => control.current?.focus(), []);
  return control;
}
