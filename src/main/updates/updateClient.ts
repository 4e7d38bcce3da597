/**
 * Brings a new version from the feed to the place of the running one. It downloads by itself, unpacks the new version
 * beside the old one, has it prove that it runs, and puts it in place when the program quits. Until then, and after a
 * crash at any step, the old one starts. Nothing older than what is installed ever takes its place.
 */
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { readAppVersion } from '../build/buildConfig.ts';
import { TRIAL_SWITCH } from '../launch/trial.ts';
import { fingerprintOfFolder } from './fingerprint.ts';
import { LAUNCHER, type Installation } from './installation.ts';
import type { Offer } from './offer.ts';
import { DEFAULT_UPDATE_CHANNEL, parseAppUpdateYml } from './updateConfig.ts';
import { UpdateFailure } from './updateFailure.ts';
import type { UpdaterEvents, UpdaterPort } from './updaterPort.ts';
import type { UpdateWork } from './updateWork.ts';

const LONGEST_TRIAL_MS = 2 * 60_000;
const ARCHIVE = 'update.tar.gz';

export interface UpdateClientPorts {
  installation: Installation;
  platform: string;
  publicKey: string;
  work: UpdateWork;
  /** Rejects when the version in the folder does not run here. */
  tryOut?(folder: string): Promise<void>;
  quitAndInstall(): void;
}

export interface UpdateClient extends UpdaterPort {
  /** Puts the version that is ready in place; false when there is none. For the end of a quit. */
  install(): Promise<boolean>;
}

interface Ready {
  offer: Offer;
  /** The download, which is kept in case that a crash undoes the rest. */
  archive: string;
  fingerprint: string;
}

export function createUpdateClient(ports: UpdateClientPorts): UpdateClient {
  const { installation, platform, publicKey, work, tryOut = opensItsWindow } = ports;
  const { nextFolder } = installation;
  const events = new EventEmitter<UpdaterEvents>();
  let feedUrl = '';
  let isPreparing = false;
  let ready: Ready | undefined;

  async function download(offer: Offer): Promise<Ready> {
    const config = client.configPath && parseAppUpdateYml(await readFile(client.configPath, 'utf8'));
    if (!config) throw new Error('nothing says from where to download');
    const archive = join(dirname(client.configPath!), config.updaterCacheDirName, ARCHIVE);
    const fingerprint = await work.prepare({ feedUrl: config.url, offer, archive, folder: nextFolder });
    // One that takes itself for another version would be offered again for ever.
    if (readAppVersion(join(nextFolder, 'app', 'package.json')) !== offer.version) {
      throw new UpdateFailure('the package holds another version than was offered');
    }
    await tryOut(nextFolder);
    return { offer, archive, fingerprint };
  }

  async function prepare(offer: Offer): Promise<void> {
    if (isPreparing) return;
    isPreparing = true;
    try {
      if (ready?.offer.sha256 !== offer.sha256) ready = await download(offer);
      events.emit('update-downloaded', offer);
    } catch (error) {
      events.emit('error', error);
    } finally {
      isPreparing = false;
    }
  }

  const client: UpdateClient = {
    channel: DEFAULT_UPDATE_CHANNEL,
    configPath: undefined,
    setFeed: ({ url }) => void (feedUrl = url),

    async check() {
      events.emit('checking');
      const offer = await work.readOffer({ feedUrl, channel: client.channel, platform, publicKey });
      if (!installation.isNewer(offer.version)) {
        events.emit('update-not-available', offer);
        return;
      }
      events.emit('update-available', offer);
      void prepare(offer);
    },

    quitAndInstall: ports.quitAndInstall,

    on(name, listener) {
      events.on(name, listener as never);
      return () => void events.off(name, listener as never);
    },

    async install() {
      if (!ready) return false;
      const { offer, archive, fingerprint } = ready;
      if ((await fingerprintOfFolder(nextFolder)) !== fingerprint) {
        throw new Error('the new version is no longer what was checked');
      }
      await installation.putInPlace(offer.version);
      ready = undefined;
      await rm(archive, { force: true });
      return true;
    },
  };
  return client;
}

/** The new version opens a window on an empty folder, where nobody sees it and nothing is the user's. */
async function opensItsWindow(folder: string): Promise<void> {
  const profile = await mkdtemp(join(tmpdir(), 'tavren-trial-'));
  try {
    const exitCode = await new Promise<number | null>((done, fail) => {
      const trial = spawn(join(folder, LAUNCHER), [`${TRIAL_SWITCH}${profile}`], {
        stdio: 'ignore',
        timeout: LONGEST_TRIAL_MS,
        killSignal: 'SIGKILL',
      });
      trial.once('error', fail);
      trial.once('exit', done);
    });
    if (exitCode !== 0) throw new UpdateFailure('the new version does not run on this computer');
  } finally {
    await rm(profile, { recursive: true, force: true, maxRetries: 10 });
  }
}
