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
  notifications: 'notifications',
};

/**
 * What the engine refuses without asking anyone, until it has been told of a yes. The clipboard it asks about once, and
 * goes by that yes until it ends, whatever the person says later.
 */
export const REQUESTED_PERMISSIONS = [
  'clipboard-read',
  'notifications',
  'idle-detection',
  'local-fonts',
  'screen-wake-lock',
  'window-management',
] as const satisfies PermissionName[];

/**
 * Has the page's own interfaces ask the host for permissions. The engine would answer some of their questions by
 * itself.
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

  function askFirst(
    owner: object | undefined,
    method: string,
    permission: PermissionName,
    isPossible = () => true,
  ): void {
    const native: unknown = owner && Reflect.get(owner, method);
    if (!owner || typeof native !== 'function') return;
    Reflect.set(owner, method, async function (this: unknown, ...given: unknown[]) {
      if (isPossible()) await connection.request(requestChannel, permission);
      return native.apply(this, given);
    });
  }
  /**
   * Whether this page may read the clipboard. The engine refuses it to others, so nobody is asked for them.
   */
  function mayReadClipboard(): boolean {
    const policy: { allowsFeature(name: string): boolean } | undefined = Reflect.get(
      document,
      'featurePolicy',
    );
    return document.hasFocus() && policy?.allowsFeature('clipboard-read') !== false;
  }
  const clipboard: object | undefined = Reflect.get(window, 'Clipboard')?.prototype;
  for (const method of ['read', 'readText']) askFirst(clipboard, method, 'clipboard-read', mayReadClipboard);
  askFirst(window, 'queryLocalFonts', 'local-fonts');
  askFirst(window, 'getScreenDetails', 'window-management');
  askFirst(Reflect.get(window, 'IdleDetector'), 'requestPermission', 'idle-detection');
  askFirst(Reflect.get(window, 'WakeLock')?.prototype, 'request', 'screen-wake-lock');

  if (!('Notification' in window)) return;
  const state = () =>
    connection.askUnseen(checkChannel, 'notifications') ? 'granted' : refused ? 'denied' : 'default';
  Object.defineProperty(Notification, 'permission', { get: state, configurable: true });
  Notification.requestPermission = async (callback) => {
    const allowed = await connection.request(requestChannel, 'notifications');
    refused = !allowed;
    const answer = allowed ? 'granted' : 'denied';
    callback?.(answer);
    return answer;
  };
}
