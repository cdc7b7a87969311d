import type { PageConnection, PermissionName } from '../../types/index.ts';

export const CHECK_CHANNEL = 'shell:permission-check';
export const REQUEST_CHANNEL = 'shell:permission-request';
export const MEDIA_CHANNEL = 'shell:media-wanted';

/** What a page can query, and our name for it. */
export const CHECKED_PERMISSIONS: Partial<Record<string, PermissionName>> = {
  'clipboard-read': 'clipboard-read',
  'clipboard-write': 'clipboard-sanitized-write',
  'display-capture': 'display-capture',
  'storage-access': 'storage-access',
  'window-management': 'window-management',
  camera: 'media',
  geolocation: 'geolocation',
  microphone: 'media',
  midi: 'midi',
  notifications: 'notifications',
};

/**
 * The engine answers some questions of pages by itself, and refuses notifications without asking anyone. Here the page's
 * own interfaces ask the host instead.
 */
export function askHostForPermissions(
  connection: PageConnection,
  [checkChannel = '', requestChannel = '', mediaChannel = '']: readonly string[],
  names: typeof CHECKED_PERMISSIONS,
): void {
  let refused = false;

  const { query } = Permissions.prototype;
  Permissions.prototype.query = async function (descriptor) {
    const status = await query.call(this, descriptor);
    // Null when nobody decides about it.
    const allowed = await connection.request(checkChannel, String(descriptor?.name));
    if (names[descriptor?.name] && allowed !== null)
      Object.defineProperty(status, 'state', { value: allowed ? 'granted' : 'prompt' });
    return status;
  };

  // The engine's question doesn't say whether it is about the microphone or the camera.
  if ('MediaDevices' in window) {
    const { getUserMedia } = MediaDevices.prototype;
    let calls = 0;
    MediaDevices.prototype.getUserMedia = async function (constraints) {
      const call = ++calls;
      await connection.request(mediaChannel, call, Boolean(constraints?.audio), Boolean(constraints?.video));
      return getUserMedia.call(this, constraints).finally(() => connection.request(mediaChannel, call));
    };
  }

  if (!('Notification' in window)) return;
  const state = () =>
    connection.askUnseen(checkChannel, 'notifications') ? 'granted' : refused ? 'denied' : 'default';
  Object.defineProperty(Notification, 'permission', { get: state, configurable: true });
  Notification.requestPermission = async (callback) => {
    const allowed = await connection.request(requestChannel);
    refused = !allowed;
    const answer = allowed ? 'granted' : 'denied';
    callback?.(answer);
    return answer;
  };
}
