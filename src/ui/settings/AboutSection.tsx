/** What this program is and what it runs on: the first thing that whoever helps will ask. */
import { PRODUCT_LINKS } from '../../shared/productLinks.ts';
import { getBridge } from '../bridge/bridge.ts';
import { TavrenMailMark } from '../graphics/TavrenMailMark.tsx';
import { useAppInfo } from '../settingsStore.ts';

const SYSTEMS: Record<string, string> = { darwin: 'macOS', linux: 'Linux', win32: 'Windows' };

const LINKS = [
  ['Website', PRODUCT_LINKS.website],
  ['Support', PRODUCT_LINKS.support],
  ['Privacy', PRODUCT_LINKS.privacy],
  ['Terms', PRODUCT_LINKS.terms],
] as const;

export function AboutSection() {
  const info = useAppInfo();
  if (!info) return null;
  const { name, version, platform, arch, isPackaged, build, host, nodeVersion } = info;
  const hostName = host.name.charAt(0).toUpperCase() + host.name.slice(1);
  const facts = [
    ['System', `${SYSTEMS[platform] ?? platform} (${arch})`],
    ['Runs on', `${hostName} ${host.version}, Node.js ${nodeVersion}`],
    ['Build', build ?? (isPackaged ? 'Carries no stamp' : 'For development, carries no stamp')],
  ];
  return (
    <div className="tavren-about">
      <div className="tavren-about-head">
        <TavrenMailMark size={48} />
        <p>
          <strong>{name}</strong>
          <span>Version {version}</span>
        </p>
      </div>
      <dl>
        {facts.map(([fact, value]) => (
          <div key={fact}>
            <dt>{fact}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <p className="tavren-about-links">
        {LINKS.map(([page, url]) => (
          <button key={page} type="button" className="text-button" onClick={() => void getBridge().openExternal(url)}>
            {page}
          </button>
        ))}
      </p>
    </div>
  );
}
