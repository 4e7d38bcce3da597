/** What somebody wrote about an event, with its web addresses as links. They say where they lead, as in a letter. */
import { useEffect } from 'react';
import { displayLabel, inspectLink, splitAtLinks } from '../../../data/render/links.ts';

export interface LinkedTextProps {
  text: string;
  /** Hears where the link leads that the pointer or the keyboard is at. */
  onLinkStatus(statusLine: string | null): void;
}

export const LinkedText = ({ text, onLinkStatus }: LinkedTextProps) =>
  splitAtLinks(text).map((part) =>
    typeof part === 'string' ? (
      part
    ) : (
      <Link key={`${part.at} ${part.url}`} url={part.url} onLinkStatus={onLinkStatus} />
    ),
  );

function Link({ url, onLinkStatus }: Pick<LinkedTextProps, 'onLinkStatus'> & { url: string }) {
  const label = displayLabel(url);
  const { statusLine } = inspectLink(url, label);
  const tell = () => onLinkStatus(statusLine);
  const clear = () => onLinkStatus(null);
  // One that goes takes its line along.
  useEffect(() => () => onLinkStatus(null), [onLinkStatus]);
  return (
    <a
      href={url}
      target="_blank"
      rel="noopener noreferrer"
      title={statusLine}
      onMouseOver={tell}
      onMouseOut={clear}
      onFocus={tell}
      onBlur={clear}
    >
      {label}
    </a>
  );
}
