export { GoogleConnections } from './google/google-connections.tsx';
export { JIRA_FORM } from './jira/setup-form.tsx';
