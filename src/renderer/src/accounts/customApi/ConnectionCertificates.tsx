/*
 * Lets the person pick a certificate file, has it read outside the window, and puts its text and
 * fingerprints into the shared form. What the review tells about each certificate stays in local
 * state, for display only. Picking or removing a file first empties what was there, together with
 * its approval, so a tick given for one file does not carry over to another.
 */
import { useRef, useState } from 'react';
import { formatDate } from '../../../../shared/i18n/language.ts';
import {
  accountsCustomApiCertificateChoose,
  accountsCustomApiCertificateRemove,
  accountsCustomApiCertificates,
  accountsCustomApiCertificateTooLarge,
  accountsCustomApiCertificateTrust,
  accountsCustomApiCertificateUnreadable,
  accountsCustomApiCertificateUntil,
} from '../../../../shared/i18n/messages.ts';
import type { CustomCertificateView } from '../../../../shared/records/customApi.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, Disclosure } from '../../design/index.ts';
import { Approve } from './Approve.tsx';
import type { HeldForm } from './useConnectionForm.ts';

/**
 * The limit is included: a file of 65,536 bytes is read, one of 65,537 is refused.
 */
const LONGEST_FILE_BYTES = 65_536;

/** The authorities of an organisation that a server on its own network is known by. */
export function ConnectionCertificates({ held }: { readonly held: HeldForm }) {
  const { form, change, errors, refuse, prepared } = held;
  const picker = useRef<HTMLInputElement>(null);
  // Filled only by a review in this mounting. A form that opens with saved certificates has this
  // empty, and the list then falls back to the bare fingerprints in the form.
  const [found, setFound] = useState<readonly CustomCertificateView[]>([]);
  const error = errors.fields.certificates;
  // The approvals without the one for certificates, so that clearing or replacing the file leaves
  // the others, such as the one for plain http, as they are.
  const { certificates: _, ...approvals } = form.approvals;
  const clear = () => {
    setFound([]);
    change({ pem: '', fingerprints: [], approvals }, 'certificates');
  };
  // Clears before it looks at the file, so after a refusal or a failed review the form holds no
  // certificate, not the earlier one. The size is checked before the text is read, which keeps a
  // large file out of memory.
  const take = async (file: File | undefined) => {
    clear();
    if (!file || file.size > LONGEST_FILE_BYTES) {
      return refuse({ certificates: accountsCustomApiCertificateTooLarge() });
    }
    const pem = await file.text();
    try {
      const destination = prepared?.destination ?? form.baseUrl.trim();
      const { certificates } = await ambrovex.accounts.custom.review(destination, 'private', pem);
      setFound(certificates);
      change({ pem, fingerprints: certificates.map(({ fingerprint }) => fingerprint), approvals });
    } catch (failure) {
      refuse({ certificates: failureWords(failure, accountsCustomApiCertificateUnreadable()) });
    }
  };
  return (
    <Disclosure label={accountsCustomApiCertificates()} defaultOpen={form.pem !== ''}>
      <div className="custom-api-section">
        {found.map(({ subject, fingerprint, validTo }) => (
          <div key={fingerprint} className="custom-api-certificate">
            <strong>{subject}</strong>
            <small>{accountsCustomApiCertificateUntil({ date: formatDate(Date.parse(validTo), DAY) })}</small>
            <code dir="ltr">{fingerprint}</code>
          </div>
        ))}
        {found.length === 0 &&
          form.fingerprints.map((fingerprint) => (
            <div key={fingerprint} className="custom-api-certificate">
              <code dir="ltr">{fingerprint}</code>
            </div>
          ))}
        {form.pem !== '' && (
          <Approve
            form={form}
            approval="certificates"
            words={accountsCustomApiCertificateTrust()}
            change={change}
          />
        )}
        {error && (
          <p className="custom-api-error" role="alert">
            {error}
          </p>
        )}
        <input
          ref={picker}
          type="file"
          accept=".pem,.crt,.cer"
          hidden
          onChange={({ target }) => {
            void take(target.files?.[0]);
            // Emptied so that picking the same file again still fires a change event. The file was
            // already taken from the input in the line before.
            target.value = '';
          }}
        />
        <div className="custom-api-row-buttons">
          <Button size="sm" onClick={() => picker.current?.click()}>
            {accountsCustomApiCertificateChoose()}
          </Button>
          {form.pem !== '' && (
            <Button size="sm" variant="ghost" onClick={clear}>
              {accountsCustomApiCertificateRemove()}
            </Button>
          )}
        </div>
      </div>
    </Disclosure>
  );
}

/**
 * Read only when the component renders, by which time the module has run to its end, so it can
 * stand below its use.
 */
const DAY = { year: 'numeric', month: 'short', day: 'numeric' } as const;
