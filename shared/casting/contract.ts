import type { AreaContract } from '../contracts/area-contract.ts';

export interface CastingContract extends AreaContract {}
