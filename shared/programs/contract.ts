import type { JsonRecord } from '../checks.ts';
import type { AreaContract } from '../contracts/area-contract.ts';
import type { GooglePermission } from '../integrations/google.ts';

export interface ProgramsContract extends AreaContract {
  execution: {
    dynamicApiPlan?: DynamicApiPlan | null;
    inlineApiApprovalContext?: SuppliedApi | null;
    /** What a program returned. */
    result?: unknown;
  };
}

/** A program with all that it is run with. It holds no secret. */
export type DynamicApiPlan = {
  readonly provider: string;
  readonly oauthPermission?: GooglePermission;
  readonly accountEmail?: string | null;
  readonly goal: string;
  readonly summary: string;
  readonly risk: string;
  readonly requiresNumericOutcome: boolean;
  readonly code: string;
  readonly input: JsonRecord;
  /** What the user is shown, in the program's order, and the host that it goes to. */
  readonly approvedWrites?: readonly WriteRecord[];
  readonly approvedDomain?: string;
  /** Digest of what the writes carry: a draft is sent by its id, which stays when its text or recipient changes. */
  readonly approvedContent?: string;
};

/** An API that is not built in, or the credential for one that is. */
export interface SuppliedApi {
  readonly credential?: unknown;
  readonly providerDefinition?: unknown;
}

export interface WriteRecord {
  readonly method: string;
  readonly path: string;
  /** For an unsubscription: its sender, subject and destination. */
  readonly body: unknown;
  readonly fingerprint: string;
}
