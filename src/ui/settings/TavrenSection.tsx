/** The Tavren account, and what the assistant may do by itself. */
import type { AutonomyLevel } from '../../engine/commands.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { RadioGroup, Switch, type ChoiceOption } from '../design/Choice.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { useSettings } from '../settingsStore.ts';
import { TavrenAccount } from '../tavrenSession/TavrenAccount.tsx';
import { useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import { useClaudeAccount } from '../assistant/claudeAccount.ts';
import { HiddenImports } from './HiddenImports.tsx';
import { SettingGroup, WriteFailure } from './SettingRow.tsx';

/** From the least to the most that happens by itself. */
const AUTONOMY: ChoiceOption<AutonomyLevel>[] = [
  { value: 'observe', label: 'Observe', hint: 'Tavren surfaces what needs you. She never acts.' },
  { value: 'propose', label: 'Propose', hint: 'Tavren drafts and previews. You act, elsewhere.' },
  { value: 'confirm', label: 'Confirm', hint: 'Tavren prepares; one explicit confirm from you commits it.' },
  {
    value: 'auto',
    label: 'Auto',
    hint: 'Tavren may act within your rules — still never sends without your confirm.',
  },
];

/**
 * Puts together the Tavren account, the choices for cloud mailboxes and autonomy, and a text on
 * where the assistant does its thinking. That text isn't fixed: it is chosen from whether somebody
 * is signed in, whether a Claude account is present with the local fallback allowed, and whether
 * search by meaning is on. It has to change along with what the assistant really does, since
 * people decide by it. Autonomy and the cloud switch write to the shared settings, and a failed
 * write shows at the top of their group.
 */
export function TavrenSection() {
  const { settings, set } = useSettings();
  const { status } = useClaudeAccount();
  const { signedIn } = useTavrenSession();
  return (
    <>
      <TavrenAccount />
      <SettingGroup title="Mailboxes and assistant">
        <WriteFailure />
        <CloudMailboxes />
        <RadioGroup
          label="Default autonomy"
          options={AUTONOMY}
          value={settings.autonomyDefault}
          onChange={(autonomyDefault) => set({ autonomyDefault })}
        />
      </SettingGroup>
      <SettingGroup title="Privacy & processing">
        <p className="tavren-settings-note">
          {whereItThinks(signedIn, status.state === 'present' && settings.aiLocalFallback)}{' '}
          {settings.semanticSearch
            ? `Only its search by meaning uses a model on ${deviceNoun()}.`
            : `It has no model on ${deviceNoun()}.`}{' '}
          No message is sent and no calendar is changed without your confirmation.
        </p>
      </SettingGroup>
      <SettingGroup title="Brief cadence">
        <p className="tavren-settings-note">
          The brief is continuous: it is made anew whenever you open it. There is no schedule to choose.
        </p>
      </SettingGroup>
    </>
  );
}

/**
 * hasClaude needs two things: the account is present, and the setting lets it be used. Signed out
 * with it, only the own account is named. Signed in with it, the servers come first and the own
 * account is told of as what steps in. Without it, only the servers are named, so an account that
 * is present but not allowed in the settings isn't mentioned.
 */
function whereItThinks(isSignedIn: boolean, hasClaude: boolean): string {
  if (!isSignedIn && hasClaude) {
    return 'The assistant thinks with your own Claude account: what it reads goes straight to Anthropic, not to Tavren’s servers.';
  }
  // Shared by two of the answers, so that what the servers learn is said in the same words, with
  // or without a Claude account.
  const onServers =
    'The assistant thinks on Tavren’s servers, over your signed-in connection, encrypted on the way. While you are signed in, they also hear the subject of each conversation that you read, and the assistant can search and read all your mail and calendars at any time, without asking you.';
  return hasClaude
    ? `${onServers} Where they can’t be reached, it thinks with your own Claude account, and what it reads goes straight to Anthropic.`
    : onServers;
}

/**
 * Changing this setting alters which mailboxes are listed, so the accounts have to be read again
 * as well. The hint carries the count of imported messages that are hidden while it is off.
 */
function CloudMailboxes() {
  const { settings, set } = useSettings();
  const { refreshAccounts } = useAccounts();
  const change = async (ingestionAutoPopulate: boolean) => {
    // The setting is waited for first. If the accounts were read at the same time, they could
    // still come back by the old setting, and the list would stay as it was until something else
    // read it again.
    await set({ ingestionAutoPopulate });
    await refreshAccounts();
  };
  return (
    <Switch
      label="Show Tavren-linked cloud mailboxes"
      hint={
        <>
          Mailboxes that you linked in the Tavren cloud stand beside the others.
          <HiddenImports />
        </>
      }
      isChecked={settings.ingestionAutoPopulate}
      onChange={change}
    />
  );
}
