/** What the mail servers answered, and the question whether to trust a certificate that nobody else vouches for. */
import { useState } from 'react';
import { plainRefusals, SERVER_NAMES, serverOf } from '../../engine/failures.ts';
import { formatFingerprint } from '../../shared/accountTrust.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { Checkbox } from '../design/Choice.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import type { ServerOutcome } from './imapSetup.ts';
import { type CertificateQuestion, describeLeg, testOkHeadline } from './serverVerdict.ts';

/**
 * The keys are the tones that `describeLeg` may return. `as const` keeps the values as literal
 * icon names instead of plain strings.
 */
const TONE_ICONS = { ok: 'status-success', warn: 'status-warning', error: 'status-danger' } as const;

export interface ServerAnswerProps {
  outcome: ServerOutcome;
  onTrust(question: CertificateQuestion): void;
}

/**
 * Shows either one success banner or the refusal with its lines, the result for each leg, and a
 * panel for every certificate in question. `onTrust` is called with the question whose panel was
 * confirmed.
 */
export function ServerAnswer({ outcome, onTrust }: ServerAnswerProps) {
  if (outcome.kind === 'passed') return <Banner tone="success">{testOkHeadline(outcome.legs)}</Banner>;
  const { by, message, legs = [], questions } = outcome;
  const lines = plainRefusals(message);
  // Counts the failed legs, and falls back on the number of message lines if there are none. The
  // certificate questions must cover at least this many for a first meeting. One question over two
  // legs covers two failed legs; with a third leg failed for another reason, 2 is less than 3 and
  // the answer counts as a fault.
  const refusedCount = legs.filter(({ status }) => status === 'failed').length || lines.length;
  // A server on this computer that is met for the first time is no fault, only a question.
  const isFirstMeeting =
    questions.every(({ marker }) => marker.state === 'unconfirmed') &&
    questions.flatMap((question) => question.legs).length >= refusedCount;
  // Built once and placed by `isFirstMeeting`: above the banner when the question is the main
  // matter, below the list of legs when something else went wrong.
  const panels = questions.map((question) => (
    <CertificatePanel key={question.legs.join()} question={question} onTrust={() => onTrust(question)} />
  ));
  // Used as the title only if the answer came from saving; otherwise the banner has none.
  const notSaved = isFirstMeeting ? 'The mailbox is not saved yet.' : 'The mailbox was not saved.';
  return (
    <>
      {isFirstMeeting && panels}
      <Banner tone={isFirstMeeting ? 'info' : 'danger'} title={by === 'save' ? notSaved : undefined}>
        {lines.map((line) => (
          <span key={line} className="tavren-refusal">
            {line}
          </span>
        ))}
      </Banner>
      {legs.length > 0 && (
        <ul className="tavren-legs">
          {legs.map((leg) => {
            const { tone, text } = describeLeg(leg);
            return (
              <li key={leg.leg} data-tone={tone}>
                <TavrenIcon name={TONE_ICONS[tone]} />
                <span>
                  <strong>{SERVER_NAMES[serverOf(leg)]}</strong> {text}
                </span>
              </li>
            );
          })}
        </ul>
      )}
      {!isFirstMeeting && panels}
    </>
  );
}

/**
 * Asks about one certificate, which may serve several legs. A mismatch shows the pinned
 * fingerprint beside the new one, while any other state shows just the one presented.
 */
function CertificatePanel({ question: { legs, marker }, onTrust }: { question: CertificateQuestion; onTrust(): void }) {
  // Starts unticked, and the trust button stays disabled until the box is ticked, so trusting
  // takes two deliberate acts.
  const [isCompared, setCompared] = useState(false);
  const servers = legs.map((leg) => SERVER_NAMES[leg]).join(', ');
  return (
    <fieldset className="tavren-certificate">
      <legend>Confirm the server certificate</legend>
      {marker.state === 'mismatch' ? (
        <>
          <Banner tone="warning">
            {servers}: this server now presents a DIFFERENT certificate from the one that you trusted. Go on only if you
            know why.
          </Banner>
          <Fingerprint label="Trusted until now" sha256={marker.pinned} />
          <Fingerprint label="Presented now" sha256={marker.sha256} />
        </>
      ) : (
        <>
          <p>
            {servers}: the server at {marker.host} runs on this computer and vouches for itself. Compare its fingerprint
            with the one that the program shows.
          </p>
          <Fingerprint label="SHA-256 fingerprint" sha256={marker.sha256} />
        </>
      )}
      <div className="tavren-certificate-answer">
        <Checkbox label="I compared the fingerprint, and it matches" isChecked={isCompared} onChange={setCompared} />
        <Button size="small" disabled={!isCompared} onClick={onTrust}>
          Trust this certificate
        </Button>
      </div>
    </fieldset>
  );
}

/**
 * Both fingerprints of a mismatch go through the same formatting, so they can be compared by eye.
 */
function Fingerprint({ label, sha256 }: { label: string; sha256: string }) {
  return (
    <p className="tavren-fingerprint">
      {label}
      <code>{formatFingerprint(sha256)}</code>
    </p>
  );
}
