/** The user's own Claude account. What is pasted here goes to the main process and is never shown again. */
import { useRef, useState, type FormEvent, type ReactNode } from 'react';
import type { ClaudeAccountStatus, ClaudeCredentialKind } from '../../../bridge/claude.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { SegmentedControl, Switch } from '../design/Choice.tsx';
import { FeedbackLine, type Feedback } from '../design/FeedbackLine.tsx';
import { PasswordField, TextField } from '../design/Field.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { useClaudeAccount } from '../assistant/claudeAccount.ts';
import { SignInNotice } from '../tavrenSession/SignInNotice.tsx';
import { useSettings } from '../settingsStore.ts';
import { SettingGroup, WriteFailure } from './SettingRow.tsx';
import { useKeptFocus } from './useKeptFocus.ts';

const KEY_PAGE = 'https://console.anthropic.com/settings/keys';

const KINDS: Record<ClaudeCredentialKind, { way: string; field: string; placeholder: string }> = {
  api_key: { way: 'API key', field: 'API key', placeholder: 'sk-ant-api03-…' },
  oauth: { way: 'Claude subscription token', field: 'Subscription token', placeholder: 'sk-ant-oat01-…' },
};
const WAYS = (['api_key', 'oauth'] as const).map((value) => ({ value, label: KINDS[value].way }));

export function ClaudeSection() {
  const { settings, set } = useSettings();
  return (
    <>
      <ClaudeAccount>
        <h4>Use your own Claude</h4>
      </ClaudeAccount>
      <SettingGroup title="When Tavren can’t be reached">
        <WriteFailure />
        <Switch
          label="Use my Claude when Tavren is unreachable"
          hint="Also while you aren’t signed in to Tavren."
          isChecked={settings.aiLocalFallback}
          onChange={(aiLocalFallback) => void set({ aiLocalFallback })}
        />
      </SettingGroup>
      <SettingGroup title="What your Claude reads, and when">
        <dl className="tavren-claude-ways">
          <dt>You open the Digest</dt>
          <dd>Sender, subject and first words of the newest conversations in your Inbox.</dd>
          <dt>You read with the assistant open</dt>
          <dd>The whole message, to find instructions that are hidden in it.</dd>
          <dt>You ask for something</dt>
          <dd>
            The conversation that is open or that it is about. For a draft or a signature, also messages that you have
            sent.
          </dd>
        </dl>
        <p className="tavren-settings-note">
          Each time is at most one call that your Claude account counts. While nobody is at this window, none is made.
        </p>
      </SettingGroup>
      <SettingGroup title="Where your messages go">
        <dl className="tavren-claude-ways">
          <dt>API key</dt>
          <dd>Straight to Anthropic, under its commercial terms.</dd>
          <dt>Subscription token</dt>
          <dd>Straight to Anthropic, under its consumer terms.</dd>
          <dt>Tavren sign-in</dt>
          <dd>To Tavren’s servers.</dd>
        </dl>
      </SettingGroup>
    </>
  );
}

/** `children` stand above it. */
export function ClaudeAccount({ children }: { children?: ReactNode }) {
  const { status, loading, connect, disconnect, load } = useClaudeAccount();
  const placeRef = useRef<HTMLDivElement>(null);
  const isConnected = status.state === 'present';
  useKeptFocus(placeRef, isConnected);
  return (
    <div ref={placeRef} className="tavren-claude">
      {children}
      {isConnected ? (
        <Connected status={status} onDisconnect={disconnect} onChanged={load} />
      ) : (
        <Connect isExpired={status.state === 'expired'} isLoading={loading} onConnect={connect} />
      )}
    </div>
  );
}

interface ConnectProps {
  isExpired: boolean;
  isLoading: boolean;
  onConnect: ReturnType<typeof useClaudeAccount>['connect'];
}

function Connect({ isExpired, isLoading, onConnect }: ConnectProps) {
  const [kind, setKind] = useState<ClaudeCredentialKind>('api_key');
  const [credential, setCredential] = useState('');
  /** What is being tried now. */
  const [tried, setTried] = useState<ClaudeCredentialKind | null>(null);
  const [fault, setFault] = useState<{ kind: ClaudeCredentialKind; text: string }>();
  const { field, placeholder } = KINDS[kind];

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (tried || isLoading) return;
    if (credential.trim() === '') {
      return setFault({ kind, text: `Paste your ${field === 'API key' ? field : field.toLowerCase()}.` });
    }
    setTried(kind);
    const result = await onConnect(credential.trim(), { kind });
    setTried(null);
    if (result.ok) setCredential('');
    else setFault({ kind, text: result.message });
  };

  return (
    <form noValidate autoComplete="off" onSubmit={(event) => void submit(event)}>
      {isExpired && (
        <Banner tone="warning">Your Claude account no longer accepts its sign-in. Connect it again.</Banner>
      )}
      <SegmentedControl
        label="How to connect"
        options={WAYS}
        value={kind}
        onChange={(chosen) => {
          setKind(chosen);
          setCredential('');
          setFault(undefined);
        }}
      />
      <SignInNotice needsKeychain={false} />
      <PasswordField
        label={field}
        placeholder={placeholder}
        hint={
          kind === 'api_key'
            ? 'Recommended. It is kept encrypted on this device.'
            : 'It is kept encrypted on this device.'
        }
        error={fault && (fault.kind === kind ? fault.text : `${KINDS[fault.kind].way}: ${fault.text}`)}
        value={credential}
        readOnly={tried === kind}
        onChange={(event) => {
          setCredential(event.target.value);
          setFault(undefined);
        }}
      />
      <div className="tavren-settings-actions">
        <Button type="submit" look="primary" isBusy={tried !== null}>
          Connect
        </Button>
        {kind === 'api_key' && (
          <Button look="quiet" icon="open-external" onClick={() => void getBridge().openExternal(KEY_PAGE)}>
            Get an API key
          </Button>
        )}
      </div>
    </form>
  );
}

interface ConnectedProps {
  status: ClaudeAccountStatus;
  onDisconnect(): Promise<boolean>;
  onChanged(): Promise<void>;
}

const NOT_SAVED = 'Could not save the model right now. Please try again.';

function Connected({ status, onDisconnect, onChanged }: ConnectedProps) {
  const current = status.model ?? '';
  const [model, setModel] = useState(current);
  const [work, setWork] = useState<'saving' | 'disconnecting' | null>(null);
  const [feedback, setFeedback] = useState<Feedback | null>(null);

  const save = async (event: FormEvent) => {
    event.preventDefault();
    const wanted = model.trim();
    if (work || wanted === current) return;
    setWork('saving');
    setFeedback(null);
    const result = await getBridge()
      .claude.setToken({ accessToken: '', model: wanted })
      .catch(() => ({ ok: false as const, message: NOT_SAVED }));
    if (result.ok) await onChanged();
    setFeedback(result.ok ? { isFault: false, text: 'Saved.' } : { isFault: true, text: result.message });
    setWork(null);
  };
  const leave = async () => {
    setWork('disconnecting');
    if (await onDisconnect()) return;
    setFeedback({ isFault: true, text: 'Couldn’t disconnect. Your Claude account is still connected.' });
    setWork(null);
  };

  return (
    <form noValidate autoComplete="off" onSubmit={(event) => void save(event)}>
      <p className="tavren-account-status" role="status">
        <TavrenIcon name="status-success" />
        <span>
          Connected
          {status.label ? ` as ${status.label}` : ''}
          {status.kind ? ` · ${KINDS[status.kind].way}` : ''}
        </span>
      </p>
      <TextField
        label="Model"
        hint="Leave it empty for the usual one."
        spellCheck={false}
        value={model}
        onChange={(event) => setModel(event.target.value)}
      />
      <FeedbackLine feedback={feedback} />
      <div className="tavren-settings-actions">
        <Button type="submit" isBusy={work === 'saving'} aria-disabled={model.trim() === current || undefined}>
          Save model
        </Button>
        <Button isBusy={work === 'disconnecting'} onClick={() => void leave()}>
          Disconnect
        </Button>
      </div>
    </form>
  );
}
