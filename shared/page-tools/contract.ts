import type { AreaContract } from '../contracts/area-contract.ts';

export interface PageToolsContract extends AreaContract {}
