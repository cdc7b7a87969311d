// Takes a picture of Home as the installed candidate of 1.2.9 shows it. Run it after the other driver, in the same session.
import { inspectVisually } from '../../../../scripts/release/windows/inspect-visually.ts';
import { windowsRelease } from './windows-release.ts';

await inspectVisually(windowsRelease);
