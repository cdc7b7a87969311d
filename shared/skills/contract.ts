import type { AreaContract } from '../contracts/area-contract.ts';

export interface SkillsContract extends AreaContract {}
