import type { AreaContract } from '../contracts/area-contract.ts';

export interface ProgramsContract extends AreaContract {}
