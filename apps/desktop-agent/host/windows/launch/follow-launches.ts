import type { Application, InstanceLock, Launch } from '#shell/types/index.ts';
import { hostLog } from '../../app/host-log.ts';
import { newerMacOSInstallCandidate, type RunningBuild } from '../../app/newer-install.ts';
import { type LaunchQueue, routeOpenedUrl } from './launch-queue.ts';

export interface Launches {
  /** The command line of this process. */
  readonly commandLine: readonly string[];
  readonly instance: Pick<InstanceLock, 'onLaunch'>;
  /** Settles when the start has ended. It opens the first window itself. */
  readonly started: Promise<void>;
}

/** Queues what this launch, later launches and the system ask to open, and brings the window forward for it. */
export function followLaunches(
  { commandLine, instance, started }: Launches,
  parts: {
    readonly build: RunningBuild;
    readonly application: Pick<Application, 'on' | 'quit'>;
    readonly queue: LaunchQueue;
    readonly reopenOrvanWindow: () => Promise<void>;
    /** The last window closes, and the application ends with it. */
    readonly isEnding: () => boolean;
    /** It was started without a display, so nobody could see its window. */
    readonly isUnseen: boolean;
  },
): void {
  const { build, application, queue } = parts;
  const showWindow = () => void started.then(parts.reopenOrvanWindow);

  function handleSecondInstance(launch: Launch): 'taken' | 'later' {
    if (parts.isEnding()) return 'later';
    if (parts.isUnseen && launch.data.orvanCanBeSeen === true) {
      hostLog.info('Gives way to a launch that has a display.');
      void application.quit();
      return 'later';
    }
    const newer = newerMacOSInstallCandidate(build, launch.data);
    if (newer) {
      hostLog.info(`Restarting ${build.version} into newly installed ${newer.version}.`);
      build.relaunch(newer.executablePath);
      void application.quit();
      return 'taken';
    }
    queue.queueCommandLine(launch.arguments);
    showWindow();
    return 'taken';
  }

  queue.queueCommandLine(commandLine);
  instance.onLaunch(handleSecondInstance);
  application.on('open-file', (path) => queue.queueExternalFile(path) && showWindow());
  application.on('open-url', (url) => routeOpenedUrl(url, queue) && showWindow());
  application.on('activate', showWindow);
}
