// Updates 1.2.8 to the candidate of 1.2.9 on the Windows release machine, and tries what a person would. Run it with Node
// in the desktop session that ORVAN_WINDOWS_TEST_SESSION names.
import { verifyInstalledRuntime } from '../../../../scripts/release/windows/verify-installed-runtime.ts';
import { windowsRelease } from './windows-release.ts';

await verifyInstalledRuntime(windowsRelease);
