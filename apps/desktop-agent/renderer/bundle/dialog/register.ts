import { registerFeature } from '../core/registry.ts';
import { createOrvanDialog } from './orvan-dialog.tsx';

registerFeature('orvanDialog', createOrvanDialog(document.getElementById('orvan-dialog-root')));
