/**
 * Names the file of NAME=value lines that the runtime reads when it starts. The host sets it; without it the
 * runtime reads `.env` in its working folder. What the environment already holds stands.
 */
export const ENVIRONMENT_FILE_VARIABLE = 'ORVAN_ENV_FILE';

/** What people set; `docs/` explains it. */
type DocumentedSetting =
  | 'ORVAN_BROWSER'
  | 'ORVAN_CODEX'
  | 'ORVAN_IMAGE_MODEL_NAME'
  | 'ORVAN_IMAGE_MODEL_URL'
  | 'ORVAN_JOB_LISTS'
  | 'ORVAN_MODEL_CONTEXT'
  | 'ORVAN_MODEL_KEY'
  | 'ORVAN_MODEL_NAME'
  | 'ORVAN_MODEL_URL'
  | 'ORVAN_TRANSCRIPTION_NAME'
  | 'ORVAN_TRANSCRIPTION_URL'
  | 'ORVAN_WORKSPACE_ROOTS';

/** Set by the build, unless the environment says otherwise. */
export type BuildSetting =
  | 'ORVAN_CONFIG_SIGNING_PUBLIC_KEY'
  | 'ORVAN_GOOGLE_OAUTH_MODE'
  | `ORVAN_${'GITHUB' | `GOOGLE_${'CALENDAR' | 'CLOUD' | 'WORKSPACE'}`}_OAUTH_CLIENT_${'ID' | 'SECRET'}`;

/** For developers and tests. */
type DevelopmentSetting =
  | 'ORVAN_BROKER_TOKEN'
  | 'ORVAN_BROWSER_MAX_ACTIONS'
  | 'ORVAN_COMPUTER_USE_DEBUG'
  | 'ORVAN_COMPUTER_USE_ENABLED'
  | 'ORVAN_DEBUG_LEFT_CLICK_OVERLAY'
  | 'ORVAN_DESKTOP_LAUNCHER_LOG'
  | 'ORVAN_DEV_PDF_MODULE'
  | 'ORVAN_E2E_BACKGROUND'
  | 'ORVAN_E2E_USER_DATA_DIR'
  | 'ORVAN_HEADLESS'
  | 'ORVAN_LOCAL_SERVER_STARTUP_TIMEOUT_MS'
  | 'ORVAN_REMOTE_DEBUGGING_PORT'
  | 'ORVAN_SOURCE_DESKTOP';

/** What the host tells its children, and the runtime itself. */
type ProcessSetting =
  | 'ORVAN_AI_BROKER_TOKEN'
  | 'ORVAN_AI_BROKER_URL'
  | 'ORVAN_APP_ROOT'
  | 'ORVAN_ASSET_VERSION'
  | 'ORVAN_BOOTSTRAP_DATA_DIR'
  | 'ORVAN_CDP_URL'
  | 'ORVAN_DATA_DIR'
  | 'ORVAN_DESKTOP_VERSION'
  | 'ORVAN_DEVICE_OS_VERSION'
  | 'ORVAN_DIRECT_INSTALLATION_CONFIRMED'
  | 'ORVAN_EMBEDDED'
  | 'ORVAN_ENROLLMENT_DEBUG'
  | 'ORVAN_ENV'
  | typeof ENVIRONMENT_FILE_VARIABLE
  | 'ORVAN_FRONTEND_PORT'
  | 'ORVAN_HOSTED_ACCESS_ERROR'
  | 'ORVAN_LOCAL_PROFILE_ID'
  | 'ORVAN_MAC_APP_STORE'
  | 'ORVAN_PORT'
  | 'ORVAN_RELEASE_CHANNEL'
  | 'ORVAN_SECURE_CREDENTIAL_STORE'
  | 'ORVAN_SESSION_TOKEN'
  | 'ORVAN_WINDOWS_STORE';

/** Variables that aren't ours. */
type SystemVariable =
  | 'APPDATA'
  | 'DEBUG'
  | 'DISPLAY'
  | 'HTTPS_PROXY'
  | 'HTTP_PROXY'
  | 'NODE_EXTRA_CA_CERTS'
  | 'NODE_TLS_REJECT_UNAUTHORIZED'
  | 'WAYLAND_DISPLAY'
  | 'XDG_CONFIG_HOME'
  | 'http_proxy'
  | 'https_proxy';

type EnvironmentVariable =
  DocumentedSetting | BuildSetting | DevelopmentSetting | ProcessSetting | SystemVariable;

/** The environment as our code reads it: a mistyped name doesn't compile, as it would with `NodeJS.ProcessEnv`. */
export type EnvironmentVariables = { [Name in EnvironmentVariable]?: string | undefined };
