import type { AreaContract } from '../contracts/area-contract.ts';

export interface PasswordsContract extends AreaContract {}
