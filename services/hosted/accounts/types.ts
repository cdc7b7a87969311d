export interface Account {
  readonly id: string;
  readonly organizationId: string;
  email: string;
  verified: boolean;
  /** An address that nobody has confirmed yet. */
  offeredEmail?: { readonly email: string; readonly key: string };
}

/** A device and its sessions, the newest last. The one before it lives on while its last calls end. */
export interface Device {
  readonly id: string;
  readonly accountId: string;
  sessions: DeviceSession[];
  revoked: boolean;
  /** As the device last said. */
  isDefaultBrowser?: boolean;
}

export interface DeviceSession {
  readonly id: string;
  readonly startedAt: number;
  /** The request that began this session. Sent again, it is answered with the same session. */
  readonly refreshRequestId?: string;
  accessEnded?: boolean;
}

/** What a device gets when it enrols, refreshes or recovers. */
export interface SessionReply {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly deviceId: string;
  readonly expiresIn: number;
  readonly email: string;
  readonly userId: string;
  readonly organizationId: string;
}
