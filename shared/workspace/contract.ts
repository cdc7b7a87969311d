import type { AreaContract } from '../contracts/area-contract.ts';

export interface WorkspaceContract extends AreaContract {}
