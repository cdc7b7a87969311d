import type {
  Accelerator,
  EditCommand,
  MenuCommand,
  MenuItem,
  PageView,
  ShellWindow,
  Submenu,
} from '#shell/types/index.ts';
import type { Tab } from '../../tabs/contract.ts';
import { minimizeMainWindow } from '../window-methods.ts';
import type { WorkspaceWindows } from '../workspace-windows.ts';
import { type OfferedCommands, runCommand, type ShellCommands } from './commands.ts';
import { typeInto } from './into-field.ts';

export interface MenuParts {
  readonly platform: NodeJS.Platform;
  readonly productName: string;
  readonly isSourceDesktop: boolean;
  readonly commands: ShellCommands;
  readonly offered: Partial<OfferedCommands>;
  readonly workspace: Pick<WorkspaceWindows, 'current' | 'activateWorkspaceWindow' | 'workspaceWindows'>;
  readonly selectedIn: (window: ShellWindow | undefined) => Tab | undefined;
  readonly typedIn: (window: ShellWindow) => PageView;
  readonly quit: () => unknown;
}

/** Gets the window that it was chosen in. */
type Action = (from: ShellWindow | undefined) => unknown;

/** False or undefined for what this system, or this application, doesn't have. */
type Entry = MenuItem | false | undefined;

const SEPARATOR: MenuItem = { kind: 'separator' };

/** The application's menu. It holds only what somebody carries out. */
export function applicationMenu(parts: MenuParts): readonly Submenu[] {
  const { platform, productName, commands, offered, workspace } = parts;
  const { toggleSidebar } = offered;
  const isMac = platform === 'darwin';

  /** A command for the selected tab. Nothing happens in a window without tabs. */
  function onTab(command: ((tab: Tab) => unknown) | undefined): Action | undefined {
    if (!command) return undefined;
    return (from) => {
      if (from && !workspace.activateWorkspaceWindow(from)) return undefined;
      const tab = parts.selectedIn(workspace.current);
      return tab && command(tab);
    };
  }
  /** A menu item that is grey while there is no page that it could act on. */
  const ofTab = (command: MenuCommand | undefined): MenuCommand | undefined =>
    command && { ...command, enabled: () => parts.selectedIn(workspace.current) !== undefined };
  const edit = (label: string, accelerator: Accelerator | undefined, command: EditCommand) =>
    hinted(label, accelerator, (from) => from && parts.typedIn(from).edit(command));
  const newTask =
    (request: (from?: ShellWindow) => Promise<void>): Action =>
    (from) => {
      const asked = request(from);
      return workspace.current && typeInto(workspace.current, '#start-command', asked);
    };
  const closeWindow: Action = (from) => from?.close();
  const closeTab: Action = (from) =>
    workspace.activateWorkspaceWindow(from) && commands.sendTabCommand({ action: 'close' }, from);

  const menus = [
    isMac && submenu(productName, [item(`Quit ${productName}`, 'Command+Q', parts.quit)]),
    submenu('File', [
      leading(item('New Task', 'CommandOrControl+N', newTask(commands.requestNewTask))),
      leading(item('New Private Task', 'CommandOrControl+Shift+P', newTask(commands.requestNewPrivateTask))),
      SEPARATOR,
      leading(hinted('New Tab', 'CommandOrControl+T', commands.requestNewBrowserTab)),
      leading(
        hinted('New Incognito Tab', 'CommandOrControl+Shift+N', commands.requestNewIncognitoBrowserTab),
      ),
      item('Reopen Closed Tab', 'CommandOrControl+Shift+T', commands.requestReopenBrowserTab),
      SEPARATOR,
      ofTab(hinted('Save Page As…', 'CommandOrControl+S', onTab(offered.savePage))),
      ofTab(item('Print…', 'CommandOrControl+P', onTab(offered.print))),
      SEPARATOR,
      isMac
        ? item('Close Window', 'Command+W', closeWindow)
        : item('Quit', platform === 'linux' ? 'Control+Q' : undefined, parts.quit),
    ]),
    submenu('Edit', [
      edit('Undo', 'CommandOrControl+Z', 'undo'),
      edit('Redo', 'CommandOrControl+Shift+Z', 'redo'),
      SEPARATOR,
      edit('Cut', 'CommandOrControl+X', 'cut'),
      edit('Copy', 'CommandOrControl+C', 'copy'),
      edit('Paste', 'CommandOrControl+V', 'paste'),
      isMac && edit('Paste and Match Style', 'Command+Alt+Shift+V', 'pasteAndMatchStyle'),
      edit('Delete', undefined, 'delete'),
      SEPARATOR,
      edit('Select All', 'CommandOrControl+A', 'selectAll'),
    ]),
    submenu('View', [
      hinted(
        'Collapse/Expand Sidebar',
        'CommandOrControl+Shift+\\',
        toggleSidebar && ((from) => from && workspace.workspaceWindows.includes(from) && toggleSidebar(from)),
      ),
      !isMac && item('Toggle Full Screen', 'F11', (from) => from?.setFullScreen(!from.state.fullScreen)),
      submenu('Developer', [
        ofTab(
          hinted(
            'Developer tools',
            isMac ? 'Command+Alt+I' : 'Control+Shift+I',
            onTab(offered.openDeveloperTools),
          ),
        ),
      ]),
    ]),
    submenu('Find', [leading(ofTab(hinted('Find in Page', 'CommandOrControl+F', onTab(offered.find))))]),
    submenu('Window', [
      item('Minimize', isMac ? 'Command+M' : undefined, (from) => minimizeMainWindow(from, platform)),
      item(isMac ? 'Zoom' : 'Maximize or Restore', undefined, (from) =>
        from?.state.maximized ? from.restore() : from?.maximize(),
      ),
      SEPARATOR,
      !isMac && hinted('Close Tab', 'Control+W', closeTab),
      !isMac && item('Close Window', undefined, closeWindow),
    ]),
    submenu('Help', [item('Send Feedback…', undefined, offered.sendFeedback)]),
    parts.isSourceDesktop &&
      submenu('Developer', [
        item(`Developer Tools for ${productName} UI`, undefined, () =>
          toggleDevToolsFor(workspace.current?.page),
        ),
      ]),
  ];
  return menus.flatMap((menu) => menu || []);
}

function item(label: string, accelerator: Accelerator | undefined, action: Action | undefined) {
  if (!action) return undefined;
  const choose = (from: ShellWindow | undefined) => runCommand(() => action(from));
  return { kind: 'command', label, ...(accelerator && { accelerator }), choose } satisfies MenuCommand;
}

/** An item that only shows its key: the shortcuts or the page itself act on it. */
function hinted(...args: Parameters<typeof item>): MenuCommand | undefined {
  const command = item(...args);
  return command && { ...command, acceleratorIsHint: true };
}

/** An item that leads to a field. What is typed next is meant for that. */
const leading = (command: MenuCommand | undefined): MenuCommand | undefined =>
  command && { ...command, leadsAway: true };

/** Undefined for an empty one. A separator stays only before an item. */
function submenu(label: string, entries: readonly Entry[]): Submenu | undefined {
  const items = entries
    .flatMap((entry) => entry || [])
    .filter((entry, index, all) => entry !== SEPARATOR || (all[index + 1] ?? SEPARATOR) !== SEPARATOR);
  return items.length > 0 ? { kind: 'submenu', label, items } : undefined;
}

function toggleDevToolsFor(page: PageView | undefined): unknown {
  return page?.state.developerTools ? page.closeDeveloperTools() : page?.openDeveloperTools();
}
