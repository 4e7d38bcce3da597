/** What this program is and what it runs on: the first thing that whoever helps will ask. */
import { TavrenMailMark } from '../graphics/TavrenMailMark.tsx';
import { useAppInfo } from '../settingsStore.ts';

const SYSTEMS: Record<string, string> = { darwin: 'macOS', linux: 'Linux', win32: 'Windows' };

export function AboutSection() {
  const info = useAppInfo();
  if (!info) return null;
  const { name, version, platform, arch, isPackaged, host, nodeVersion } = info;
  const hostName = host.name.charAt(0).toUpperCase() + host.name.slice(1);
  const facts = [
    ['System', `${SYSTEMS[platform] ?? platform} (${arch})`],
    ['Runs on', `${hostName} ${host.version}, Node.js ${nodeVersion}`],
    ...(isPackaged ? [] : [['Build', 'For development']]),
  ];
  return (
    <div className="tavren-about">
      <header>
        <TavrenMailMark size={48} />
        <p>
          <strong>{name}</strong>
          <span>Version {version}</span>
        </p>
      </header>
      <dl>
        {facts.map(([fact, value]) => (
          <div key={fact}>
            <dt>{fact}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
    </div>
  );
}
