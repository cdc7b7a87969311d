import type { AreaContract } from '../contracts/area-contract.ts';

export interface JobsContract extends AreaContract {}
