/** Whether other programs on this computer may reach the mail, with what token, and what they did with it. */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { AgentAccessLiveStatus, AgentAuditLogResult } from '../../../../bridge/agentAccess.ts';
import { localTimeFormat } from '../../../shared/localTime.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { Banner } from '../../design/Banner.tsx';
import { Button } from '../../design/Button.tsx';
import { Switch } from '../../design/Choice.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { TextField } from '../../design/Field.tsx';
import { deviceNoun } from '../../deviceNoun.ts';
import { claimFocus, leaveFocus, selectWords } from '../../focus.ts';
import { settingsStore, useSettings } from '../../settingsStore.ts';
import { shownFailure } from '../../shownFailure.ts';
import { SettingGroup } from '../SettingRow.tsx';
import { AgentAuditLogViewer, VISIBLE_ROWS } from './AgentAuditLogViewer.tsx';
import { createAgentAccess, LOOK_EVERY_MS, type AgentAccess } from './agentAccess.ts';
import './agents.css';

/**
 * Lets somebody open the mail to other programs on the same computer, choose the port, make and
 * copy the token, and see what was done with it. One access object, made by the panel and handed
 * to its parts, holds the work under way, the last fault and the token; the live status is a
 * second store within it. What is saved comes from the settings, what is really so comes from the
 * status, and the panel tells where the two differ. The log below is read on its own timer.
 */
const dayText = localTimeFormat({ dateStyle: 'long' });

export function AgentAccessPanel() {
  const { settings } = useSettings();
  // Made once per mounted panel, so all its parts share the same work, fault and token. The bridge
  // is passed as a function, so it is asked for only when it is used.
  const [access] = useState(() => createAgentAccess(() => getBridge().settings.agentAccess, settingsStore));
  const { work, fault } = useSyncExternalStore(access.subscribe, access.snapshot);
  const status = useSyncExternalStore(access.status.subscribe, access.status.snapshot);
  // These are the saved values. The port on which Tavren Mail really listens is in the status and
  // may be another one.
  const { enabled, port } = settings.agentAccess;
  useEffect(() => access.attend(), [access]);
  return (
    <>
      <Switch
        label="Allow local agent access"
        hint="Other programs here can work with your mail. Whoever has the token can read all of it, one-time codes included. Nothing is sent without your yes."
        isChecked={enabled}
        isDisabled={status === undefined}
        onChange={access.turn}
      />
      <FeedbackLine feedback={faultOf(fault ?? (work ? null : obstacle(enabled, status)))} />
      <PortField access={access} port={port} status={status} />
      {enabled && status?.collisionMessage && (
        <div className="tavren-agent-notice">
          <Banner tone="warning" title={`Now ${status.collisionMessage}.`} actions={<NewToken access={access} />}>
            Agents that still call {status.port} hand their token to the program there. Give them port{' '}
            {status.listeningPort} and a new token.
          </Banner>
        </div>
      )}
      {enabled && <Token access={access} status={status} />}
      <WhatAgentsDid access={access} fault={status?.logFault ?? null} />
    </>
  );
}

const faultOf = (text: string | null) => (text === null ? null : { isFault: true, text });

/** What keeps agents away, though nothing has just failed. */
function obstacle(isOn: boolean, status: AgentAccessLiveStatus | null | undefined): string | null {
  // Undefined means that no status has come yet, so nothing is claimed; null means that it could
  // not be had. The panel calls this only when nothing has just failed and no work is under way,
  // so a passing state during a change isn't shown as an obstacle.
  if (status === undefined) return null;
  if (status === null) return 'Tavren Mail can’t say now whether agents reach it.';
  // Comes before the cases of the token, because a new token helps nobody while nothing listens.
  if (isOn && status.listeningPort === null) {
    return 'Agent access is saved as on, but Tavren Mail isn’t listening for agents. Turn it off and on again, or change the port.';
  }
  if (isOn && hasEnded(status)) {
    return `The token ended on ${dayText.format(status.tokenExpiresAt!)}, so agents are turned away. They need a new one.`;
  }
  // Looked at even while access is off, so that it is known before somebody turns it on.
  if (!status.encryptionAvailable) {
    return `The keychain of ${deviceNoun()} can’t be used now, so no token can be kept safely.`;
  }
  // What is left is a token without a known end. While access is off that is no obstacle; while it
  // is on, it is taken to mean that the token can't be read.
  if (!isOn || status.tokenExpiresAt !== null) return null;
  return 'The token can’t be read any more, so agents are turned away. They need a new one.';
}

/**
 * The very moment of the end already counts as ended. Null is no end at all, so it gives false
 * here and is dealt with by obstacle.
 */
const hasEnded = ({ tokenExpiresAt }: AgentAccessLiveStatus) => tokenExpiresAt !== null && tokenExpiresAt <= Date.now();

interface PartProps {
  access: AgentAccess;
  status: AgentAccessLiveStatus | null | undefined;
}

/**
 * What is typed lives in a draft until Enter, leaving the field, or unmounting hands it over.
 * Without a draft the saved port is shown, so the field follows changes made elsewhere.
 */
function PortField({ access, port, status }: PartProps & { port: number }) {
  const [draft, setDraft] = useState<string>();
  const commit = async () => {
    // Enter commits, and the blur that comes later calls this again. Once the draft is cleared,
    // the second call does nothing.
    if (draft === undefined) return;
    await access.takePort(draft);
    // What was typed meanwhile stays.
    setDraft((now) => (now === draft ? undefined : now));
  };
  // The cleanup below is set up once, on mounting. As an effect event this still sees the latest
  // draft; a plain function would keep the one from the first drawing, which is undefined, and
  // what was typed would be lost.
  const leave = useEffectEvent(() => void commit());
  // A field that goes away loses the focus without a word.
  useEffect(() => () => leave(), []);
  return (
    <TextField
      label="Port"
      className="tavren-agent-port"
      hint={
        status?.listeningPort
          ? `Agents reach Tavren Mail at http://127.0.0.1:${status.listeningPort}.`
          : 'Any from 1024 to 65535.'
      }
      inputMode="numeric"
      autoComplete="off"
      value={draft ?? String(port)}
      onChange={(event) => setDraft(event.target.value)}
      onBlur={() => void commit()}
      onKeyDown={(event) => {
        if (event.key === 'Enter') void commit();
      }}
    />
  );
}

/**
 * Stands in the warning about the port or in the token group, never in both: each place looks at
 * collisionMessage. It listens to the access itself, so it shows as busy wherever it is drawn.
 */
function NewToken({ access }: Pick<PartProps, 'access'>) {
  const { work } = useSyncExternalStore(access.subscribe, access.snapshot);
  return (
    <Button isBusy={work === 'token'} onClick={() => void access.regenerateToken()}>
      Regenerate token
    </Button>
  );
}

/**
 * The token is held by the access only after it is made; otherwise the field is empty and its
 * placeholder says why. The button for copying is drawn only with a token, which is what lets copy
 * read it without a check.
 */
function Token({ access, status }: PartProps) {
  const { token } = useSyncExternalStore(access.subscribe, access.snapshot);
  const [copied, setCopied] = useState<string | null>(null);
  const [copyFault, setCopyFault] = useState<string | null>(null);
  const fieldRef = useRef<HTMLInputElement>(null);
  const copy = async () => {
    // Claimed before the clipboard is waited for, and used only if copying fails: then the token
    // is selected in its field, ready to be copied by hand.
    const { fulfil } = claimFocus();
    setCopyFault(null);
    try {
      await navigator.clipboard.writeText(token!);
      // Keeps the token itself rather than a yes or no. As soon as a new one is made the two
      // differ, and the button says "Copy token" again without being reset.
      setCopied(token);
    } catch (error) {
      fulfil(() => selectWords(fieldRef.current));
      setCopyFault(`The token could not be copied: ${shownFailure(error, 'no reason was given')}`);
    }
  };
  // Left out once the token has ended, since obstacle already says so and "ends on" would be wrong
  // for a day gone by.
  const expiresAt = status && !hasEnded(status) ? status.tokenExpiresAt : null;
  return (
    <SettingGroup title="Token">
      <div className="tavren-agent-token">
        <TextField
          ref={fieldRef}
          label="Access token"
          readOnly
          spellCheck={false}
          placeholder="Shown only once, when it is made"
          value={token ?? ''}
          onFocus={(event) => event.target.select()}
        />
        {token && (
          <Button icon={copied === token ? 'accept' : 'copy'} onClick={() => void copy()}>
            {copied === token ? 'Copied' : 'Copy token'}
          </Button>
        )}
      </div>
      <FeedbackLine feedback={faultOf(copyFault)} />
      <div className="tavren-settings-actions">
        {!status?.collisionMessage && <NewToken access={access} />}
        <span className="tavren-field-note">
          {`A new token ends the old one at once.${expiresAt ? ` This one ends on ${dayText.format(expiresAt)}.` : ''}`}
        </span>
      </div>
    </SettingGroup>
  );
}

/**
 * Drawn only while the status reports a fault of the log. It goes away when that fault does, and
 * the button with it, so the focus has to be moved by the parent.
 */
function UnusableLog({ access, fault }: Pick<PartProps, 'access'> & { fault: string }) {
  const { work } = useSyncExternalStore(access.subscribe, access.snapshot);
  const renew = (
    <Button isBusy={work === 'log'} onClick={() => void access.beginNewLog()}>
      Begin a new log
    </Button>
  );
  return (
    <div className="tavren-agent-notice">
      <Banner tone="danger" title="The log of what agents do can’t be used." actions={renew}>
        It says: {fault}. Somebody may have changed it. What has to be written there isn’t done until a new one begins.
        This one is kept.
      </Banner>
    </div>
  );
}

/**
 * Never rejects: a failed call becomes a result with ok false, so the viewer gets both kinds of
 * failure in the same form. It asks for no more rows than the viewer shows.
 */
async function readLog(): Promise<AgentAuditLogResult> {
  try {
    return await getBridge().settings.agentAccess.getAuditLog({ limit: VISIBLE_ROWS });
  } catch (error) {
    return { ok: false, error: `Couldn’t read the agent audit log: ${shownFailure(error, 'no reason was given')}` };
  }
}

/**
 * The log is loaded anew each time refreshSignal goes up; the number itself means nothing. Both
 * the timer and the end of a fault raise it, through an updater, so neither works from an old
 * value.
 */
function WhatAgentsDid({ access, fault }: Pick<PartProps, 'access'> & { fault: string | null }) {
  const [refreshSignal, setRefreshSignal] = useState(0);
  const placeRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const timer = setInterval(() => {
      // What somebody reads stands still.
      if (!placeRef.current?.matches(':hover, :focus-within')) setRefreshSignal((signal) => signal + 1);
    }, LOOK_EVERY_MS);
    return () => clearInterval(timer);
  }, []);
  // The work is in the cleanup, which runs when the fault changes or goes away, or when the panel
  // closes. As a layout effect it runs before the browser paints, so the focus isn't seen to drop.
  useLayoutEffect(() => {
    if (fault === null) return undefined;
    // Taken now, because on closing React may have emptied the ref by the time the cleanup runs.
    const place = placeRef.current;
    return () => {
      // The button that has begun a new log is gone, and the new log is here.
      leaveFocus(null, place?.querySelector('button'));
      setRefreshSignal((signal) => signal + 1);
    };
  }, [fault]);
  return (
    <SettingGroup
      title="What agents did"
      hint={`And what the assistant changed. This log is kept on ${deviceNoun()}. It has nothing of what your mail says.`}
    >
      {fault && <UnusableLog access={access} fault={fault} />}
      <div ref={placeRef}>
        <AgentAuditLogViewer load={readLog} refreshSignal={refreshSignal} />
      </div>
    </SettingGroup>
  );
}
