import type { AreaContract } from '../contracts/area-contract.ts';

export interface MeetingsContract extends AreaContract {}
