/*
 * Lays out the whole form of a connection: address, credential, models, headers, certificates and
 * a summary of what will be sent. The state and the work sit in one hook, whose result is handed
 * to the sections; they read from it and report edits through its change function. Saving goes
 * through the same hook, either by submitting or, once something has failed, by a second button
 * that saves paused. What the hook learned about the address decides which approvals are asked
 * for.
 */
import { useRef } from 'react';
import { formatList } from '../../../../shared/i18n/language.ts';
import {
  accountsApiKey,
  accountsConnectCancel,
  accountsCustomApi,
  accountsCustomApiAddress,
  accountsCustomApiAnswer,
  accountsCustomApiAnswerReserved,
  accountsCustomApiChecking,
  accountsCustomApiCommand,
  accountsCustomApiConnectWith,
  accountsCustomApiException,
  accountsCustomApiFetching,
  accountsCustomApiHttp,
  accountsCustomApiKey,
  accountsCustomApiKeySaved,
  accountsCustomApiKindLocal,
  accountsCustomApiKindPrivate,
  accountsCustomApiKindPublic,
  accountsCustomApiName,
  accountsCustomApiNoKey,
  accountsCustomApiProtocol,
  accountsCustomApiReaching,
  accountsCustomApiRefresh,
  accountsCustomApiSave,
  accountsCustomApiSavePaused,
  accountsCustomApiSaving,
  accountsCustomApiSends,
  accountsCustomApiSendsHeaders,
  accountsCustomApiSendsKey,
  accountsCustomApiSendsTest,
  accountsCustomApiSendsToken,
} from '../../../../shared/i18n/messages.ts';
import type { CustomApiProtocol, PreparedConnection } from '../../../../shared/records/customApi.ts';
import { Button, ChoicePills, Dialog, SecretField, TextField } from '../../design/index.ts';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import { Approve } from './Approve.tsx';
import { ConnectionCertificates } from './ConnectionCertificates.tsx';
import { ConnectionHeaders } from './ConnectionHeaders.tsx';
import { ConnectionModels } from './ConnectionModels.tsx';
import { type Approval, type ConnectionForm, type FormSeed, isApproved } from './connectionForm.ts';
import { Field } from './Field.tsx';
import { type FormWork, type HeldForm, savedLine, useConnectionForm } from './useConnectionForm.ts';
import './CustomApiDialog.css';

export interface CustomApiDialogProps {
  readonly label?: string;
  /**
   * What the form starts from; left out for a blank one.
   */
  readonly seed?: FormSeed;
  /**
   * Called by the dialog and the cancel button, and also handed to the form's hook.
   */
  readonly onClose: () => void;
}

/**
 * The labels are fixed text and not messages, so they read the same in each language.
 */
const PROTOCOLS: readonly { readonly value: CustomApiProtocol; readonly label: string }[] = [
  { value: 'openai-completions', label: 'Chat Completions' },
  { value: 'openai-responses', label: 'Responses' },
  { value: 'anthropic-messages', label: 'Anthropic Messages' },
];

/** The form of a connection to a model server of the person's own: a new one, a saved one, or one from their file. */
export function CustomApiDialog({ label = accountsCustomApi(), seed = {}, onClose }: CustomApiDialogProps) {
  // One held form serves all sections, so the approvals, the models and the summary see the same
  // edit at once.
  const held = useConnectionForm(seed, onClose);
  // An edit of the address sends an empty set of approvals with it, because what was allowed for
  // one address must not hold for the next. That is why it names the certificates field as well as
  // its own.
  const { form, change, errors, work, save, hasFailed } = held;
  const { fields } = errors;
  // Work in progress comes before the outcome of the last save, so the status line never shows an
  // old result while something runs.
  const line = work ? WORK_WORDS[work]() : savedLine(errors);
  return (
    <Dialog title={label} onClose={onClose}>
      <form
        className="custom-api"
        aria-busy={held.isLocked}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void save(false);
        }}
      >
        <div className="custom-api-pair">
          <Field label={accountsCustomApiName()} error={fields.name}>
            {(control) => (
              <TextField
                {...control}
                autoFocus
                maxLength={64}
                value={form.label}
                onChange={({ target }) => change({ label: target.value }, 'name')}
              />
            )}
          </Field>
          <div className="custom-api-field">
            <span>{accountsCustomApiProtocol()}</span>
            <SettingSelect
              label={accountsCustomApiProtocol()}
              value={form.protocol}
              options={PROTOCOLS}
              onChange={(protocol) => change({ protocol })}
            />
          </div>
        </div>
        <Field label={accountsCustomApiAddress()} error={fields.address}>
          {(control) => (
            <TextField
              {...control}
              dir="ltr"
              placeholder="https://models.example.com/v1"
              value={form.baseUrl}
              onChange={({ target }) =>
                change({ baseUrl: target.value, approvals: {} }, 'address', 'certificates')
              }
            />
          )}
        </Field>
        <AddressApprovals held={held} />
        <Credential form={form} change={change} error={fields.key} />
        <ConnectionModels held={held} />
        <ConnectionHeaders form={form} change={change} error={fields.headers} />
        <ConnectionCertificates held={held} />
        <footer className="custom-api-end">
          <SentThings form={form} prepared={held.prepared} />
          {fields.save && (
            <p className="custom-api-error" role="alert">
              {fields.save}
            </p>
          )}
          <div className="custom-api-buttons">
            <p role="status">{line}</p>
            {hasFailed && (
              <Button variant="ghost" disabled={work !== null} onClick={() => void save(true)}>
                {accountsCustomApiSavePaused()}
              </Button>
            )}
            <Button variant="ghost" onClick={onClose}>
              {accountsConnectCancel()}
            </Button>
            <Button type="submit" variant="primary" disabled={work !== null}>
              {accountsCustomApiSave()}
            </Button>
          </div>
        </footer>
      </form>
    </Dialog>
  );
}

/**
 * Null, which means no work, is left out of the keys, so the caller has to test for it before
 * looking up a word.
 */
const WORK_WORDS: Readonly<Record<NonNullable<FormWork>, () => string>> = {
  checking: accountsCustomApiChecking,
  fetching: accountsCustomApiFetching,
  reaching: accountsCustomApiReaching,
  saving: accountsCustomApiSaving,
};

/**
 * Switches between a typed key and a command that yields one. The switch sends only the chosen
 * way, not a cleared key or command. Both ways report under the same key field, so one error
 * serves whichever input shows. A saved key is not filled in: the input stays empty and its
 * placeholder says that there is one.
 */
function Credential({
  form,
  change,
  error,
}: Pick<HeldForm, 'form' | 'change'> & { readonly error: string | undefined }) {
  const { way, key, keepsKey, command, refreshSeconds } = form;
  return (
    <div className="custom-api-credential">
      <ChoicePills
        label={accountsCustomApiConnectWith()}
        value={way}
        options={[
          { id: 'key', label: accountsApiKey() },
          { id: 'command', label: accountsCustomApiCommand() },
        ]}
        onChange={(chosen) => change({ way: chosen }, 'key')}
      />
      {way === 'key' ? (
        <Field label={accountsCustomApiKey()} error={error}>
          {(control) => (
            <SecretField
              {...control}
              placeholder={keepsKey ? accountsCustomApiKeySaved() : accountsCustomApiNoKey()}
              value={key}
              onValue={(typed) => change({ key: typed }, 'key')}
            />
          )}
        </Field>
      ) : (
        <div className="custom-api-pair">
          <Field label={accountsCustomApiCommand()} error={error}>
            {(control) => (
              <TextField
                {...control}
                dir="ltr"
                value={command}
                onChange={({ target }) => change({ command: target.value }, 'key')}
              />
            )}
          </Field>
          <Field label={accountsCustomApiRefresh()}>
            {(control) => (
              <TextField
                {...control}
                inputMode="numeric"
                value={refreshSeconds}
                onChange={({ target }) => change({ refreshSeconds: target.value })}
              />
            )}
          </Field>
        </div>
      )}
    </div>
  );
}

/** What the address turned out to need, and what its name leads to. */
function AddressApprovals({ held: { form, change, prepared, errors } }: { readonly held: HeldForm }) {
  // A box shows when the address needs the approval or when it has already been given, so a ticked
  // box stays in reach, and can be unticked, while there is no prepared connection.
  const shown: readonly Approval[] = (['http', 'exception'] as const).filter(
    (approval) => prepared?.needs.includes(approval) || isApproved(form, approval),
  );
  // True when the destination itself was turned down or would need an exception. Only then are the
  // addresses behind the name listed; needing plain http alone doesn't list them.
  const isRefused = prepared?.failure === 'destination' || prepared?.needs.includes('exception');
  // With no boxes to show, a refusal still gets its list of addresses, but only while the address
  // field carries an error. If only http is needed, one box shows and no list; if the destination
  // failed and nothing can be approved, the list shows and no box.
  if (shown.length === 0 && !(isRefused && errors.fields.address)) return null;
  return (
    <div className="custom-api-approvals">
      {isRefused && prepared && <p dir="ltr">{formatList(prepared.addresses.map(customNetworkLabel))}</p>}
      {shown.map((approval) => (
        <Approve
          key={approval}
          form={form}
          approval={approval}
          words={approval === 'http' ? accountsCustomApiHttp() : accountsCustomApiException()}
          change={change}
        />
      ))}
    </div>
  );
}

/**
 * Keyed by plain string, so a lookup can miss, and the label below has words for that case.
 */
const KINDS: Readonly<Record<string, () => string>> = {
  local: accountsCustomApiKindLocal,
  private: accountsCustomApiKindPrivate,
  public: accountsCustomApiKindPublic,
};

/**
 * Names an address with its kind where the kind is local, private or public. For any other kind it
 * uses the words for a reserved address, which take the address alone.
 */
export function customNetworkLabel({ address, kind }: PreparedConnection['addresses'][number]): string {
  const known = KINDS[kind];
  return known
    ? accountsCustomApiAnswer({ address, kind: known() })
    : accountsCustomApiAnswerReserved({ address });
}

/** Where a check sends to, and what goes along. */
function SentThings({
  form,
  prepared,
}: {
  readonly form: ConnectionForm;
  readonly prepared: PreparedConnection | null;
}) {
  // The last destination shown. It keeps the summary in place while the address is being retyped
  // and doesn't parse.
  const last = useRef('');
  const destination = URL.parse(form.baseUrl.trim())?.origin ?? prepared?.destination ?? last.current;
  // An address without a web origin has the text 'null' as its origin: localhost:8080 parses with
  // localhost as its scheme. Leaving here also keeps that text out of the remembered destination.
  if (!destination || destination === 'null') return null;
  last.current = destination;
  // Only the names are shown, not the values, and rows whose name is still blank are left out.
  const names = form.headers.map(({ name }) => name.trim()).filter((name) => name !== '');
  // The test request is listed in each case, the rest only if the form has it. With the key way,
  // no key typed or saved, and one header named X-Team, the list is that header and the test.
  const things = [
    ...(form.way === 'command' ? [accountsCustomApiSendsToken()] : []),
    ...(form.way === 'key' && (form.key !== '' || form.keepsKey) ? [accountsCustomApiSendsKey()] : []),
    ...(names.length > 0 ? [accountsCustomApiSendsHeaders({ names: formatList(names) })] : []),
    accountsCustomApiSendsTest(),
  ];
  return (
    <p className="custom-api-sends">{accountsCustomApiSends({ destination, things: formatList(things) })}</p>
  );
}
