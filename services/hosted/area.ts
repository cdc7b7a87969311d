// What an area of the service is given, and what it may bring.
import type { AIOperation } from '#shared/ai/operations.ts';
import type { WithService } from '#shared/areas.ts';
import type { JsonRecord } from '#shared/checks.ts';
import type { examplePolicy } from '#shared/policy/example/example-policy.ts';
import type { createAccounts } from './accounts/accounts.ts';
import type { RequireAccess } from './accounts/require-access.ts';
import type { AreaAnswer } from './ai/operation.ts';
import type { HostedAreas } from './areas.ts';
import type { Signer } from './configuration/signing.ts';
import type { Routes } from './http/route.ts';
import type { createOutbox } from './mail.ts';
import type { openState } from './state.ts';

/** The ground that every area stands on. */
export interface Hosted {
  readonly areas: HostedAreas;
  /** What outlasts a restart, in sections. It is saved after every request. */
  readonly state: Awaited<ReturnType<typeof openState>>;
  readonly accounts: ReturnType<typeof createAccounts>;
  readonly requireAccess: RequireAccess;
  readonly signer: Signer;
  readonly outbox: ReturnType<typeof createOutbox>;
  readonly now: () => number;
}

/**
 * What the `create` of an `area.ts` gives. Tests reach its service as `areas.<name>` of the running service.
 * Beside it the file may export `guides` (`AreaGuides`), which take the place of the general ones in `ai/guides/`.
 */
export type HostedArea<Service = undefined> = AreaParts & WithService<Service>;

export interface AreaParts {
  readonly routes?: Routes;
  /** Its members of the configuration's manifest, asked whenever that is issued. */
  readonly manifest?: () => JsonRecord;
  /** Its sections of the signed policy, in place of the example's. */
  readonly policy?: () => { readonly [Section in keyof ReturnType<typeof examplePolicy>]?: unknown };
  /** AI operations for which it does more than ask. */
  readonly answers?: AreaAnswers;
}

export type AreaAnswers = {
  readonly [Operation in AIOperation]?: AreaAnswer<Operation>;
};
