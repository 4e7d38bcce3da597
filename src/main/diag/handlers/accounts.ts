/** All mailboxes that anybody here knows, a try of a configuration, and the adding and removing of test accounts alone. */
import { fieldsOf, isRecord } from '../../../../bridge/values.ts';
import type { ClientCommand } from '../../../engine/commands.ts';
import type { DiagHandler } from '../diagContext.ts';
import { json, sendError } from '../router.ts';
import { buildMergedAccounts, readAllRegistries } from './accountsRead.ts';
import { forwardToEngine } from './engineAnswer.ts';
import { bodyFields, parseBody } from './requestBody.ts';
import { forbiddenConfig, obstacleToAdding, obstacleToRemoving } from './testAccounts.ts';

/** The configuration in a body, or why it is none. */
function readConfig(body: string): { config: object } | { fault: string } {
  const { config } = bodyFields(body);
  if (!isRecord(config)) return { fault: "field 'config' (AccountConfig) is required" };
  const fault = forbiddenConfig(config);
  return fault ? { fault } : { config };
}

export const registerAccounts: DiagHandler = (router, context) => {
  const command = (name: string, fields: object) =>
    ({ command: name, request_id: context.engineRequestId(), ...fields }) as ClientCommand;

  const added = new Set<string>();

  router.add('GET', '/accounts', async (_request, response) => {
    const { rows, registriesUnavailable } = await buildMergedAccounts(context);
    return json(response, 200, { accounts: rows, registriesUnavailable });
  });

  router.add('POST', '/accounts/test', async (_request, response, { body }) => {
    const read = readConfig(body);
    if ('fault' in read) return sendError(response, 400, 'bad_command', read.fault);
    return forwardToEngine(context, response, command('test_account', { config: read.config }));
  });

  router.add('POST', '/accounts/test-add', async (_request, response, { body }) => {
    const read = readConfig(body);
    if ('fault' in read) return sendError(response, 400, 'bad_command', read.fault);
    const obstacle = obstacleToAdding(read.config, await readAllRegistries(context));
    if (obstacle) return sendError(response, 403, 'not_test_account', obstacle);
    added.add(fieldsOf(read.config)['account_id'] as string);
    return forwardToEngine(context, response, command('add_account', { config: read.config }));
  });

  router.add('DELETE', '/accounts/:id', async (_request, response, { params, body }) => {
    parseBody(body);
    const accountId = params['id']!;
    const obstacle = obstacleToRemoving(accountId, await readAllRegistries(context), added);
    if (obstacle) return sendError(response, 403, 'not_test_account', obstacle);
    return forwardToEngine(context, response, command('remove_account', { account_id: accountId }));
  });
};
