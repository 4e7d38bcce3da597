/** Microsoft lets no program give back what a user has granted it: only the user can, on one of its pages. */
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';
import { deviceNoun } from '../deviceNoun.ts';

/** Nobody can tell from here which kind of account it was. */
const PAGES = [
  {
    id: 'personal',
    label: 'Open Microsoft account permissions',
    owner: 'Personal account (Outlook.com, Hotmail, Live)',
    url: 'https://account.live.com/consent/Manage',
  },
  {
    id: 'work',
    label: 'Open Microsoft My Apps',
    owner: 'Work or school account',
    url: 'https://myapps.microsoft.com/',
  },
];

export function MicrosoftGrant({ displayName, onDismiss }: { displayName: string; onDismiss(): void }) {
  return (
    <Banner tone="info" title={`${displayName} is removed from ${deviceNoun()}.`} onDismiss={onDismiss}>
      Microsoft still lists Tavren Mail among the apps with access. Take that away there:
      <ul className="tavren-grant-pages">
        {PAGES.map(({ id, label, owner, url }) => (
          <li key={id}>
            <span>{owner}</span>
            <button type="button" className="text-button" onClick={() => void getBridge().openExternal(url)}>
              {label}
            </button>
            <code>{url}</code>
          </li>
        ))}
      </ul>
    </Banner>
  );
}
