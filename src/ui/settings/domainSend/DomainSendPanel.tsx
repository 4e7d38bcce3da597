/** Letters from domains of the user's own: the key of their Resend account, and which domains can send by what Resend says now. */
import { useEffect, useRef, useState, useSyncExternalStore, type FormEvent } from 'react';
import type { DomainSendStatus, ResendDomainState } from '../../../../bridge/domainSend.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { Button } from '../../design/Button.tsx';
import { FeedbackLine, type Feedback } from '../../design/FeedbackLine.tsx';
import { PasswordField } from '../../design/Field.tsx';
import { Spinner } from '../../design/Spinner.tsx';
import { Tag } from '../../design/Tag.tsx';
import { domainSendStatus, type TavrenDomainSendBridge } from '../../domainSendStatus.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import { shownFailure } from '../../shownFailure.ts';
import { SignInNotice } from '../../tavrenSession/SignInNotice.tsx';
import { NothingToSet, SettingGroup } from '../SettingRow.tsx';
import { useKeptFocus } from '../useKeptFocus.ts';
import './domainSend.css';

const KEY_PAGE = 'https://resend.com/api-keys';
/**
 * Stands in where a failed call brings no text of its own, as when `setKey` answers with `saved`
 * false and no `error`.
 */
const NO_ANSWER = 'Tavren Mail doesn’t answer. Try it again.';

export const DomainSending = () => <DomainSendPanel bridge={getBridge().settings.domainSend} />;

/** `bridge` is null in a build that can't send from a domain. */
export function DomainSendPanel({ bridge }: { bridge: TavrenDomainSendBridge | null }) {
  // The null case is settled here, before any hook runs, so `Panel` can rely on a bridge and call
  // its hooks in the same order on each render.
  return bridge ? (
    <Panel bridge={bridge} />
  ) : (
    <NothingToSet>Sending from your own domain is not available in this build.</NothingToSet>
  );
}

/**
 * The status is held in the `domainSendStatus` store, not in this component. What `Key` hands to
 * the store after a change therefore reaches the domain list here without another reading.
 */
function Panel({ bridge }: { bridge: TavrenDomainSendBridge }) {
  const load = useSyncExternalStore(domainSendStatus.subscribe, domainSendStatus.snapshot);
  // Starts as true because the effect below reads on mount; the button would otherwise look idle
  // during that first reading.
  const [isReading, setReading] = useState(true);
  const read = async () => {
    setReading(true);
    await domainSendStatus.load();
    setReading(false);
  };
  // Calls the store directly, since `isReading` is true already. `void` makes the effect return
  // undefined; React would take a returned promise for a cleanup function.
  useEffect(() => void domainSendStatus.load().then(() => setReading(false)), []);
  // One element for two places: the error branch and the ready branch, of which one at most is
  // rendered. While the kind is 'loading' there is no button.
  const refresh = (
    <Button size="small" icon="refresh" isBusy={isReading} onClick={() => void read()}>
      Check again
    </Button>
  );
  return (
    <>
      <p className="tavren-settings-note">
        Write as any address on a domain that is verified in your own Resend account. You choose it for each message;
        all others leave from their mailbox.
      </p>
      {load.kind === 'loading' && <Spinner label="Asking Resend" />}
      {load.kind === 'error' && (
        <>
          <FeedbackLine feedback={{ isFault: true, text: load.message }} />
          <div className="tavren-settings-actions">{refresh}</div>
        </>
      )}
      {load.kind === 'ready' && (
        <>
          <Key status={load.status} bridge={bridge} />
          <SettingGroup
            title="Your domains"
            hint={isReading ? 'Asking Resend. Until it answers:' : 'By what Resend says at this moment.'}
          >
            <Availability status={load.status} />
            {load.status.domains.length > 0 && (
              <ul className="domain-list" aria-label="Domains at Resend">
                {load.status.domains.map((domain) => (
                  <Domain key={domain.name} {...domain} />
                ))}
              </ul>
            )}
            <div className="tavren-settings-actions">{refresh}</div>
          </SettingGroup>
        </>
      )}
    </>
  );
}

/**
 * Without a key the icon is 'status-info', since nothing has gone wrong yet; with a key that can't
 * send it is 'status-warning'. In both cases the text is the `reason` from the status.
 */
function Availability({ status: { available, reason, configured } }: { status: DomainSendStatus }) {
  return (
    <p className={`tavren-account-status${available ? '' : ' domain-fault'}`} role="status">
      <TavrenIcon name={available ? 'status-success' : configured ? 'status-warning' : 'status-info'} />
      <span>{available ? 'You can send from your own domain.' : reason}</span>
    </p>
  );
}

/**
 * The words come from `status`, so 'not_started' reads 'not started', but the tag goes by
 * `sendingVerified` alone. `bdi` keeps a name in a right-to-left script from reordering the text
 * around it.
 */
const Domain = ({ name, status, sendingVerified }: ResendDomainState) => (
  <li>
    <bdi>{name}</bdi>
    <span>{status.replaceAll('_', ' ')}</span>
    <Tag tone={sendingVerified ? 'success' : 'neutral'}>{sendingVerified ? 'Can send' : 'Can’t send'}</Tag>
  </li>
);

function Key({ status, bridge }: { status: DomainSendStatus; bridge: TavrenDomainSendBridge }) {
  const [key, setKey] = useState('');
  // Both the lock that lets one change run at a time and the mark of which button shows as busy.
  const [work, setWork] = useState<'saving' | 'removing' | null>(null);
  const [feedback, setFeedback] = useState<Feedback | null>(null);
  const placeRef = useRef<HTMLFormElement>(null);
  // When `configured` changes, either the remove button or the link to Resend leaves the form, and
  // a focused element that is unmounted loses the focus.
  useKeptFocus(placeRef, status.configured, 'input');

  const fail = (text: string) => setFeedback({ isFault: true, text });
  // Does nothing while another change is under way. A rejection of `act` becomes feedback here, so
  // the last line is still reached and the form is unlocked after a failure too.
  async function run(kind: 'saving' | 'removing', act: () => Promise<void>): Promise<void> {
    if (work) return;
    setWork(kind);
    setFeedback(null);
    await act().catch((error: unknown) => fail(shownFailure(error, NO_ANSWER)));
    setWork(null);
  }
  const save = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    if (key.trim() === '') return fail('Paste your Resend API key.');
    void run('saving', async () => {
      // The answer is a whole status with `saved` and `error` added; taking these two off leaves
      // what the store holds.
      const { saved, error, ...next } = await bridge.setKey(key);
      // Comes before the check of `saved`, so the panel shows the status that came with a refusal
      // as well.
      domainSendStatus.take(next);
      // Returns before the field is emptied: a key that was refused stays there to be corrected.
      if (!saved) return fail(error ?? NO_ANSWER);
      setKey('');
      setFeedback({ isFault: false, text: 'The key was saved.' });
    });
  };
  const remove = () =>
    run('removing', async () => {
      // Answers in the same shape as `setKey`, with `removed` in place of `saved`, and the rest
      // goes to the store whatever the outcome.
      const { removed, ...next } = await bridge.removeKey();
      domainSendStatus.take(next);
      if (removed) setFeedback({ isFault: false, text: 'The key was removed from this device.' });
      else fail('Nothing was removed.');
    });

  return (
    <form ref={placeRef} className="domain-key" noValidate autoComplete="off" onSubmit={save}>
      <SignInNotice needsKeychain={false} />
      <PasswordField
        label="Resend API key"
        placeholder={status.configured ? 'A key is held. Paste another to replace it.' : 're_…'}
        hint={
          status.encryptionAvailable
            ? 'One with full access. It is kept encrypted on this device and is never shown again.'
            : 'The keychain can’t be used now, so no key can be kept safely.'
        }
        value={key}
        readOnly={work === 'saving'}
        onChange={(event) => {
          // The field is read-only during a save, so emptying it afterwards can't discard
          // something typed in the meantime.
          setKey(event.target.value);
          // The last message was about the former text and would mislead beside a new one.
          setFeedback(null);
        }}
      />
      <FeedbackLine feedback={feedback} />
      <div className="tavren-settings-actions">
        <Button type="submit" look={status.configured ? 'plain' : 'primary'} isBusy={work === 'saving'}>
          {status.configured ? 'Replace key' : 'Save key'}
        </Button>
        {status.configured && (
          <Button isBusy={work === 'removing'} onClick={() => void remove()}>
            Remove key
          </Button>
        )}
        {!status.configured && (
          <Button look="quiet" icon="open-external" onClick={() => void getBridge().openExternal(KEY_PAGE)}>
            Get a key at Resend
          </Button>
        )}
      </div>
    </form>
  );
}
