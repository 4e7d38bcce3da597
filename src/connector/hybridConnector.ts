/** Asks the assistant in the cloud first, and the user's own Claude where that fails or is not there. */
import type { TavrenConnector } from './connector.ts';

export interface AssistantChoice {
  live?: TavrenConnector | undefined;
  local?: TavrenConnector | undefined;
  fallback: TavrenConnector;
}

/** Nothing else works without the cloud, so there its own error is what the user has to hear. */
const CLAUDE_CAN = ['briefGenerate', 'threadSummarise', 'draftCompose', 'commandInterpret', 'scanInbound'] as const;

/** Who hears nothing for so long is not kept waiting for the cloud's whole two minutes. */
const SILENT_MS = 30_000;
/** Nor is a cloud that was silent waited for again so soon. */
const AVOIDED_MS = 5 * 60_000;

const LEFT = { ok: false, error: { kind: 'upstream', message: 'Nobody waits for this any more.' } } as const;

export function withTavrenThenLocalFallback({ live, local, fallback }: AssistantChoice): TavrenConnector {
  const only = live ?? local ?? fallback;
  if (!live || !local) return only;
  let avoidedUntilMs = 0;
  const inTurn = <Name extends (typeof CLAUDE_CAN)[number]>(name: Name) =>
    (async (request: never) => {
      const early = Date.now() < avoidedUntilMs ? await local[name](request) : undefined;
      if (early?.ok) return early;
      const asked = live[name](request);
      const silence = Promise.withResolvers<undefined>();
      const timer = setTimeout(silence.resolve, SILENT_MS);
      const answer = await Promise.race([asked, silence.promise]);
      clearTimeout(timer);
      if (answer?.ok) return answer;
      if (!answer) avoidedUntilMs = Date.now() + AVOIDED_MS;
      if ((request as { isWanted?(): boolean }).isWanted?.() === false) return answer ?? LEFT;
      const own = early ?? (await local[name](request));
      // The cloud may only have been slow, unless it was silent before, too.
      return own.ok || answer || early ? own : asked;
    }) as TavrenConnector[Name];
  return { ...only, ...Object.fromEntries(CLAUDE_CAN.map((name) => [name, inTurn(name)])) };
}

/** Nothing where there is neither: the views then say that no assistant is connected. */
export const selectAiConnector = (
  live: TavrenConnector | undefined,
  local: TavrenConnector | undefined,
  hybrid: TavrenConnector,
): TavrenConnector | undefined => (live || local ? hybrid : undefined);
