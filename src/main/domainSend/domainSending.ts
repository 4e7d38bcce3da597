/** Letters from a domain of the user's own, put together: one key, one client of Resend, and the two roads to it. */
import { IPC } from '../../../bridge/channels.ts';
import type { DomainSendStatus } from '../../../bridge/domainSend.ts';
import type { Desktop } from '../../runtime/desktop.ts';
import { resolveResendUrl } from '../build/serviceUrl.ts';
import type { Channels } from '../channels/channels.ts';
import type { MailDomainSendSeam } from '../mailTools/mailTool.ts';
import { logDecision } from '../logs/decisionLog.ts';
import { createDomainSendHandler, type DomainSendHandlerPorts } from './assistantRoute.ts';
import { createDomainLetters, type DomainLettersPorts } from './domainLetters.ts';
import { DomainSendRuntime } from './domainSendRuntime.ts';
import { createTurns, ResendPassthrough } from './resendPassthrough.ts';
import { ResendSecretStore } from './resendSecretStore.ts';

export interface DomainSendingPorts
  extends Pick<DomainLettersPorts, 'letters' | 'outbox'>, Pick<DomainSendHandlerPorts, 'gate' | 'ledger'> {
  desktop: Pick<Desktop, 'isPackaged' | 'keychain' | 'paths'>;
  env: Record<string, unknown>;
  version: string;
  /** Whether code that is not the program's own may press what a user could: no question of the main process stops it here. */
  isWindowOpenToCode(): boolean;
  /** The program ends only after what leaves. */
  untilSettled<Answer>(send: Promise<Answer>): Promise<Answer>;
}

/**
 * Joins the parts in two steps. Until start has run, runtime is null and seam undefined, and the
 * channels answer that the program is starting. Both variables are read through functions at each
 * call, so channels may be registered before or after start.
 */
export function createDomainSending(ports: DomainSendingPorts) {
  const { desktop, env, version, letters, outbox, gate, ledger, untilSettled } = ports;
  const { userData } = desktop.paths;
  // Guards the composer's road only: it goes to the runtime, while letters of agents pass through
  // the handler with its gate and ledger.
  const leave = createDomainLetters({ userData, letters, outbox });
  let runtime: DomainSendRuntime | null = null;
  let seam: MailDomainSendSeam | undefined;

  return {
    /** For agents; undefined before the start. */
    seam: () => seam,

    start(): void {
      // One store and one client serve both roads, so a key saved in Settings counts for agents
      // too, and the requests of both wait in the same turns.
      const secrets = new ResendSecretStore(userData, desktop.keychain);
      // Resolved once per start; a later change of env does not move the address.
      const url = resolveResendUrl(env, desktop.isPackaged, (line) => console.warn(line));
      const passthrough = new ResendPassthrough(secrets, undefined, {
        userAgent: `TavrenMail/${version}`,
        apiBase: () => url,
        turn: createTurns(),
      });
      const encryptionAvailable = () => desktop.keychain.isEncryptionAvailable();
      runtime = new DomainSendRuntime({ secrets, passthrough, encryptionAvailable, leave });
      // The same passthrough as the runtime has, so this road meets the same domain check and the
      // same pacing before a letter goes.
      const send = createDomainSendHandler({ gate, ledger, passthrough, audit: logDecision });
      // Only the send is wrapped in untilSettled; capability, precheck and delivery just read.
      seam = runtime.seam((...request) => untilSettled(send(...request)));
    },

    registerChannels: (channels: Channels): void =>
      registerDomainSendIpc(channels, {
        // A function, not the value: registered before start, the value would stay null for good.
        runtime: () => runtime,
        encryptionAvailable: () => desktop.keychain.isEncryptionAvailable(),
        isWindowOpenToCode: ports.isWindowOpenToCode,
        untilSettled,
      }),
  };
}

const NOT_YET = 'Tavren Mail is still starting; domain send status is not available yet.';

const WINDOW_IS_OPEN =
  'Nothing was sent: while diagnostics may run code in this window, no message leaves from a domain. Start Tavren Mail without that.';

/** With a stranger's key the user's next letters would lie in the stranger's account. */
const KEY_STAYS =
  'The key was not saved, because diagnostics may run code in this window. Start Tavren Mail without that.';

export interface DomainSendIpcPorts {
  /** Null until the program has started. */
  runtime(): DomainSendRuntime | null;
  encryptionAvailable(): boolean;
  isWindowOpenToCode: DomainSendingPorts['isWindowOpenToCode'];
  untilSettled: DomainSendingPorts['untilSettled'];
}

export function registerDomainSendIpc(
  channels: Channels,
  { runtime, encryptionAvailable, isWindowOpenToCode, untilSettled }: DomainSendIpcPorts,
): void {
  // A whole status for the time before start, so the window gets the same shape as later.
  // Encryption can be told already, as that asks only the keychain.
  const starting = (): DomainSendStatus => ({
    encryptionAvailable: encryptionAvailable(),
    configured: false,
    available: false,
    reason: NOT_YET,
    domains: [],
  });
  // The fallback applies only while there is no runtime: status gives a promise, which is not
  // nullish, and its failure is passed on.
  channels.handle(IPC.domainSendStatus, () => runtime()?.status() ?? starting());
  channels.handle(IPC.domainSendSetKey, async (_event, key) => {
    const own = runtime();
    // The window is asked about before setKey sees the value, so a refused key reaches neither the
    // check of its form nor the store.
    if (own && !isWindowOpenToCode()) return own.setKey(key);
    const error = own ? KEY_STAYS : 'Tavren Mail is still starting; nothing was saved.';
    // The refusal still carries the true status of the key already held, or the starting one.
    // saved and error come last and belong to this attempt.
    return { ...((await own?.status()) ?? starting()), saved: false, error };
  });
  // Does not ask whether the window is open to code: it can take a key away but put no other in
  // its place.
  channels.handle(IPC.domainSendRemoveKey, () => runtime()?.removeKey() ?? { ...starting(), removed: false });
  channels.handle(IPC.domainSendCompose, (_event, request) => {
    // Comes before the look at the runtime, so this reason is given even while the program is
    // starting, and the draft is not read.
    if (isWindowOpenToCode()) return { ok: false, error: WINDOW_IS_OPEN };
    const sending = runtime()?.sendFromComposer(request);
    // The sending has already begun here; untilSettled gets the running promise, so that the
    // program can wait for it when it ends.
    return sending ? untilSettled(sending) : { ok: false, error: NOT_YET };
  });
}
