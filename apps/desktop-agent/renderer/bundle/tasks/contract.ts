export { authorizationRecoveryActions } from './answers/actions/authorization-actions.ts';
export * from './answers/actions/recovery-actions.ts';
