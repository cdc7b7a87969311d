/**
 * Names the file of NAME=value lines that the runtime reads when it starts. The host sets it; without it the
 * runtime reads `.env` in its working folder. What the environment already holds stands.
 */
export const ENVIRONMENT_FILE_VARIABLE = 'ORVAN_ENV_FILE';
