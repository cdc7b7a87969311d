import { errorMessage } from '#shared/coded-error.ts';
import type {
  Application,
  NotificationOptions,
  Notifications,
  ShownNotification,
} from '#shell/types/index.ts';
import { ORVAN_BUNDLE_ID } from './host-settings.ts';

export interface NativeNotification extends NotificationOptions {
  readonly onShow?: () => void;
  readonly onClick?: () => void;
  readonly onClose?: () => void;
  readonly onFailed?: (failure: { readonly message: string }) => void;
}

/** Shows a notification of the system. Never fails: null when there are none here, or this one could not be shown. */
export async function showNativeNotification(
  { onShow, onClick, onClose, onFailed, ...options }: NativeNotification,
  notifications: Notifications,
): Promise<ShownNotification | null> {
  if (!notifications.supported) return null;
  const outcome = await notifications
    .show({ silent: false, ...options })
    .catch((error: unknown) => ({ ok: false as const, message: errorMessage(error) }));
  if (!outcome.ok) {
    onFailed?.({ message: outcome.message });
    return null;
  }
  const notification = outcome.value;
  if (onShow) notification.on('shown', onShow);
  if (onClick) notification.on('clicked', onClick);
  if (onClose) notification.on('closed', onClose);
  if (onFailed) notification.on('failed', onFailed);
  return notification;
}

/** Gives the application the identity that Windows wants for its notifications. A store build has one already. */
export function configureNativeNotificationIdentity(options: {
  readonly application: Pick<Application, 'setAppUserModelId'>;
  readonly platform: NodeJS.Platform;
  readonly appId: string | undefined;
  readonly isWindowsStore: boolean;
}): boolean {
  const { application, platform, appId, isWindowsStore } = options;
  if (platform !== 'win32' || isWindowsStore || !application.setAppUserModelId) return false;
  application.setAppUserModelId(appId || ORVAN_BUNDLE_ID);
  return true;
}
