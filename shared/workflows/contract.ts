import type { AreaContract } from '../contracts/area-contract.ts';

export interface WorkflowsContract extends AreaContract {}
