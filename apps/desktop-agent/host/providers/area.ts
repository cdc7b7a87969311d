import { errorMessage } from '#shared/coded-error.ts';
import { hostLog } from '../app/host-log.ts';
import type { Host, HostArea } from '../area.ts';
import { createOAuthInterceptor } from './oauth-callbacks.ts';
import { createProviderLogin } from './provider-login-window.ts';

export function create({ areas, bridge, shell, profile, processes, quitting }: Host): HostArea {
  const login = createProviderLogin({
    windows: shell.windows,
    partition: profile.activeBrowserPartition,
    currentWindow: () => areas.windows.workspace.current,
    returnToApplication: () => quitting() || areas.windows.focusOrvanWindow().catch(() => {}),
  });

  const tellAll = () => bridge.events.pushToAll('orvan-connections:changed');

  return {
    connect() {
      bridge.mainIpc.handle('orvan-connections:changed', () => {
        tellAll();
        return { ok: true };
      });
      areas.tabs.listen({
        interceptAddress: createOAuthInterceptor(
          areas.tabs,
          areas.privacy.signIns,
          () => processes.runtime.appUrl,
        ),
      });
    },
    listeners: {
      'orvan-runtime:connections-changed': tellAll,
      'orvan-browser:show-provider-login': (request) =>
        login
          .showProviderLoginWindow(request)
          .catch((failure) => hostLog.warn(`Could not open provider sign-in: ${errorMessage(failure)}`)),
      'orvan-browser:close-provider-login': login.closeProviderLoginWindow,
    },
  };
}
