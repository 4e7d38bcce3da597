/**
 * Owns what lies behind the switch for agents on this computer: its settings, the token, the journals, and the port. Changes
 * come one after another, so there is never a second port, nor one without a token.
 */
import type {
  AgentAccessLiveStatus,
  AgentAuditLogResult,
  AgentAuditQuery,
  AgentTokenResult,
} from '../../../bridge/agentAccess.ts';
import { failureText } from '../../shared/failureText.ts';
import { sanitizeAgentPort, type AgentAccessSettings } from '../../shared/settings/settingsFields.ts';
import { type AgentActionJournal, readAgentAuditLog } from './actionJournal.ts';
import type { AgentJournals } from './agentJournals.ts';
import type { AgentTokenStore } from './agentTokenStore.ts';
import { maybeStartUserAgentPlane, type UserAgentPlane, type UserAgentPlaneOptions } from './userAgentPlane.ts';

/**
 * Its last sentence holds because #grant revokes all tokens before it answers with this.
 */
export const AGENT_ACCESS_PERSIST_FAILED_ERROR =
  'Agent access was not turned on, because its settings could not be saved. No token is valid.';
export const AGENT_ACCESS_BIND_FAILED_ERROR =
  'Agent access was not turned on, because Tavren Mail could not listen on any port. No token is valid.';
const IS_OFF = 'Agent access is off — turn it on to mint a token.';

const WINDOW_IS_WATCHED =
  'No token was made, because diagnostics may see this window and could read it there. Start Tavren Mail without that.';

export interface AgentAccessPorts extends Pick<UserAgentPlaneOptions, 'appVersion' | 'bind' | 'log' | 'now' | 'delay'> {
  /** As they are stored, whatever a page says. */
  readSettings(): AgentAccessSettings;
  /** Answers what is stored then. */
  writeSettings(next: AgentAccessSettings): AgentAccessSettings;
  tokens: AgentTokenStore;
  /** Whether other programs may read what the window shows. */
  isWindowWatched?(): boolean;
  journals: AgentJournals;
  /**
   * Asked anew at each start of the plane, not once at construction.
   */
  mail(): UserAgentPlaneOptions['mail'];
  /**
   * Gets the action journal that was opened for that start, or null if it did not open.
   */
  health?(auditStore: AgentActionJournal | null): ReturnType<NonNullable<UserAgentPlaneOptions['health']>>;
}

export class AgentAccessRuntime {
  readonly #ports: AgentAccessPorts;
  /**
   * Null while nothing listens for this runtime. It is set and cleared together with #startedFor.
   */
  #plane: UserAgentPlane | null = null;
  /**
   * The port the settings asked for at the start, not the one that was bound. If 5000 was asked
   * for and 5001 taken, this stays 5000, so #reconcile sees unchanged settings and does not
   * restart the plane each time.
   */
  #startedFor: number | null = null;
  /**
   * The end of the queue that #inTurn builds. It never rejects, so a failed change does not block
   * the next.
   */
  #lastChange: Promise<unknown> = Promise.resolve();
  /**
   * Counts calls of #close, so that #start can tell whether one came while it was waiting.
   */
  #closings = 0;

  constructor(ports: AgentAccessPorts) {
    this.#ports = ports;
  }

  get listening(): boolean {
    return this.#plane !== null;
  }

  get listeningPort(): number | null {
    return this.#plane?.port ?? null;
  }

  isEncryptionAvailable = (): boolean => this.#ports.tokens.isEncryptionAvailable();

  status(): AgentAccessLiveStatus {
    const { enabled, port, tokenRef } = this.#ports.readSettings();
    const { listeningPort } = this;
    // With 5000 stored and 5001 bound, the message reads "using 5001 — 5000 was busy". While
    // nothing listens there is no message, whatever port is stored.
    const hasMoved = listeningPort !== null && listeningPort !== port;
    return {
      enabled,
      port,
      listeningPort,
      tokenRef,
      encryptionAvailable: this.isEncryptionAvailable(),
      collisionMessage: hasMoved ? `using ${listeningPort} — ${port} was busy` : null,
      tokenExpiresAt: this.#ports.tokens.activeExpiry(),
      logFault: this.#ports.journals.fault(),
    };
  }

  enable(port?: unknown): Promise<AgentTokenResult> {
    return this.#inTurn(async () => {
      const { readSettings, tokens } = this.#ports;
      // Null and undefined both fall back to the stored port, and either way the value is
      // sanitized before it is used.
      const preferred = sanitizeAgentPort(port ?? readSettings().port);
      // Has to come before #reconcile, which reads the stored settings and starts the plane only
      // once #grant has written them as enabled.
      const granted = this.#grant(preferred);
      if (!granted.ok) return granted;
      await this.#reconcile();
      if (this.#plane) return { ...granted, status: this.status() };
      // Without a plane, what #grant did is taken back: the token goes, and the settings are
      // stored as off so that a later sync does not try to start. The preferred port is kept for
      // the next attempt.
      tokens.revokeAll();
      this.#ports.writeSettings({ enabled: false, port: preferred, tokenRef: null });
      return this.#failure(AGENT_ACCESS_BIND_FAILED_ERROR);
    });
  }

  regenerateToken(): Promise<AgentTokenResult> {
    return this.#inTurn(async () => {
      const { enabled, port } = this.#ports.readSettings();
      // #grant stores enabled as true, so without this check a renewed token would also turn
      // access on.
      if (!enabled) return this.#failure(IS_OFF);
      const granted = this.#grant(port);
      if (!granted.ok) return granted;
      // With an unchanged port and a running plane this only renews the plane with the new
      // settings; the port is not closed in between.
      await this.#reconcile();
      return { ...granted, status: this.status() };
    });
  }

  disable(): Promise<AgentAccessLiveStatus> {
    return this.#inTurn(async () => {
      // The port closes first, so nothing listens any more while the token is revoked and the
      // settings are written, even if one of those steps throws.
      this.#close();
      this.#ports.tokens.revokeAll();
      this.#ports.writeSettings({ enabled: false, port: this.#ports.readSettings().port, tokenRef: null });
      return this.status();
    });
  }

  setPort(port: unknown): Promise<AgentAccessLiveStatus> {
    return this.#inTurn(() => {
      // The other settings are written back as stored. While access is off, the new port is only
      // remembered, since #reconcile starts nothing then.
      this.#ports.writeSettings({ ...this.#ports.readSettings(), port: sanitizeAgentPort(port) });
      return this.#reconcile();
    });
  }

  /** Brings the port in line with the settings as they are stored. */
  syncFromSettings(): Promise<AgentAccessLiveStatus> {
    return this.#inTurn(() => this.#reconcile());
  }

  /** For a log that can't be used any more, which is kept. One that can be stays as it is. */
  beginNewLog(): Promise<AgentAccessLiveStatus> {
    return this.#inTurn(async () => {
      await this.#ports.journals.replaceUnusable();
      this.#close();
      return this.#reconcile();
    });
  }

  /** Also answers while access is off. */
  async auditLog(query: AgentAuditQuery): Promise<AgentAuditLogResult> {
    const { journals } = this.#ports;
    try {
      const { actions } = journals.current();
      return {
        ok: true,
        ...(actions?.query(query, true) ?? (await readAgentAuditLog(journals.actionPath, query, true))),
      };
    } catch (error) {
      return { ok: false, error: `The agent audit log could not be read: ${failureText(error, 'unknown')}` };
    }
  }

  /** For the end of the program: the token and the settings stay as they are. */
  stop(): void {
    // Goes round the queue on purpose of effect: it closes at once, even while a change is still
    // waiting. #start notices this by the count of closings.
    this.#close();
  }

  /**
   * Runs a change after all earlier ones have settled. The caller gets the real outcome, errors
   * included, while the queue goes on from a copy whose errors are swallowed. A change must not
   * wait for another #inTurn call from within, as that one would wait for it in turn.
   */
  #inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const turn = this.#lastChange.then(change);
    this.#lastChange = turn.catch(() => {});
    return turn;
  }

  #failure(error: string) {
    return { ok: false as const, error, status: this.status() };
  }

  /**
   * Judges by what writeSettings answers, not by what was asked of it: only settings stored as
   * enabled and with a token reference count. A throw is logged and counts as not kept.
   */
  #keeps(next: AgentAccessSettings): boolean {
    try {
      const stored = this.#ports.writeSettings(next);
      return stored.enabled && stored.tokenRef !== null;
    } catch (error) {
      this.#ports.log?.(`agent access settings not written: ${failureText(error, 'unknown')}`);
      return false;
    }
  }

  /** Makes a token that is good from now on, and the one before it worth nothing. */
  #grant(port: number) {
    const { tokens, isWindowWatched } = this.#ports;
    // Checked before minting, so a refusal here leaves the earlier token and the settings as they
    // were.
    if (isWindowWatched?.()) return this.#failure(WINDOW_IS_WATCHED);
    const minted = tokens.mint();
    if (!minted.ok) return this.#failure(minted.error);
    const { token, ref } = minted;
    if (this.#keeps({ enabled: true, port, tokenRef: ref })) return { ok: true as const, token, tokenRef: ref };
    // By now mint has already replaced the earlier token, and nobody will receive the new one. So
    // it is revoked and the port closed, rather than left listening without a usable token.
    tokens.revokeAll();
    this.#close();
    return this.#failure(AGENT_ACCESS_PERSIST_FAILED_ERROR);
  }

  async #reconcile(): Promise<AgentAccessLiveStatus> {
    const settings = this.#ports.readSettings();
    // Compares with the port asked for, so a plane that had to move to another port is renewed
    // too.
    if (this.#plane && settings.enabled && this.#startedFor === settings.port) this.#plane.renew(settings);
    else {
      // Closes before starting, so the old plane is stopped before a new one binds. With access
      // off, this is all that happens.
      this.#close();
      if (settings.enabled) await this.#start(settings);
    }
    return this.status();
  }

  async #start(settings: AgentAccessSettings): Promise<void> {
    const { tokens, journals, mail, health, appVersion, bind, log, now, delay } = this.#ports;
    // Must be read before the first await. stop() does not wait its turn, so it can call #close
    // while the journals open or the port binds. If the count was 3 here and is 4 afterwards, the
    // new plane is stopped and not kept.
    const closings = this.#closings;
    const { sends, actions } = await journals.open();
    const plane = await maybeStartUserAgentPlane({
      settings,
      verifyToken(presented) {
        try {
          // An error while reading the stored token counts as no match, so the caller is refused
          // and the error does not reach the plane.
          return tokens.verify(presented);
        } catch {
          return null;
        }
      },
      mail: mail(),
      sendJournal: sends,
      actionJournal: actions,
      ...(health && { health: () => health(actions) }),
      appVersion,
      ...(bind && { bind }),
      ...(log && { log }),
      ...(now && { now }),
      ...(delay && { delay }),
    });
    // The program may have ended meanwhile.
    if (closings !== this.#closings) return plane?.stop();
    this.#plane = plane;
    // Becomes null along with the plane when none could start, so the next #reconcile tries again.
    this.#startedFor = plane && settings.port;
  }

  #close(): void {
    // Counted even when there is no plane, because a start may be under way that has not set one
    // yet.
    this.#closings += 1;
    if (!this.#plane) return;
    this.#plane.stop();
    this.#plane = null;
    this.#startedFor = null;
  }
}
