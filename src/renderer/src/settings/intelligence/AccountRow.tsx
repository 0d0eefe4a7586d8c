/*
 * Draws one model account as a row with its facts, meters, switch and menu, and opens a rename or
 * disconnect step below it. What is shown is worked out on each render from the `account` and
 * `reading` props; the row itself keeps just which step is open. The menu reports a picked step
 * through `onOpen`, and the step closes itself through `onClose`. Requests that alter the account
 * go through the caller's `change`, while signing in again, using a saved reset and turning saved
 * resets on go through `connecting`.
 */
import { type FormEvent, useRef, useState } from 'react';
import {
  accountsUseSavedReset,
  accountsUseSavedResets,
  designCancel,
  designSave,
  settingsSubscriptionsActions,
  settingsSubscriptionsByKey,
  settingsSubscriptionsBySubscription,
  settingsSubscriptionsDisconnectAsk,
  settingsSubscriptionsDisconnectClaude,
  settingsSubscriptionsKeepGoing,
  settingsSubscriptionsMenuDisconnect,
  settingsSubscriptionsName,
  settingsSubscriptionsNoCredits,
  settingsSubscriptionsPrefer,
  settingsSubscriptionsPreferred,
  settingsSubscriptionsRename,
  settingsSubscriptionsSentThrough,
  settingsSubscriptionsSteerwrightAccountTag,
  settingsSubscriptionsSteerwrightAccountWords,
  settingsSubscriptionsUse,
} from '../../../../shared/i18n/messages.ts';
import { quotaProviderOf } from '../../../../shared/modelNames.ts';
import {
  CLAUDE_PROVIDER_ID,
  providerOf,
  sellsCredits,
  takesSavedReset,
} from '../../../../shared/providers.ts';
import { ACCOUNT_LABEL_MAX, type AccountView } from '../../../../shared/records/account.ts';
import type { QuotaProviderView } from '../../../../shared/records/quota.ts';
import { ConnectAside } from '../../accounts/ConnectAside.tsx';
import { connecting, useConnectStep } from '../../accounts/pageConnecting.ts';
import {
  Button,
  IconButton,
  MoreGlyph,
  PointMenu,
  type RowMenuItem,
  Switch,
  TextField,
} from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { AccountMark } from './AccountMark.tsx';
import { type AccountMeter, rowView } from './accountRow.ts';
import { CREDITS_SITE, creditsLine, savedResetsLine } from './credits.ts';
import { verdictFor } from './quotaVerdict.ts';
import './AccountRow.css';

export interface AccountRowProps {
  readonly account: AccountView;
  /** Its allowance as last read. */
  readonly reading: QuotaProviderView | undefined;
  /** The steerwright thinks with it. */
  readonly seatsSteerwright: boolean;
  /**
   * Takes a function, not a running promise, so the caller decides when the request starts. The
   * boolean it resolves to is not used in this row.
   */
  readonly change: (request: () => Promise<unknown>) => Promise<boolean>;
}

/**
 * A single value, so two steps can't be open at once; null means none.
 */
type Open = 'disconnect' | 'rename' | null;

/** One model account: how it stands, what is left of it, and what can be done with it. */
export function AccountRow({ account, reading, seatsSteerwright, change }: AccountRowProps) {
  const [open, setOpen] = useState<Open>(null);
  // The sign-in step is not this row's own: it carries a target, and the aside is drawn just under
  // the row whose id matches `target.accountId`.
  const { signIn } = useConnectStep();
  // Read once, so that the row's view and its verdict are worked out for the same moment.
  const now = Date.now();
  const view = rowView(account, reading, now);
  // Needs `view.kind`, so `rowView` has to come first.
  const verdict = verdictFor(view.kind, reading, now);
  const { id, label, providerId, enabled, pinned } = account;
  // An id that `providerOf` does not know is shown as it is, so the row still has a name.
  const provider = providerOf(providerId)?.name ?? providerId;
  const close = () => setOpen(null);
  return (
    <div className="account-row" data-account={id}>
      <div className="account-row-head">
        <span className="account-dot" data-dot={view.dot} role="img" aria-label={view.dotLabel} />
        <div className="account-row-words">
          <div className="account-row-name">
            <strong>{provider}</strong>
            <bdi>{label}</bdi>
            {pinned && <AccountMark words={settingsSubscriptionsPreferred()}>✱</AccountMark>}
            {seatsSteerwright && (
              <AccountMark words={settingsSubscriptionsSteerwrightAccountWords()}>
                {settingsSubscriptionsSteerwrightAccountTag()}
              </AccountMark>
            )}
          </div>
          <div className="account-row-facts">
            {factsOf(account, reading).map((fact) => (
              <span key={fact}>{fact}</span>
            ))}
            {verdict && <span data-tone={verdict.tone}>{verdict.text}</span>}
          </div>
          {beyondAllowance(account, reading).map((line) => (
            <div key={line} className="account-row-facts">
              <span>{line}</span>
            </div>
          ))}
        </div>
        <div className="account-row-controls">
          {view.signIn && (
            <Button size="sm" variant="primary" onClick={() => connecting.signInAgain(account)}>
              {view.signInLabel}
            </Button>
          )}
          <Switch
            checked={enabled}
            aria-label={settingsSubscriptionsUse({ account: label })}
            onChange={(on) => void change(() => ambrovex.accounts.enable(id, on))}
          />
          <AccountMenu account={account} reading={reading} change={change} onOpen={setOpen} />
        </div>
      </div>
      {view.meters.length > 0 && <Meters meters={view.meters} />}
      {view.stateText && (
        <p className="account-row-state" data-tone={view.stateTone}>
          {view.stateText}
        </p>
      )}
      {open === 'rename' && <Rename account={account} change={change} onClose={close} />}
      {open === 'disconnect' && <Disconnect account={account} change={change} onClose={close} />}
      {signIn?.target.accountId === id && <ConnectAside />}
    </div>
  );
}

/**
 * Gives the short facts under the name, without repeating the label. With the label 'Work', an
 * identity also labelled 'Work' and the plan 'Pro', the result is how the account is paid for,
 * then 'Pro'. The account's own plan goes before the one from the reading. The texts serve as
 * React keys, so two equal ones would clash.
 */
function factsOf(account: AccountView, reading: QuotaProviderView | undefined): readonly string[] {
  const { kind, identity, label, sentThrough } = account;
  return [
    kind === 'api_key' ? settingsSubscriptionsByKey() : settingsSubscriptionsBySubscription(),
    identity?.label === label ? undefined : identity?.label,
    identity?.plan ?? reading?.plan,
    sentThrough && settingsSubscriptionsSentThrough({ host: sentThrough }),
  ].flatMap((fact) => fact || []);
}

/** What the account has once its allowance is spent. */
function beyondAllowance(
  { providerId, keepGoingOnCredits }: AccountView,
  reading: QuotaProviderView | undefined,
): readonly string[] {
  // Both lines are looked up by the quota provider's id, not by the account's `providerId`.
  const quotaId = quotaProviderOf(providerId);
  return [
    creditsLine(quotaId, reading?.credits, keepGoingOnCredits),
    savedResetsLine(quotaId, reading?.savedResets),
  ].flatMap((line) => line ?? []);
}

/**
 * `fill` is a width in percent, and `clock` is measured from the far end: a clock of 30 puts its
 * mark 70% along the bar. A clock of 0 is still drawn, at 100%, as undefined alone leaves it out.
 * The inline properties mirror the bar in right-to-left layouts.
 */
function Meters({ meters }: { readonly meters: readonly AccountMeter[] }) {
  return (
    <div className="account-meters">
      {meters.map(({ id, label, text, fill, bar, figure, clock }) => (
        <div key={id} className="account-meter">
          <span>{label}</span>
          <span className="account-meter-figure" data-figure={figure}>
            {text}
          </span>
          <span className="account-meter-bar" data-bar={bar}>
            <span className="account-meter-fill" style={{ inlineSize: `${fill}%` }} />
            {clock !== undefined && <i style={{ insetInlineStart: `${100 - clock}%` }} />}
          </span>
        </div>
      ))}
    </div>
  );
}

interface MenuProps extends Pick<AccountRowProps, 'account' | 'change' | 'reading'> {
  readonly onOpen: (open: Open) => void;
}

function AccountMenu({ account, reading, change, onOpen }: MenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  // Both the place of the menu and whether it is open: null is closed, and `aria-expanded` follows
  // from it.
  const [at, setAt] = useState<{ readonly x: number; readonly y: number } | null>(null);
  const { id, label, pinned, providerId } = account;
  const name = settingsSubscriptionsActions({ account: label });
  // Built anew on each render, so the ticks and disabled items follow the account. The credits and
  // saved reset items are there just for providers that have them. Rename and disconnect only open
  // their step; nothing is sent until that is confirmed.
  const items: readonly RowMenuItem[] = [
    { label: settingsSubscriptionsRename(), onPick: () => onOpen('rename') },
    {
      label: settingsSubscriptionsPrefer(),
      disabled: pinned,
      onPick: () => void change(() => ambrovex.accounts.prefer(id)),
    },
    ...(sellsCredits(providerId) ? [creditsItem(account, reading, change)] : []),
    ...(takesSavedReset(providerId) ? savedResetItems(account, reading, change) : []),
    { label: settingsSubscriptionsMenuDisconnect(), danger: true, onPick: () => onOpen('disconnect') },
  ];
  const open = () => {
    const box = button.current?.getBoundingClientRect();
    // The menu hangs 4 pixels below the button, from the side where reading starts. A button from
    // 300 to 328 with its bottom at 120 gives x 300 and y 124, or x 328 when the page runs right
    // to left.
    if (box) setAt({ x: document.documentElement.dir === 'rtl' ? box.right : box.left, y: box.bottom + 4 });
  };
  return (
    <>
      <IconButton ref={button} label={name} aria-haspopup="menu" aria-expanded={at !== null} onClick={open}>
        <MoreGlyph />
      </IconButton>
      <PointMenu label={name} items={items} at={at} onClose={() => setAt(null)} />
    </>
  );
}

function creditsItem(
  { id, providerId, keepGoingOnCredits }: AccountView,
  reading: QuotaProviderView | undefined,
  change: AccountRowProps['change'],
): RowMenuItem {
  const site = CREDITS_SITE[quotaProviderOf(providerId)];
  // Blocks the item only when the reading says there are no credits and a site is known to name in
  // the label. Without a reading it stays available.
  const hasNone = reading?.credits?.state === 'none' && site !== undefined;
  return {
    label: hasNone ? settingsSubscriptionsNoCredits({ site }) : settingsSubscriptionsKeepGoing(),
    disabled: hasNone,
    checked: keepGoingOnCredits === true,
    // An unset `keepGoingOnCredits` counts as off: it shows no tick, and the first pick sends
    // `true`.
    onPick: () => void change(() => ambrovex.accounts.keepGoingOnCredits(id, !keepGoingOnCredits)),
  };
}

/**
 * Two items: the first uses one saved reset now, the second is a lasting choice with a tick. The
 * first is disabled only at a reading of exactly 0, so an account not read yet can still try.
 */
function savedResetItems(
  account: AccountView,
  reading: QuotaProviderView | undefined,
  change: AccountRowProps['change'],
): readonly RowMenuItem[] {
  const { id, useSavedResets = false } = account;
  return [
    {
      label: accountsUseSavedReset(),
      disabled: reading?.savedResets?.available === 0,
      onPick: () => connecting.useSavedReset(account),
    },
    {
      label: accountsUseSavedResets(),
      checked: useSavedResets,
      // Turning it off is requested straight away, while turning it on goes through `connecting`,
      // which gets the whole account.
      onPick: () =>
        useSavedResets
          ? void change(() => ambrovex.accounts.setUseSavedResets(id, false))
          : connecting.turnOnSavedResets(account),
    },
  ];
}

interface StepProps extends Pick<AccountRowProps, 'account' | 'change'> {
  readonly onClose: () => void;
}

function Rename({ account: { id, label }, change, onClose }: StepProps) {
  // Starts from the current label each time the step opens, since closing it unmounts the form and
  // drops what was typed.
  const [name, setName] = useState(label);
  const save = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const wanted = name.trim();
    if (wanted === '') return;
    // Closes before the request is sent, so the form does not wait for the answer. A name that is
    // the same after trimming, such as ' Work ' for 'Work', closes the form and sends nothing.
    onClose();
    if (wanted !== label) void change(() => ambrovex.accounts.rename(id, wanted));
  };
  return (
    <form className="account-row-step" onSubmit={save} onKeyDown={closingOnEscape(onClose)}>
      <TextField
        autoFocus
        aria-label={settingsSubscriptionsName()}
        placeholder={settingsSubscriptionsName()}
        maxLength={ACCOUNT_LABEL_MAX}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <Button type="submit" variant="primary" disabled={name.trim() === ''}>
        {designSave()}
      </Button>
      <Button variant="ghost" onClick={onClose}>
        {designCancel()}
      </Button>
    </form>
  );
}

/**
 * Asks before disconnecting. Cancel takes the focus on opening, so an Enter pressed too soon keeps
 * the account.
 */
function Disconnect({ account: { id, label, providerId }, change, onClose }: StepProps) {
  // Holds the message function, not its text; it is called with the label below. Claude accounts
  // have a question of their own.
  const ask =
    providerId === CLAUDE_PROVIDER_ID
      ? settingsSubscriptionsDisconnectClaude
      : settingsSubscriptionsDisconnectAsk;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape leaves the question from any of its buttons.
    <div className="account-row-step" onKeyDown={closingOnEscape(onClose)}>
      <p>{ask({ account: label })}</p>
      <Button
        danger
        onClick={() => {
          onClose();
          void change(() => ambrovex.accounts.disconnect(id));
        }}
      >
        {settingsSubscriptionsMenuDisconnect()}
      </Button>
      <Button autoFocus variant="ghost" onClick={onClose}>
        {designCancel()}
      </Button>
    </div>
  );
}
