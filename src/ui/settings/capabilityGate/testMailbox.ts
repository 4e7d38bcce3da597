/** For tests: one mailbox whose provider and engine answer only what the test says. */
import { IPC } from '../../../../bridge/channels.ts';
import type { MailboxSettingsCommand, MailboxSettingsReply } from '../../../../bridge/gates.ts';
import type { AccountRow } from '../../../../bridge/accounts.ts';
import { installTestBridge } from '../../testBridge.ts';

/**
 * Puts a test bridge in place whose mailbox settings channel notes each command and answers it
 * from the replies the test gave. A reply is a plain event or a function that makes one from the
 * command, sync or async, since it is awaited. What was asked gathers in one array, which the
 * caller gets back along with `push`. The caller's own `answers` are spread last, so they win over
 * the defaults.
 */
type Reply = Omit<MailboxSettingsReply, 'request_id'> | object;
export type TestReplies = Partial<
  Record<MailboxSettingsCommand['command'], Reply | ((command: MailboxSettingsCommand) => Reply)>
>;

export const done = { event: 'task_result', ok: true, error: null };
export const refused = (error: string | null) => ({ event: 'task_result', ok: false, error });

export const SCOPE_REFUSAL = refused('unsupported by this provider: re-consent for this account to enable it');
export const NO_SERVER_RULES = refused('unsupported by this provider: server rules are not supported by this provider');

export function installTestMailbox(
  replies: TestReplies,
  {
    account = {},
    answers = {},
  }: { account?: Partial<AccountRow>; answers?: Parameters<typeof installTestBridge>[0] } = {},
) {
  const asked: Omit<MailboxSettingsCommand, 'request_id' | 'account_id'>[] = [];
  const { push } = installTestBridge({
    [IPC.accountsList]: () => ({
      accounts: [{ account_id: 'acc:ada@x.example', email: 'ada@x.example', display_name: 'Ada', ...account }],
    }),
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
    [IPC.foldersForAccount]: () => [],
    async [IPC.mailboxSettings](command: MailboxSettingsCommand) {
      // Without the two ids, what was asked can be compared with plain literals.
      const { request_id: _, account_id: __, ...question } = command;
      asked.push(question);
      // A command without a reply is refused with its own name in the error.
      const reply = replies[command.command] ?? refused(`unsupported: ${command.command}`);
      return { ok: true, event: await (typeof reply === 'function' ? reply(command) : reply) };
    },
    ...answers,
  });
  return {
    asked,
    push,
    /** Without the looks that change nothing. */
    writes: () => asked.filter(({ command }) => !/^(?:list|get)_/.test(command)),
  };
}
