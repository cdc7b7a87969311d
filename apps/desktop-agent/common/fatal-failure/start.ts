// Loaded into the runtime before its own first module, so that a failure to load that one is told too.
import { installRuntimeFailureDiagnostics } from './report.ts';

installRuntimeFailureDiagnostics();
