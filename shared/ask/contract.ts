import type { AreaContract } from '../contracts/area-contract.ts';

export interface AskContract extends AreaContract {}
