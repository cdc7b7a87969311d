export type * from './dynamic-programs.ts';
export { type ProgramOutcome, type ProgramRun, runDynamicCode } from './sandbox/run-program.ts';
export { executableSource, validateDynamicCode } from './sandbox/validate-program.ts';
