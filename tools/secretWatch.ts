/** Watches while a program runs, and then finds where its secrets can be read by others. */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

const LOOK_EVERY_MS = 250;

export interface SecretWatch {
  /** Each place that holds one in the clear, with the secret's first letters. */
  findIn(folders: string[], secrets: Iterable<string>): string[];
  stop(): void;
}

/** Secrets in the arguments of a program are open to everybody on the computer, if only for a moment. */
export function watchForSecrets(): SecretWatch {
  const commandLines = new Set<string>();
  const look = () => {
    for (const line of execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\n')) commandLines.add(line);
  };
  const timer = setInterval(look, LOOK_EVERY_MS);
  return {
    findIn(folders, secrets) {
      const files = folders.filter(existsSync).flatMap((folder) =>
        readdirSync(folder, { recursive: true, withFileTypes: true })
          .filter((entry) => entry.isFile())
          .map((entry) => join(entry.parentPath, entry.name)),
      );
      const places: [name: string, content: Buffer][] = files.map((file) => [file, readFileSync(file)]);
      places.push(['the process list', Buffer.from([...commandLines].join('\n'))]);
      const writings = [...secrets].map((secret) => ({
        secret,
        ways: [Buffer.from(secret), Buffer.from(secret, 'utf16le'), Buffer.from(encodeURIComponent(secret))],
      }));
      return places.flatMap(([name, content]) =>
        writings
          .filter(({ ways }) => ways.some((way) => content.includes(way)))
          .map(({ secret }) => `${secret.slice(0, 6)}… in ${name}`),
      );
    },
    stop: () => clearInterval(timer),
  };
}
