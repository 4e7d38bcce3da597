/** Shows the switches of this start, and turns those that are read anew each time. Nothing is kept. */
import { isNonEmptyText, isOneOf, isRecord } from '../../../../bridge/values.ts';
import type { DiagFlags, DiagHandler } from '../diagContext.ts';
import { json, sendError } from '../router.ts';
import { parseBody } from './requestBody.ts';

export const RUNTIME_TUNABLE_FLAGS = {
  engineOAuthRail: 'TAVREN_ENGINE_OAUTH_RAIL',
  debugEngineRail: 'TAVREN_DEBUG_ENGINE_RAIL',
  debugPlatformApi: 'TAVREN_DEBUG_PLATFORM_API',
} as const satisfies Partial<Record<keyof DiagFlags, string>>;

export const RELAUNCH_REQUIRED_FLAGS = { requireLiveSource: 'TAVREN_REQUIRE_LIVE_SOURCE' } as const;

const TUNABLE = Object.keys(RUNTIME_TUNABLE_FLAGS) as (keyof typeof RUNTIME_TUNABLE_FLAGS)[];
const FIXED = Object.keys(RELAUNCH_REQUIRED_FLAGS);

export const registerConfig: DiagHandler = (router, context) => {
  router.add('GET', '/config', (_request, response) => {
    const { reader, env } = context;
    const { engineOAuthRail, requireLiveSource, debugEngineRail, debugPlatformApi, dbPath, engineBinaryPath } = env;
    const { sourceMode, isLive, openError } = reader;
    return json(response, 200, {
      flags: { engineOAuthRail, requireLiveSource, debugEngineRail, debugPlatformApi },
      paths: { dbPath, engineBinaryPath },
      reader: { sourceMode, isLive, openError: openError?.message ?? null },
    });
  });

  router.add('POST', '/config/flag', (_request, response, { body }) => {
    const fields = parseBody(body);
    if (!isRecord(fields)) return sendError(response, 400, 'bad_request', 'request body must be a JSON object');
    const { flag, value } = fields;
    if (!isNonEmptyText(flag)) return sendError(response, 400, 'bad_request', 'missing string field `flag`');
    if (FIXED.includes(flag)) {
      const message = `'${flag}' is resolved at startup (LiveReaderHost construction); changing it requires a full app relaunch to take effect.`;
      return json(response, 200, { flag, relaunchRequired: true, message });
    }
    if (!isOneOf(TUNABLE, flag)) {
      const known = `Runtime-tunable: ${TUNABLE.join(', ')}. Relaunch-required: ${FIXED.join(', ')}.`;
      return sendError(response, 404, 'unknown_flag', `'${flag}' is not a known DCP config flag. ${known}`);
    }
    if (typeof value !== 'boolean') {
      return sendError(response, 400, 'bad_request', '`value` must be a boolean (true or false)');
    }
    const envKey = RUNTIME_TUNABLE_FLAGS[flag];
    const previousValue = process.env[envKey] === '1';
    process.env[envKey] = value ? '1' : '0';
    return json(response, 200, { flag, envKey, previousValue, newValue: value, relaunchRequired: false });
  });
};
