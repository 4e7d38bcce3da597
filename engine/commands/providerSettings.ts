/** The settings that a provider keeps for its user: rules, the reply while away, and signatures. */
import type { ClientCommand } from '../../src/engine/commands.ts';
import { PROVIDER_REFUSALS } from '../../src/engine/failures.ts';
import type { MailRule } from '../../src/engine/rules.ts';
import { createTurns } from '../../src/shared/turns.ts';
import { writeSignature, readIdentities } from '../providers/googleIdentities.ts';
import { googleReply } from '../providers/googleReply.ts';
import { googleRules, type RuleNames } from '../providers/googleRules.ts';
import { applyReply } from '../providers/keptReply.ts';
import { type KeptRules, readRule, type StoredRule } from '../providers/keptRules.ts';
import { microsoftReply } from '../providers/microsoftReply.ts';
import { microsoftRules } from '../providers/microsoftRules.ts';
import { followProviders } from '../providers/providerNews.ts';
import { openRoad, type Road } from '../providers/road.ts';
import { keptSettings } from '../store/accountSettings.ts';
import { taskResult } from '../taskResult.ts';
import type { CommandFamily, Engine } from '../types.ts';

/** Less than the main process waits, so that nothing goes on after "it failed". */
const WORK_MS = 25_000;

/**
 * Names the setting that `roadFor` checks, so whoever reads the refusal knows what has to be set
 * after consenting.
 */
const CONSENT_FIRST = `${PROVIDER_REFUSALS.needs_consent_flag}; re-consent for this account, then set rules_scope_granted via set_settings`;
/**
 * `satisfies` checks that each sentence ends in the agreed phrase, and still keeps the exact keys,
 * from which `Asked` is derived. A command that is to go through `roadFor` needs an entry here.
 */
const UNSUPPORTED = {
  list_rules: 'server rules are not supported by this provider',
  create_rule: 'creating server rules is not supported by this provider',
  update_rule: 'creating server rules is not supported by this provider',
  delete_rule: 'deleting server rules is not supported by this provider',
  get_out_of_office: 'out-of-office is not supported by this provider',
  apply_out_of_office: 'setting out-of-office is not supported by this provider',
  set_signature: 'server-side signatures are not supported by this provider',
} satisfies Record<string, `${string} ${typeof PROVIDER_REFUSALS.unsupported}`>;

type Asked = Extract<ClientCommand, { command: keyof typeof UNSUPPORTED }>;

export function createProviderSettingsFamily(engine: Engine): CommandFamily {
  const { accounts, database, store, now } = engine;
  const settings = keptSettings(database);
  const providerNews = followProviders(engine);

  // Throws unless the account can be served. The order matters: consent is checked last, so nobody
  // is asked to consent to something that their provider does not offer. Signatures exist only at
  // Google.
  function roadFor({ command, account_id }: Asked): Road {
    const session = accounts.get(account_id);
    if (!session) throw new Error(`${PROVIDER_REFUSALS.account_offline}: ${account_id}`);
    const road = openRoad(session, WORK_MS);
    if (!road || (command === 'set_signature' && road.provider !== 'google')) {
      throw new Error(`unsupported by this provider: ${UNSUPPORTED[command]}`);
    }
    // A setting that was never written counts as no consent.
    if (settings.read(account_id).rules_scope_granted !== true) throw new Error(CONSENT_FIRST);
    return road;
  }

  /** By account. */
  const inTurn = createTurns();

  // Names for Google's rules are kept in the account's settings, by rule id. Microsoft's rules are
  // not given them.
  const namesFor = (accountId: string): RuleNames => ({
    of: (id) => settings.read(accountId).rule_names?.[id],
    save(id, name) {
      // Takes the id out first, whether it is renamed or removed. From `{ a: 'x', b: 'y' }`,
      // saving `a` as undefined leaves `{ b: 'y' }`, and saving it as 'z' gives `{ b: 'y', a: 'z'
      // }`.
      const { [id]: _, ...others } = settings.read(accountId).rule_names ?? {};
      settings.change(accountId, { rule_names: name === undefined ? others : { ...others, [id]: name } });
    },
  });

  function rulesFor(command: Asked): KeptRules {
    const road = roadFor(command);
    const folders = store.folders(command.account_id);
    // A road that is not Google's is taken for Microsoft's, so a third provider would need a
    // branch here and in `replyFor`.
    return road.provider === 'google'
      ? googleRules(road, folders, namesFor(command.account_id))
      : microsoftRules(road, folders);
  }

  function replyFor(command: Asked) {
    const road = roadFor(command);
    return road.provider === 'google' ? googleReply(road, now) : microsoftReply(road);
  }

  // `lossy` and `warnings` are missing altogether when there is nothing to warn of, as spreading
  // false adds no field.
  const ruleResult = (request_id: number, { rule, warnings }: StoredRule) => ({
    event: 'rule_result' as const,
    request_id,
    ok: true,
    rule,
    ...(warnings.length > 0 && { lossy: true, warnings }),
  });

  return {
    handlers: {
      async list_rules(command) {
        const { request_id, account_id } = command;
        return { event: 'rules', request_id, account_id, rules: await rulesFor(command).list() };
      },

      async create_rule(command) {
        const { request_id, account_id, rule } = command;
        // Outside the turn, so an account that cannot be served is refused at once and does not
        // wait for earlier changes.
        const rules = rulesFor(command);
        return ruleResult(request_id, await inTurn(account_id, () => rules.create(readRule(rule))));
      },

      async update_rule(command) {
        const { request_id, account_id, rule_id, rule } = command;
        const rules = rulesFor(command);
        // Handed over as a function, because the earlier rule is known only once `update` has it.
        const change = (earlier: MailRule) => readRule(rule, earlier);
        return ruleResult(request_id, await inTurn(account_id, () => rules.update(rule_id, change)));
      },

      async delete_rule(command) {
        const rules = rulesFor(command);
        await inTurn(command.account_id, () => rules.remove(command.rule_id));
        return taskResult(command.request_id);
      },

      async get_out_of_office(command) {
        const { request_id } = command;
        return { event: 'out_of_office', request_id, out_of_office: await replyFor(command).read() };
      },

      async apply_out_of_office(command) {
        const reply = replyFor(command);
        // The command brings no reply of its own: what the settings hold is applied. It is read
        // before waiting for a turn, so a change made meanwhile is not part of it.
        const { out_of_office } = settings.read(command.account_id);
        await inTurn(command.account_id, () => applyReply(reply, out_of_office));
        return taskResult(command.request_id);
      },

      async set_signature(command) {
        const road = roadFor(command);
        await writeSignature(road, command.identity, command.html);
        // Whoever asks for the accounts next sees what Gmail has made of it. Unread, it is changed all the same.
        const identities = await readIdentities(road).catch(() => undefined);
        // If reading failed, what was shown before stays, and the command still succeeds.
        if (identities) accounts.showSendAs(command.account_id, identities);
        return taskResult(command.request_id);
      },
    },
    lookAtCalendars: providerNews.lookAtCalendars,
    stop: providerNews.stop,
  };
}
