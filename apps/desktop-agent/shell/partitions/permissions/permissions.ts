import { ignoreGone } from '../../engine/errors.ts';
import type { Internals, PageSession } from '../../internals.ts';
import type {
  CaptureDevice,
  Credentials,
  DeviceRequest,
  Dialogs,
  FileChooserRequest,
  MediaType,
  Messages,
  PairingAnswer,
  PairingRequest,
  PermissionName,
  PermissionRequest,
  Permissions,
  Sender,
  SignInRequest,
} from '../../types/index.ts';
import { createPost, type Post } from '../../views/questions.ts';
import { chooseFiles } from './file-choosers.ts';
import { createMediaGate } from './media-gate.ts';
import {
  askHostForPermissions,
  CHECK_CHANNEL,
  CHECKED_PERMISSIONS,
  MEDIA_CHANNEL,
  REQUEST_CHANNEL,
  REQUESTED_PERMISSIONS,
} from './permission-questions.in-page.ts';

export interface PermissionDesk {
  of(partition: string): Permissions;
  signIn(partition: string, request: SignInRequest): Promise<Credentials | undefined>;
}

export interface PermissionParts {
  readonly internals: Internals;
  readonly messages: Messages;
  readonly dialogs: Dialogs;
}

interface Posts {
  readonly request: Post<PermissionRequest, boolean>;
  /** Answer for devices and for pairing. This engine asks neither of these two. */
  readonly device: Post<DeviceRequest, string>;
  readonly pairing: Post<PairingRequest, PairingAnswer>;
  readonly signIn: Post<SignInRequest, Credentials | undefined>;
  readonly files: Post<FileChooserRequest, readonly string[]>;
}

/** The engine's names for what a view may ask. */
const NAMES: Partial<Record<string, PermissionName>> = {
  geolocation: 'geolocation',
  hid: 'hid',
  media: 'media',
  clipboardReadWrite: 'clipboard-read',
  clipboardSanitizedWrite: 'clipboard-sanitized-write',
  fullscreen: 'fullscreen',
  pointerLock: 'pointer-lock',
};

/** Decides what the pages of every partition may do. */
export function createPermissionDesk({ internals, messages, dialogs }: PermissionParts): PermissionDesk {
  const { engine, framePages, sessions } = internals;
  const partitions = new Map<string, Posts>();
  /** Checks that have to answer at once, by partition. */
  const checks = new Map<string, (request: PermissionRequest) => boolean>();

  const media = createMediaGate(engine, messages);

  framePages.answerPermission(async ({ view, permission, url }) => {
    // Whether there is one is decided where downloads are.
    if (permission === 'download') return true;
    const name = NAMES[permission];
    const posts = partitions.get(view.partition);
    if (!name || !posts) return false;
    const origin = URL.parse(url)?.origin ?? view.mainFrame.origin;
    // The engine names only the origin.
    const frame = view.frames.find((one) => one.origin === origin);
    const request = { permission: name, view, frame, origin, url, mediaTypes: [] };
    if (name !== 'media') return posts.request.ask(request);
    const wanted = media.takeWanted(view, origin);
    return (await posts.request.ask({ ...request, ...wanted })) && media.openOnly(wanted.mediaTypes);
  });
  // The page can say anything on these channels; only who it is comes from the engine.
  const check = (sender: Sender, name: unknown) => {
    const [, permission] = Object.entries(CHECKED_PERMISSIONS).find(([known]) => known === name) ?? [];
    if (!permission) return null;
    const mediaTypes: MediaType[] = permission === 'media' ? [name === 'camera' ? 'video' : 'audio'] : [];
    return checks.get(sender.view.partition)?.({ ...describe(sender, permission), mediaTypes }) ?? null;
  };
  messages.answer(CHECK_CHANNEL, check);
  messages.handle(CHECK_CHANNEL, check);
  messages.handle(REQUEST_CHANNEL, async (sender, name) => {
    const permission = REQUESTED_PERMISSIONS.find((known) => known === name);
    const posts = partitions.get(sender.view.partition);
    if (!permission || !posts) return false;
    const allowed = await posts.request.ask(describe(sender, permission));
    if (allowed || permission !== 'notifications')
      await setPermission(permission, sender.origin, allowed ? 'granted' : 'denied');
    return allowed;
  });
  sessions.prepare(watchFileChoosers);

  async function setPermission(
    name: PermissionName | CaptureDevice,
    origin: string,
    setting: 'granted' | 'denied' | 'prompt',
  ): Promise<void> {
    await engine.connection.root.send('Browser.setPermission', { permission: { name }, setting, origin });
  }

  async function watchFileChoosers(page: PageSession): Promise<void> {
    if (page.kind !== 'page' && page.kind !== 'frame') return;
    const { session, view } = page;
    session.on('Page.fileChooserOpened', (chooser) => {
      const frame = sessions.find(chooser.frameId)?.frame;
      const answer = partitions.get(view.partition)?.files;
      chooseFiles({ session, view, frame, chooser, dialogs, answer }).catch(ignoreGone);
    });
    await session.send('Page.setInterceptFileChooserDialog', { enabled: true });
  }

  function open(partition: string): Posts {
    const known = partitions.get(partition);
    if (known) return known;
    const posts: Posts = {
      request: createPost<PermissionRequest, boolean>(false),
      device: createPost<DeviceRequest, string>(''),
      pairing: createPost<PairingRequest, PairingAnswer>({ confirmed: false }),
      signIn: createPost<SignInRequest, Credentials | undefined>(undefined),
      files: createPost<FileChooserRequest, readonly string[]>([]),
    };
    partitions.set(partition, posts);
    return posts;
  }

  function of(partition: string): Permissions {
    const posts = open(partition);
    let asks = false;

    /**
     * Has pages ask the host for permissions. Pages of a partition where somebody decides ask him, and not
     * the engine.
     */
    function letPagesAsk(): void {
      if (asks) return;
      asks = true;
      const channels = [CHECK_CHANNEL, REQUEST_CHANNEL, MEDIA_CHANNEL];
      const source = `(connection) => (${askHostForPermissions})(connection, ${JSON.stringify(channels)}, ${JSON.stringify(CHECKED_PERMISSIONS)})`;
      sessions.addPartitionScript(partition, { source, world: 'page', frames: 'all', channels });
    }

    return Object.freeze<Permissions>({
      answerCheck(answer) {
        letPagesAsk();
        checks.set(partition, answer);
        return () => {
          if (checks.get(partition) === answer) checks.delete(partition);
        };
      },
      answerRequest(answer) {
        letPagesAsk();
        return posts.request.fill(answer);
      },
      revokeNotifications: (origin) => setPermission('notifications', origin, 'denied'),
      async endCapture(device, origin) {
        // The engine acts on the loss of a yes, and it was the host that has given this one.
        for (const setting of ['granted', 'prompt'] as const) await setPermission(device, origin, setting);
      },
      answerDeviceChoice: posts.device.fill,
      answerBluetoothPairing: posts.pairing.fill,
      answerSignIn: posts.signIn.fill,
      answerFileChooser: posts.files.fill,
    });
  }

  return Object.freeze({
    of,
    signIn: async (partition: string, request: SignInRequest) =>
      partitions.get(partition)?.signIn.ask(request),
  });
}

function describe({ view, frame, origin, url }: Sender, permission: PermissionName): PermissionRequest {
  return { permission, view, frame, origin, url, mediaTypes: [] };
}
