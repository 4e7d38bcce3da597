import { hostname } from 'node:os';

const MAX_LABEL_LENGTH = 64;

/** How this computer is called on the phone that links it to the cloud service. */
export function deviceLabelForLink(readHostName = hostname, platform: string = process.platform): string {
  return `${hostNameOr(`Tavren Mail (${platform})`, readHostName)} · Tavren Mail`.slice(0, MAX_LABEL_LENGTH);
}

function hostNameOr(fallback: string, readHostName: () => string): string {
  try {
    return readHostName() || fallback;
  } catch {
    return fallback;
  }
}
