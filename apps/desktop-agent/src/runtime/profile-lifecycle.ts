import type { HostedServices } from '../hosted/access/hosted-services.ts';
import { createBootstrap } from './bootstrap.ts';
import { openProfileServices, type ProfileServices } from './profile-services.ts';
import type { RouteHandler } from './route.ts';
import type { ProcessServices } from './services.ts';
import { createRuntimeStartupLifecycle, type RuntimeStartup } from './startup.ts';

export interface ProfileLifecycle {
  readonly startup: RuntimeStartup;
  /** Of the open profile. */
  routes(): RouteHandler;
  stop(): void;
}

/** Opens the profile when the start is asked for, and follows what the host tells about it. */
export function createProfileLifecycle(
  services: ProcessServices,
  createHostedServices: () => Promise<HostedServices>,
): ProfileLifecycle {
  let profile: ProfileServices | undefined;
  let rendererReady = false;

  const startup = createRuntimeStartupLifecycle({
    bootstrap: createBootstrap(services, {
      createHostedServices,
      openServices(identity) {
        profile = openProfileServices(services, identity);
        servePerson();
      },
    }),
  });

  services.host.listen(({ type }) => {
    if (type === 'orvan-runtime:retry') void startup.retry();
    if (type !== 'orvan-runtime:renderer-ready') return;
    rendererReady = true;
    servePerson();
  });

  return Object.freeze({ startup, routes: () => profile!.routes, stop: () => profile?.stop() });

  /** Begins what can wait until the user sees the application. */
  function servePerson() {
    if (!rendererReady || !profile) return;
    const { hostedServices, proposals } = profile.services;
    void hostedServices.ensureAccess();
    // A window that has outlived the last runtime asks nothing anew, and still offers what ended with that.
    void proposals.opened();
  }
}
