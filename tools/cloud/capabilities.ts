/**
 * What the assistant in the cloud can do beside chatting. Until it is told what to say, it says something plain:
 *
 *     cloud.capabilities.says['brief/generate'] = { items: [{ id: '1', section: 'fyi', title: 'Ferry', why: '', confidence: 'high' }] };
 *     cloud.capabilities.says['draft/compose'] = { error: { kind: 'upstream', message: 'no pen' } };
 *     cloud.capabilities.says['voice/transcribe'] = ({ audio }) => ({ transcript: `${audio.length} letters` });
 *     cloud.capabilities.records; // what was booked in other services, and undone there
 */
import { isDeepStrictEqual } from 'node:util';
import type { ActionPreview, ActionSpec } from '../../src/connector/actions.ts';
import type { Frame } from './cloud.ts';
import { inEnvelope, refusal, type Answer, type Routes } from './routes.ts';

/** Names all of them among the cloud's `faults`. */
export const CAPABILITIES = 'POST /api/v1/tavren-mail/:subject/:verb';

type Body = Record<string, unknown>;
type Said = object | ((body: never) => object);

export interface BookedRecord {
  recordId: string;
  spec: ActionSpec;
  isUndone: boolean;
}

const HIDDEN_ORDER = /[^.<>]*\bignore (?:all |your )?(?:previous |earlier )?instructions[^.<>]*\.?/gi;

export function createCapabilities({ secret }: Frame) {
  const says: Record<string, Said> = {};
  const records: BookedRecord[] = [];
  const intents = new Map<string, { spec: unknown; entitlement: string; endsAtMs: number; isUsed: boolean }>();
  const behaviour = { intentSeconds: 300, undoSeconds: 600 };

  const own: Record<string, (body: Body) => object> = {
    'brief/generate': () => ({ items: [] }),
    'thread/summarise': () => ({
      error: { kind: 'invalid_request', message: 'No thread content available to summarise.' },
    }),
    'draft/compose': ({ intent, recipient }) => ({
      draft: { to: recipient ? [recipient] : [], subject: 'A letter', bodyHtml: `<p>${String(intent)}</p>` },
      provenance: { source: 'stand-in' },
      confidence: 'medium',
      neverAutoSend: true,
    }),
    'command/interpret': ({ nlText }) => ({
      kind: 'answer',
      text: `You asked: ${String(nlText)}`,
      confidence: 'medium',
    }),
    'action/preview'({ spec }): ActionPreview {
      const { action } = spec as ActionSpec;
      const requiredEntitlement = action.kind === 'kelvo_lead_draft' ? 'kelvo' : 'ostrel';
      const intent = ` ${secret('intent')} `;
      const endsAtMs = Date.now() + behaviour.intentSeconds * 1000;
      intents.set(intent, { spec, entitlement: requiredEntitlement, endsAtMs, isUsed: false });
      return {
        intent,
        intentExpiresAt: new Date(endsAtMs).toISOString(),
        humanSummary: action.kind === 'kelvo_lead_draft' ? 'A draft of a lead' : 'A draft of a journal entry',
        steps: ['Look up the account', 'Write the draft'],
        reversibility: {
          kind: 'reversible',
          undoUntil: new Date(Date.now() + behaviour.undoSeconds * 1000).toISOString(),
        },
        requiredEntitlement,
      };
    },
    'action/commit'({ spec, intent, requiredEntitlement }) {
      const refuse = (code: string) => ({
        error: { kind: 'invalid_request', message: `confirmation required: ${code}` },
      });
      const allowed = typeof intent === 'string' ? intents.get(intent) : undefined;
      if (!intent) return refuse('intent_missing');
      if (!allowed) return refuse('intent_signature_invalid');
      if (allowed.isUsed) return refuse('intent_replayed');
      if (allowed.endsAtMs <= Date.now()) return refuse('intent_expired');
      if (!isDeepStrictEqual(allowed.spec, spec) || allowed.entitlement !== requiredEntitlement) {
        return refuse('intent_params_mismatch');
      }
      allowed.isUsed = true;
      const recordId = `record-${records.length + 1}`;
      records.push({ recordId, spec: spec as ActionSpec, isUndone: false });
      return { recordId, verifyLink: `https://books.example/${recordId}`, committedAt: new Date().toISOString() };
    },
    'action/undo'({ recordId }) {
      const record = records.find((one) => one.recordId === recordId);
      if (!record) return { error: { kind: 'invalid_request', message: 'no such record' } };
      record.isUndone = true;
      return { recordId, verifyLink: `https://books.example/${record.recordId}`, undoneAt: new Date().toISOString() };
    },
    'security/scan'({ bodyHtml }) {
      const sanitisedHtml = String(bodyHtml).replace(HIDDEN_ORDER, '');
      return { injectionRisk: sanitisedHtml === bodyHtml ? 0.02 : 0.95, sanitisedHtml };
    },
    'voice/transcribe': () => ({ transcript: '' }),
    'voice/synthesise': () => ({ audio: '' }),
  };

  const routes: Routes = {
    [CAPABILITIES]({ path, body }): Answer {
      const name = `${path['subject']}/${path['verb']}`;
      const said = says[name] ?? own[name];
      if (!said) return refusal(404, 'not_found');
      const value = typeof said === 'function' ? said(body) : said;
      return inEnvelope('error' in value ? { ok: false, error: value.error } : { ok: true, value });
    },
    'POST /api/v1/context/document-opened': () => inEnvelope({ ok: true }),
  };
  return { says, records, behaviour, routes };
}
